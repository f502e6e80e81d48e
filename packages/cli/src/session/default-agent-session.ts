// A session's operations, over the parts that its core has wired.
import type { Model, ThinkingLevel } from "@tolvan-ai/ai";
import { sentencesOf, UserError, within } from "@tolvan-ai/base";
import type { ApprovalMode } from "../api/decisions";
import type { AgentSessionEvent } from "../api/events";
import type {
  Command,
  DeliveryOptions,
  ExtensionBindings,
  NavigateOptions,
  PromptOptions,
  SessionStartEvent,
  ShutdownReason,
} from "../api/extension-api";
import { type CustomMessageInput, textOf } from "../api/messages";
import type { UndoResult } from "../api/records";
import type { Allowances } from "../approvals";
import { contextTokens, type Incoming, sessionMessageOf, usageOf } from "../conversation";
import { exportHtml } from "../export-html";
import { ANSWER_ENTRY, type SessionEntry } from "../session-manager";
import { withoutFiles } from "../shared/attached-files";
import { isReadOnly } from "../tool-calls";
import { fitImage } from "../tools";
import type { AgentSession, ContextUsage, ToolInfo } from "./agent-session";
import { summarizeForReport } from "./bug-report";
import { extendContext } from "./controls";
import { SessionCore, type SessionOptions } from "./session-core";

const LONGEST_NAME = 200;
/** A start handler may ask the user something, and the user has no window on the session until binding returns. */
const START_WAIT_MS = 1_000;
/**
 * Bounds the whole of `dispose` as well as the shutdown handlers at a reload. It is longer than
 * the wait for the conversation to close: when that uses up its 6 seconds, about 4 of the 10 are
 * left for the extensions.
 */
const SHUTDOWN_WAIT_MS = 10_000;
/** A hook that holds up a message ends only when the extensions shut down, as do the servers that they started. */
const STOP_WAIT_MS = 6_000;

const RELOAD_COMMAND: Command = {
  description: "Reload extensions, skills, prompt templates, context files and settings",
  async handler(_args, ctx) {
    await ctx.reload();
    ctx.ui.notify([{ key: "notice.reloaded" }]);
  },
};

/**
 * Splits `/name args`: "/review  src lib" gives the name "review" and the args "src lib". Text
 * without a leading slash, or with a space right after it, gives two empty strings. The `s` flag
 * lets the args run over several lines.
 */
function commandIn(text: string): { name: string; args: string } {
  const [, name = "", args = ""] = /^\/(\S+)\s*(.*)$/s.exec(text.trim()) ?? [];
  return { name, args };
}

/**
 * Most members pass straight to a part of the core. What the class does itself is add up the cost,
 * tell commands from messages, and keep reload and disposal in order.
 */
export class DefaultAgentSession implements AgentSession {
  readonly sessionManager;
  readonly settingsManager;
  readonly modelRuntime;
  readonly resourceLoader;
  readonly extensionRunner;
  private readonly core: SessionCore;
  private readonly startEvent: SessionStartEvent;
  /**
   * Ends the subscription to appended entries. Called last in `dispose`, so that entries written
   * while shutting down are still counted and announced.
   */
  private readonly stopFollowingEntries: () => void;
  /**
   * A count and not a flag, since a command's handler can send a prompt that runs another command
   * before the first has ended.
   */
  private commandsAtWork = 0;
  /** Added up entry by entry: it is read at each step of a run. */
  private cost = 0;
  /**
   * Set by the first `dispose` and never cleared. Work that waits, such as a reload, checks it
   * afterwards so as not to start extensions again in a session that is ending.
   */
  private disposal: Promise<void> | undefined;

