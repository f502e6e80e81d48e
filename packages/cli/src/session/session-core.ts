// The inside of a session: its parts, and the one place where they are wired to each other.
import type { Model, ModelRuntime, ThinkingLevel } from "@tolvan-ai/ai";
import { sentencesOf } from "@tolvan-ai/base";
import type { ApprovalMode } from "../api/decisions";
import type { DeliveryOptions, SessionStartEvent, SystemPromptOptions } from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import type { CustomMessageInput } from "../api/messages";
import { ApprovalGate } from "../approvals";
import { Conversation, type ConversationHooks, EventQueue, PLAN_MODE_ON, wasStopped } from "../conversation";
import type { DefaultExtensionRunner } from "../extension-host/extension-runner";
import type { ResourceLoader } from "../resources";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";
import {
  type CallScope,
  declarationOf,
  isReadOnly,
  type Tool,
  Toolbox,
  ToolCalls,
  type ToolChoice,
} from "../tool-calls";
import { BackgroundCommands, createBuiltInTools, withBackground } from "../tools";
import { TurnFiles } from "../turn-files";
import { Binding } from "./binding";
import { CacheWarmer } from "./cache-warmer";
import { Choices } from "./choices";
import { extendContext, grantControls, type SessionControls } from "./controls";
import { runSubagent, type SubagentHost } from "./subagent";
import { buildSystemPrompt, type PromptSources, readPromptSources } from "./system-prompt";
import { toolControls } from "./tool-controls";

export interface SessionOptions extends ToolChoice {
  readonly cwd: string;
  readonly agentDir: string;
  readonly sessionManager: SessionManager;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  readonly resourceLoader: ResourceLoader;
  readonly extensions: DefaultExtensionRunner;
  readonly model?: Model | undefined;
  readonly thinkingLevel?: ThinkingLevel | undefined;
  readonly sessionStartEvent?: SessionStartEvent | undefined;
}

/**
 * The parts need each other in circles, so they are wired with functions that look up a part when
 * called. Such a function must not be called before the constructor has set the part that it
 * reads.
 */
export class SessionCore {
  readonly events = new EventQueue();
  readonly binding = new Binding();
  /**
   * Outlives single runs: subagents get its signal, and it is aborted when the session shuts down.
   */
  readonly lifetime = new AbortController();
  readonly choices: Choices;
  readonly turnFiles: TurnFiles;
  readonly background: BackgroundCommands;
  readonly toolbox: Toolbox;
  readonly context: ExtensionContext;
  readonly gate: ApprovalGate;
  readonly conversation: Conversation;
  readonly warmer: CacheWarmer;
  /** Those of the latest run; subagents that outlive it go on with them. */
  private promptSources: PromptSources | undefined;
  /** The session's own folder, or a worktree that the agent has entered. */
  toolFolder: string;

  constructor(private readonly options: SessionOptions) {
    const { cwd, sessionManager, extensions } = options;
    const { emit } = this.events;
    this.toolFolder = cwd;
    this.choices = new Choices({ ...options, emit });
    this.turnFiles = new TurnFiles(sessionManager);
    this.background = new BackgroundCommands({
      emit,
      // A command's end either goes to the conversation at once, possibly starting a turn, or
      // waits for the next turn. After the user has stopped the run, the message is still sent,
      // but with `triggerTurn: false`.
      notify: (message, { triggerTurn }) => {
        // The end of a command is no reason to take up again what the user has stopped.
        const wakes = !wasStopped(sessionManager.getBranch());
        this.post(message, triggerTurn ? { triggerTurn: wakes } : { deliverAs: "nextTurn" });
      },
    });
    const builtIn = createBuiltInTools(cwd, {
      background: this.background,
      shellPath: options.settingsManager.getShellPath(),
      // Tells the turn's record of a file before a tool changes it, so that the turn can be undone
      // later.
      beforeChange: (path) => this.turnFiles.beforeChange(path),
      // Asked for at each use, because a reload can change which extensions there are.
      taskStoppers: () => extensions.getTaskStoppers(),
    });
    const customTools = options.customTools?.map((tool) => withBackground(tool, this.background));
    // `customTools` stands after the spread, so the tools wrapped for background work replace the
    // plain ones in `options`.
    this.toolbox = new Toolbox({ ...options, builtIn, customTools, extensionTools: () => extensions.tools() });
    this.context = createContext(options, this);

    this.gate = new ApprovalGate({
      mode: () => this.gateMode(),
      setMode: (mode) => this.setApprovalMode(mode),
      shownFolder: (folder) => this.shownFolder(folder),
      waitingWords: () => [this.conversation.queue.words(), this.binding.wordsOnTheWay()],
      remoteShell: options.customTools?.find(({ name }) => name === "bash"),
    });
    const toolCalls = new ToolCalls({ extensions, permit: (call) => this.gate.permit(call) });
    // The getter below has its own `this`, the object it stands on, so it reaches the core's
    // folder through this arrow function.
    const toolFolder = () => this.toolFolder;
    // `scope` is declared only after this call and itself needs the context. Passing `() => scope`
    // puts off the reading; calling it before the declaration has run would throw a
    // ReferenceError.
    grantControls(
      this.context,
      this.controls(toolCalls, () => scope),
    );
    // What the main agent's calls work with. Tools and folder are looked up at each use, so that
    // activated tools and a move to a worktree count from the next look-up on.
    const scope: CallScope = {
      tools: () => this.toolbox.active(),
      undeclared: () => this.toolbox.undeclared(),
      context: extendContext(this.context, {
        get cwd() {
          return toolFolder();
        },
      }),
      emit,
    };
    this.conversation = new Conversation({
      ...options,
      emit,
      model: () => this.choices.usableModel(),
      thinkingLevel: () => this.choices.thinkingLevel,
      // It stays as it is when the tools move: their results tell where they work.
      systemPrompt: (firstDate) => this.systemPrompt({ tools: scope.tools(), folder: cwd, firstDate }),
      tools: () => this.toolbox.declared().map(declarationOf),
      runCalls: (calls, signal, onResult) => toolCalls.run(scope, calls, signal, onResult),
      hooks: this.hooks(),
    });
    // Comes last, since `createWarmer` takes the conversation out of `this` straight away.
    this.warmer = this.createWarmer();
  }