  constructor(options: SessionOptions) {
    const core = new SessionCore(options);
    const { sessionManager, extensions } = options;
    this.sessionManager = sessionManager;
    this.settingsManager = options.settingsManager;
    this.modelRuntime = options.modelRuntime;
    this.resourceLoader = options.resourceLoader;
    this.extensionRunner = extensions;
    this.core = core;
    this.startEvent = options.sessionStartEvent ?? { reason: "startup" };

    const addCost = (entry: SessionEntry) => {
      this.cost += usageOf(entry)?.cost?.total ?? 0;
    };
    // Takes the entries of the whole session and not just of the current branch, so going back in
    // the tree doesn't lower the cost.
    sessionManager.getEntries().forEach(addCost);
    // The cost is added before the event goes out, so a listener that reads `getSessionStats` on
    // `entry_appended` finds this entry included. Nothing is awaited between the first sum and
    // this subscription, so no entry falls between the two.
    this.stopFollowingEntries = sessionManager.onAppend((entry) => {
      addCost(entry);
      core.events.emit({ type: "entry_appended", entry });
      // An entry with an empty name gives an event without a `name` key.
      if (entry.type === "session_info")
        core.events.emit({ type: "session_info_changed", ...(entry.name && { name: entry.name }) });
    });
    core.events.subscribe((event) => {
      // Not awaited: a slow handler must not hold up those who listen to the events.
      if (event.type === "message_end") void extensions.tell("message_end", { message: event.message });
    });
    extensions.attach({
      context: core.context,
      commands: new Map([["reload", RELOAD_COMMAND]]),
      onError: core.binding.reportError,
      actions: {
        appendEntry: (customType, data) => void sessionManager.appendCustomEntry(customType, data),
        sendMessage: (message, delivery) => core.post(message, delivery),
        // Goes through `prompt`, so text from an extension that starts with a slash and a known
        // name runs that command.
        sendUserMessage: (text, promptOptions) => this.prompt(text, promptOptions),
        getActiveTools: () => core.toolbox.activeNames(),
        setActiveTools: (names) => core.toolbox.setActive(names),
      },
    });
  }

  get sessionId() {
    return this.sessionManager.getSessionId();
  }

  get toolFolder() {
    return this.core.toolFolder;
  }

  get sessionFile() {
    return this.sessionManager.getSessionFile();
  }

  get sessionName() {
    return this.sessionManager.getSessionName();
  }

  get isStreaming() {
    return this.core.conversation.isStreaming;
  }

  get isCompacting() {
    return this.core.conversation.isCompacting;
  }

  get isRetrying() {
    return this.core.conversation.replies.isRetrying;
  }

  get approvalMode() {
    return this.core.choices.approval.mode;
  }

  get prePlanApprovalMode() {
    return this.core.choices.approval.prePlanMode;
  }

  get model() {
    return this.core.choices.model;
  }

  get thinkingLevel() {
    return this.core.choices.thinkingLevel;
  }

  get cacheWarmingStatus() {
    return this.core.warmer.status;
  }

  /**
   * Wider than not streaming: a command's handler or a background process also counts as work,
   * even while the conversation itself has nothing to do.
   */
  get isAtRest() {
    const { background, conversation } = this.core;
    return this.commandsAtWork === 0 && conversation.isAtRest && !background.runsAny;
  }

  get allowances() {
    return this.core.gate.allowances;
  }

  allow(allowances: Allowances) {
    this.core.gate.allow(allowances);
  }

  /**
   * Built anew from the current branch at each read. Entries that stand for no message drop out,
   * as an empty array adds nothing in `flatMap`.
   */
  get messages() {
    return this.sessionManager.getBranch().flatMap((entry) => sessionMessageOf(entry) ?? []);
  }

  /**
   * Undefined without a model, as there is no window to measure against. When the token count
   * isn't known the `tokens` key is left out, which is not the same as 0.
   */
  getContextUsage(): ContextUsage | undefined {
    const { model } = this;
    const tokens = this.sessionManager.readBranch(contextTokens);
    return model && { ...(tokens === undefined ? {} : { tokens }), contextWindow: model.contextWindow };
  }