  /**
   * Plan mode is refused outright without its extension. Auto mode is accepted here, and
   * `gateMode` weakens it when the gate asks.
   */
  setApprovalMode(mode: ApprovalMode): void {
    if (mode === "plan" && !this.options.extensions.hasBuiltIn("approval")) {
      throw new Error('Plan mode needs the extension "Approval modes", which is switched off.');
    }
    this.choices.setApprovalMode(mode);
  }

  /** Sends a message that nobody waits for. */
  post(message: CustomMessageInput, options?: DeliveryOptions): void {
    this.conversation.sendCustom(message, options).catch((error) => {
      this.binding.ui.notify([{ key: "notice.messageNotStored" }, ...sentencesOf(error)], "error");
    });
  }

  private createWarmer(): CacheWarmer {
    const { choices, conversation, events } = this;
    const warmer = new CacheWarmer({
      ...this.options,
      isRunning: () => conversation.isStreaming,
      // A kept request is worth warming only while the next one would go to the same model with
      // the same thinking level. Without a chosen model the first comparison fails, so `id` is
      // never read from undefined.
      isCurrent: ({ model: { provider, id }, thinkingLevel }) =>
        provider === choices.model?.provider && id === choices.model.id && thinkingLevel === choices.thinkingLevel,
      onChange: () => events.emit({ type: "cache_warming_changed" }),
    });
    events.subscribe((event) => {
      const entry = event.type === "entry_appended" ? event.entry.type : undefined;
      // A new turn or a compaction makes the kept request out of date. The end of a run or a
      // change of model or thinking level only makes the warmer decide again.
      if (event.type === "turn_start" || entry === "compaction") warmer.forget();
      if (event.type === "agent_settled" || entry === "model_change" || entry === "thinking_level_change")
        warmer.update();
    });
    return warmer;
  }

  /**
   * The gate's view of the mode: "auto" counts as "default" while the built-in approval extension
   * is off. The user's choice itself isn't changed, so it holds again once the extension is back.
   */
  private gateMode(): ApprovalMode {
    const { mode } = this.choices.approval;
    return mode === "auto" && !this.options.extensions.hasBuiltIn("approval") ? "default" : mode;
  }

  /**
   * A new object each time, because it is handed to extensions before the prompt's sources are
   * read from it. A shared one would carry the changes of one run into the next.
   */
  private promptOptions(): SystemPromptOptions {
    return { cwd: this.options.cwd, platform: process.platform, sections: [] };
  }

  /**
   * Only the session's own folder can be shown under another path. If `cwd` is "/work/app" and the
   * sources name "/app", the model reads "/app", while a worktree at "/work/fix" keeps its path.
   */
  private shownFolder(folder: string): string {
    return folder === this.options.cwd ? (this.promptSources?.cwd ?? folder) : folder;
  }

  private systemPrompt(
    of: { tools: Tool[]; folder: string; firstDate: string },
    own: Partial<Pick<PromptSources, "base" | "skills">> = {},
  ): string {
    // Before the first run there are no stored sources, so they are read for this one prompt and
    // not kept.
    const sources = this.promptSources ?? readPromptSources(this.options.resourceLoader, this.promptOptions());
    // Later spreads win: the folder replaces the one in the sources, and a subagent's own base or
    // skills replace the session's.
    return buildSystemPrompt({ ...sources, cwd: this.shownFolder(of.folder), ...own }, of.tools, of.firstDate);
  }

  private hooks(): ConversationHooks {
    const { extensions, resourceLoader } = this.options;
    return {
      beforeFirstMessage: () => this.choices.record(),
      afterFirstMessage: async (prompt, turnId) => {
        // The turn is opened before anything else in this hook, ahead of the tool calls whose
        // changes it is to record.
        if (turnId !== undefined) this.turnFiles.beginTurn(turnId);
        await this.choices.confirmModel();
        const systemPromptOptions = this.promptOptions();
        const messages: CustomMessageInput[] = [];
        for await (const { message } of extensions.ask("before_agent_start", () => ({ prompt, systemPromptOptions }))) {
          if (message) messages.push(message);
        }
        // Read only when all handlers have answered, for they were given this same options object.
        this.promptSources = readPromptSources(resourceLoader, systemPromptOptions);
        return messages;
      },
      afterReply: (request, reply) => this.warmer.keep(request, reply),
      afterTurn: (message) => void extensions.tell("turn_end", { message }),
      // Awaited, unlike the hooks that only tell extensions something, so the list of changed
      // files goes out before the run counts as settled.
      beforeSettled: async (turnId) => {
        const turn = await this.turnFiles.finishTurn(turnId);
        if (turn) this.events.emit({ type: "turn_files", turn });
      },
      afterSettled: (outcome, lastReply) => void extensions.tell("agent_settled", { outcome, lastReply }),
      backgroundCommands: () => this.background.list(),
      mayCompact: async (reason, instructions) => {
        for await (const { cancel } of extensions.ask("before_compact", () => ({ reason, instructions }))) {
          // The first extension that cancels decides; leaving the loop ends the questioning. If
          // none does, or there are none, compaction goes ahead.
          if (cancel) return false;
        }
        return true;
      },
      // The reason stands after the spread, so a field of that name in the outcome could not
      // replace it.
      afterCompaction: (reason, outcome) => void extensions.tell("compaction_end", { ...outcome, reason }),
    };
  }

  private controls(toolCalls: ToolCalls, scope: () => CallScope): SessionControls {
    const { extensions } = this.options;
    const host: SubagentHost = {
      extensions,
      toolCalls,
      lifetime: this.lifetime.signal,
      emit: this.events.emit,
      reachableTools: () => this.toolbox.reachable(),
      // The `scope` here is the subagent's and hides the session's outer one, so the prompt names
      // the tools and the folder that the subagent itself works with.
      systemPrompt: ({ systemPrompt: base, withoutSkills }, scope, firstDate) => {
        const tools = scope.tools();
        const of = { tools, folder: scope.context.cwd, firstDate };
        // An empty list is needed to leave the skills out: without the key, those of the session
        // would come through.
        const prompt = this.systemPrompt(of, { base, ...(withoutSkills && { skills: [] }) });
        // A subagent's own entries know nothing of the session's mode, which is nothing to one that can only read.
        const isPlanning = this.choices.approval.mode === "plan" && !tools.every(isReadOnly);
        return isPlanning ? `${prompt}\n\n${PLAN_MODE_ON}` : prompt;
      },
    };
    return {
      ...toolControls(toolCalls, scope),
      activateTools: (names) => this.toolbox.activate(names),
      prePlanMode: () => this.choices.approval.prePlanMode,
      setApprovalMode: (mode) => this.setApprovalMode(mode),
      setModel: (model) => this.choices.setModel(model),
      setThinkingLevel: (level) => this.choices.setThinkingLevel(level),
      hasBuiltIn: (name) => extensions.hasBuiltIn(name),
      // The name alone is not enough: a custom or extension tool may be called the same, and only
      // one whose origin is built in counts.
      isLocalTool: (name) =>
        this.toolbox.all().some((tool) => tool.definition.name === name && tool.origin === "built-in"),
      // Affects the calls that look up their folder afterwards. The main system prompt goes on
      // naming the session's own folder.
      moveTools: (folder) => {
        this.toolFolder = folder;
      },
      waitForIdle: () => this.conversation.waitForIdle(),
      runSubagent: (task) => runSubagent(host, scope(), task),
    };
  }
}

/**
 * Values that change are getters, and they also let the context be made before the choices' later
 * changes and before the conversation exists. Copying this object with a spread would read each
 * getter once and freeze its value, or fail while the conversation isn't there.
 */
function createContext(options: SessionOptions, core: SessionCore): ExtensionContext {
  const { cwd, agentDir, sessionManager, settingsManager, modelRuntime } = options;
  return {
    cwd,
    agentDir,
    sessionManager,
    settingsManager,
    modelRuntime,
    get model() {
      return core.choices.model;
    },
    get thinkingLevel() {
      return core.choices.thinkingLevel;
    },
    get approvalMode() {
      return core.choices.approval.mode;
    },
    get ui() {
      return core.binding.ui;
    },
    get signal() {
      return core.conversation.signal;
    },
    isIdle: () => core.conversation.isIdle,
  };
}