  getSessionStats() {
    return { cost: this.cost };
  }

  getQueue() {
    return this.core.conversation.queue.list();
  }

  getTurnFileChanges() {
    return this.core.turnFiles.list();
  }

  getBackgroundCommands() {
    return this.core.background.list();
  }

  readBackgroundOutput(id: string) {
    return this.core.background.readOutput(id);
  }

  getAllTools(): ToolInfo[] {
    return this.core.toolbox.all().map((tool) => {
      const { name, label, namespace, exposure = "direct", description } = tool.definition;
      return { name, label, ...(namespace && { namespace }), exposure, description, readOnly: isReadOnly(tool) };
    });
  }

  getActiveToolNames() {
    return this.core.toolbox.activeNames();
  }

  /**
   * Only user messages of the current branch, which are just the entries that a fork accepts in
   * its default position, "before".
   */
  getForkPoints() {
    return this.sessionManager.getBranch().flatMap((entry) => {
      if (entry.type !== "message" || entry.message.role !== "user") return [];
      return { entryId: entry.id, text: textOf(entry.message.content) };
    });
  }

  subscribe(listener: (event: AgentSessionEvent) => void) {
    return this.core.events.subscribe(listener);
  }

  /** Records what the last run had changed when its process was killed. */
  recoverTurn() {
    return this.core.turnFiles.recover();
  }

  /**
   * The bindings come first, so that start handlers already find the user interface. Packages are
   * installed without waiting, because the window must not be held up; if some were added, a
   * reload follows by itself.
   */
  async bindExtensions(bindings: ExtensionBindings) {
    this.core.binding.bind(bindings, (words) => this.sessionManager.appendCustomEntry(ANSWER_ENTRY, words));
    await within(START_WAIT_MS, this.extensionRunner.tell("session_start", this.startEvent));
    void this.installMissingPackages();
  }

  /**
   * Runs a command or sends a message. A slash with a name that no command has, such as a file
   * path, goes to the conversation as ordinary text.
   */
  async prompt(text: string, options: PromptOptions = {}) {
    const { name, args } = commandIn(text);
    // A handler is given only text, so a prompt with images is sent as a message even when it
    // starts with a command's name.
    const command = options.images?.length ? undefined : this.extensionRunner.getCommand(name);
    if (!command) {
      // Reading the input is handed over as a function, so the conversation decides when the input
      // handlers run.
      await this.core.conversation.send(() => this.readInput(text, options), options.streamingBehavior);
      return;
    }
    this.commandsAtWork++;
    try {
      // `words` still has the command's name in front, so it is split like the text: "/review the
      // parser" leaves "the parser". Without it the args serve for both.
      const words = options.words ? commandIn(options.words).args : args;
      await command.handler(args, extendContext(this.core.context, { ...this.commandActions(), words }));
    } finally {
      // In `finally`, for a failing handler would otherwise leave the count above 0 and the
      // session would never be at rest again.
      this.commandsAtWork--;
    }
  }

  async sendCustomMessage(message: CustomMessageInput, options?: DeliveryOptions) {
    this.core.conversation.requireOpen();
    return this.core.conversation.sendCustom(message, options);
  }

  clearQueue() {
    return this.core.conversation.queue.clear();
  }

  abort() {
    return this.core.conversation.abort();
  }

  waitForIdle() {
    return this.core.conversation.waitForIdle();
  }

  /**
   * The order matters: the old extensions hear of the shutdown before `load` puts others in their
   * place, and the tools are reset only after that, since the toolbox asks the extension runner
   * for its tools.
   */
  async reload() {
    const { conversation, binding, toolbox } = this.core;
    await conversation.whenIdle(async () => {
      // Disposal may have begun while this waited for the conversation to be idle.
      if (this.disposal !== undefined) return;
      await this.settingsManager.reload();
      await this.resourceLoader.reload();
      await within(SHUTDOWN_WAIT_MS, this.extensionRunner.tell("session_shutdown", { reason: "reload" }));
      await this.extensionRunner.load();
      toolbox.reset();
      // The request kept for warming was built with the earlier tools and context files.
      this.core.warmer.forget();
      // Without bindings no start event is sent here; `bindExtensions` sends one when it is
      // called. Disposal is checked again because the steps above take time.
      if (!binding.isBound || this.disposal) return;
      const start = () => within(START_WAIT_MS, this.extensionRunner.tell("session_start", { reason: "reload" }));
      await binding.dropStaleDisplays(start);
    });
  }

  compact(instructions?: string) {
    return this.core.conversation.compact(instructions);
  }

  abortCompaction() {
    this.core.conversation.compactor.abort("compaction");
  }

  abortBranchSummary() {
    this.core.conversation.compactor.abort("branch");
  }

  abortRetry() {
    this.core.conversation.replies.abortRetry();
  }

  async navigateTree(entryId: string, options: NavigateOptions) {
    const leaf = this.sessionManager.getLeafId();
    const move = await this.core.conversation.move(entryId, options);
    // A move can end without moving, so the leaf is compared before and after. Only when it
    // differs has the kept request stopped matching the branch.
    if (this.sessionManager.getLeafId() !== leaf) this.core.warmer.forget();
    return move;
  }

  async setModel(model: Model) {
    this.core.choices.setModel(model);
  }

  setThinkingLevel(level: ThinkingLevel) {
    this.core.choices.setThinkingLevel(level);
  }

  setCacheWarmingMode(mode: "off" | "streaming" | "idle") {
    this.settingsManager.setCacheWarmingMode(mode);
    // The warmer is told at once; otherwise the new mode would wait for the next event that
    // updates it, such as the end of a run.
    this.core.warmer.update();
  }

  setApprovalMode(mode: ApprovalMode) {
    this.core.setApprovalMode(mode);
  }

  setSessionName(name: string) {
    // Measured without the spaces around it: a name of three spaces has length 0 and is refused,
    // 200 characters pass and 201 do not.
    const { length } = name.trim();
    if (length === 0 || length > LONGEST_NAME) throw new Error(`A session's name has 1 to ${LONGEST_NAME} characters.`);
    this.sessionManager.appendSessionInfo(name);
  }

  stopBackgroundCommand(id: string) {
    return this.core.background.stopByUser(id);
  }

  /**
   * Messages are held back during the whole undo, so no run can start and change the same files
   * halfway. The check for a running one is made inside the hold for the same reason.
   */
  undoTurn(turnId: string): Promise<UndoResult> {
    const { conversation, turnFiles, events } = this.core;
    return conversation.holdMessages(async () => {
      conversation.requireOpen();
      if (this.isStreaming) return { kind: "refused", reason: "running", paths: [] };
      const undo = await turnFiles.undo(turnId);
      // A refusal is passed on as it is: no event is sent, and the model is told nothing.
      if (undo.kind === "refused") return undo;
      events.emit({ type: "turn_files", turn: undo.turn });
      // Else the model would go on as if its changes were still there. Written down at once, for a restart may come first.
      const paths = undo.turn.files.map((file) => file.path).join(", ");
      const content = `The user undid your changes of an earlier turn. These files are back as they were before it: ${paths}`;
      this.core.post({ customType: "turn-undone", content, display: false });
      return { kind: "undone" };
    });
  }

  exportHtml(file: string) {
    // The bare name is the imported function, not this method, so this is no recursion.
    return exportHtml(this.sessionManager, file, this.core.binding.ui.inWords);
  }

  exportJsonl(file: string) {
    this.sessionManager.exportJsonl(file);
  }

  async summarizeForBugReport(hint: string | undefined, { timeoutMs }: { timeoutMs: number }) {
    return summarizeForReport(this.core.context, { model: this.core.choices.usableModel(), hint, timeoutMs });
  }

  /**
   * Can be called repeatedly: the first call sets the reason, and later ones get the same promise.
   * The clean-up stands in `finally`, so it is done even when shutting down fails, and it comes
   * last because shutdown handlers may still show notices and write entries.
   */
  dispose(reason: ShutdownReason = "quit") {
    this.disposal ??= within(SHUTDOWN_WAIT_MS, this.shutDown(reason)).finally(() => {
      this.extensionRunner.detach();
      this.core.binding.silence();
      this.stopFollowingEntries();
    });
    return this.disposal;
  }

  private async shutDown(reason: ShutdownReason): Promise<void> {
    const { conversation, lifetime, background, warmer } = this.core;
    warmer.dispose();
    // The conversation starts to close before `lifetime` is aborted, and that signal ends the
    // subagents. Closing isn't awaited here, since it may hang on a hook that only the extensions'
    // shutdown releases.
    const closed = within(STOP_WAIT_MS, conversation.close());
    lifetime.abort();
    const shutDown = closed.then(() => this.extensionRunner.tell("session_shutdown", { reason }));
    // Processes are ended at once: a slow extension must not use up their time.
    await Promise.all([shutDown, background.dispose()]);
    // Once the extensions have shut down, a run that one of their hooks held up can end, and its
    // last entries are written before `dispose` detaches everything.
    await conversation.waitForIdle();
  }

  /**
   * Makes what was typed into a message for the conversation. Undefined means that an extension
   * has dealt with the input itself and nothing is to be sent.
   */
  private async readInput(
    typed: string,
    { images = [], streamingBehavior, words = withoutFiles(typed).text.trim(), tag, onStored }: PromptOptions,
  ): Promise<Incoming | undefined> {
    let text = typed;
    // The question is a function that reads `text` afresh, so that a later handler can be asked
    // about the text as an earlier one has changed it.
    for await (const answer of this.extensionRunner.ask("input", () => ({ text, images, streamingBehavior }))) {
      if (answer.action === "handled") return undefined;
      if (answer.action === "refused") throw new UserError(...answer.reason);
      if (answer.action === "transform") text = answer.text;
    }
    // Checked after the handlers, as one of them may have emptied the text. Images alone are
    // enough.
    if (text.trim() === "" && images.length === 0) throw new Error("The message is empty.");
    // Expanded only now, so the input handlers see a prompt template's short form and not its
    // contents.
    const whole = this.resourceLoader.expandPrompt(text);
    const parts = text.trim() === "" ? [] : [{ type: "text" as const, text: whole }];
    const fitted = this.settingsManager.getImageAutoResize()
      ? await Promise.all(images.map((image) => fitImage(image)))
      : images;
    const content = [...parts, ...fitted];
    // `words` is stored only where it differs from the text sent. A plain "fix it" needs none; a
    // template called as "/review src" keeps these words beside its expanded text.
    return { kind: "user", typed, tag, content, ...(words !== whole.trim() && { words }), onStored };
  }

  /**
   * The actions lead to this class's own methods rather than to the conversation, so that a
   * command's move or reload also makes the warmer forget.
   */
  private commandActions() {
    return this.core.binding.commandActions({
      waitForIdle: () => this.waitForIdle(),
      navigateTree: (entryId, options) => this.navigateTree(entryId, options),
      reload: () => this.reload(),
    });
  }

  /**
   * Nobody awaits this, so each failure, also one of the reload, is caught here and shown as a
   * warning instead of becoming an unhandled rejection.
   */
  private async installMissingPackages(): Promise<void> {
    try {
      if ((await this.resourceLoader.installMissingPackages()) && !this.disposal) await this.commandActions().reload();
    } catch (error) {
      this.core.binding.ui.notify([{ key: "notice.packageNotInstalled" }, ...sentencesOf(error)], "warning");
    }
  }
}
