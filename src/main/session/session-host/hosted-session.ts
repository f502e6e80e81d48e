// One open session: the bond between an agent runtime and every window that shows it. It keeps the session's snapshot
// and is the only writer of its stream.
import { existsSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { UserError } from "@tolvan-ai/base";
import type { AgentSession, AgentSessionEvent, AgentSessionRuntime, NavigateOptions, RunOutcome } from "@tolvan-ai/cli";
import { type SessionEntry, titleWords } from "@tolvan-ai/cli";
import { goalStatus, NO_GOAL } from "../../../shared/goal";
import {
  AGENTS_STATUS,
  allItems,
  applySessionEvent,
  type Decision,
  isMidRun,
  itemList,
  NO_MESSAGE,
  type OpenSessionActivity,
  type OpenSessionInfo,
  olderItems,
  type SessionEvent,
  type SessionSnapshot,
  type SessionState,
  type TreeMove,
  withoutOlder,
} from "../../../shared/session";
import type { SessionDetails } from "../../../shared/session-details";
import type { SessionTree } from "../../../shared/session-tree";
import type { NoticeLevel } from "../../../shared/transcript";
import { Stream } from "../../base/streams";
import { cutText, leadingLine, messageTitle, writtenMessage } from "../../conversation/message-text";
import { cacheWarming, measureEntries, sessionUsage } from "../../conversation/session-details";
import { entryCopyText, readTree, treeFilter } from "../../conversation/session-tree";
import { draftCommitMessage } from "../../git/commit-message";
import type { CommitChange } from "../../git/git-service";
import { type DecisionEvent, DecisionQueue } from "../decisions";
import { summarizeCommand } from "../monitor";
import { closeTab, newPanel } from "../panel";
import { fastModel } from "../side-task";
import { sourcesOf } from "../sources";
import { SessionApproval } from "./approval";
import { SessionConversation } from "./conversation";
import { SessionExtensions } from "./extensions";
import { SessionFiles } from "./files";
import { SessionGoals } from "./goals";
import { SessionModel } from "./model";
import type { RemoteTarget, SessionHostOptions, SessionHub } from "./options";
import { SessionPanel } from "./panel";
import { pump } from "./pump";
import { SessionQueue } from "./queue";

interface SessionSetup {
  readonly workspaceId: string;
  readonly runtime: AgentSessionRuntime;
  readonly options: SessionHostOptions;
  readonly remote: RemoteTarget | null;
  readonly loginShell: string | undefined;
  /** From before it was closed at rest. */
  readonly panes: OpenPanes | undefined;
  onMoved(from: string, to: string): void;
}

/** The fields that live in the snapshot alone: the runtime cannot tell them, so a new reading carries them over. */
type OwnState = Pick<SessionSnapshot, "panel" | "comments" | "files" | "statuses" | "widgets" | "goal">;

export type OpenPanes = Pick<SessionSnapshot, "panel" | "files">;

/** From the click until the page follows the session. */
const OPENING_MS = 30_000;
/** In which what a run leaves behind is still at work: what extensions do after it, and the provider's cache. */
const AFTER_RUN_MS = 30 * 60_000;
const COMMAND_LENGTH = 80;

/** As one text, a long conversation would hold up both sides for seconds. */
function forPage(snapshot: SessionSnapshot): SessionSnapshot {
  return { ...snapshot, items: withoutOlder(snapshot.items) };
}

const NO_DISPLAYS = { statuses: [], widgets: [], goal: NO_GOAL };
const NO_WORK = { comments: [], files: { open: [] } };

export class HostedSession implements SessionHub {
  id: string;
  readonly workspaceId: string;
  readonly options: SessionHostOptions;
  readonly remote: RemoteTarget | null;
  readonly decisions: DecisionQueue;
  readonly model: SessionModel;
  readonly approval: SessionApproval;
  readonly goals: SessionGoals;
  readonly extensions: SessionExtensions;
  readonly queue: SessionQueue;
  readonly panel: SessionPanel;
  readonly files: SessionFiles;
  conversation: SessionConversation;
  snapshot: SessionSnapshot;
  stream: Stream<SessionSnapshot, SessionEvent>;
  /** Lies ahead while a page is about to follow. */
  unseenSince = 0;

  private title: string | null = null;
  private messageCount = 0;
  private runState: "idle" | "running" | "failed" = "idle";
  private active = Date.now();
  private ranAt = 0;
  private unsubscribe: (() => void) | undefined;

  constructor(private readonly setup: SessionSetup) {
    const { runtime, loginShell } = setup;
    // Each part may use what stands above it.
    this.id = runtime.session.sessionId;
    this.workspaceId = setup.workspaceId;
    this.options = setup.options;
    this.remote = setup.remote;
    this.decisions = new DecisionQueue((event) => this.onDecision(event));
    this.goals = new SessionGoals(this);
    this.model = new SessionModel(this);
    this.approval = new SessionApproval(this);
    this.extensions = new SessionExtensions(this, {
      runtime,
      decisions: this.decisions,
      goals: this.goals,
      navigateTree: async (id, options) => ({ cancelled: (await this.move(id, options)).kind === "cancelled" }),
      wordsOnTheWay: () => this.queue.wordsOnTheWay(),
    });
    this.queue = new SessionQueue(this, this.goals, this.extensions);
    this.panel = new SessionPanel(this, {
      decisions: this.decisions,
      loginShell,
      onClosed: (tab) => {
        if (tab.kind === "file") this.files.forget(tab.path);
        if (tab.kind === "side-task") this.conversation.clearSideTask();
      },
    });
    this.files = new SessionFiles(this, this.panel);
    this.conversation = new SessionConversation(this, this.panel, this.queue);
    this.snapshot = this.read({ ...NO_DISPLAYS, ...NO_WORK, panel: newPanel(), ...setup.panes });
    this.stream = this.createStream();
    this.expectPage();
    runtime.setRebindSession(() => this.rebind());
  }

  get agent(): AgentSession {
    return this.setup.runtime.session;
  }

  get folder(): string {
    return this.remote?.folder ?? this.agent.sessionManager.getCwd();
  }

  get mapper() {
    return this.conversation.mapper;
  }

  get subagents() {
    return this.conversation.subagents;
  }

  get designs() {
    return this.conversation.designs;
  }

  get comments() {
    return this.conversation.comments;
  }

  get turns() {
    return this.conversation.turns;
  }

  trusted(): boolean {
    return !this.remote && this.options.trusted(this.folder);
  }

  describe(): OpenSessionInfo {
    const { id, workspaceId, title, active, messageCount, agent } = this;
    const place = { cwd: agent.sessionManager.getCwd(), file: agent.sessionFile };
    return { id, workspaceId, ...place, title, state: this.state(), active, messageCount };
  }

  activity(): OpenSessionActivity {
    const { id, title, snapshot, goals, panel } = this;
    return {
      id,
      title,
      state: this.state(),
      goal: goalStatus(snapshot.goal),
      loops: goals.hasLoops(),
      subagents: snapshot.statuses.some(({ key }) => key === AGENTS_STATUS),
      editor: panel.terminals.runsEditor(),
    };
  }

  /** What runs in it and would end with it: the names of terminals, and commands in the background. */
  async programs(): Promise<string[]> {
    const { terminals } = this.panel;
    const names = this.snapshot.terminals.tabs.map(async ({ id, name }) =>
      (await terminals.runsProgram(id)) ? name : [],
    );
    const commands = this.agent.getBackgroundCommands().filter(({ status }) => status === "running");
    return [
      ...(await Promise.all(names)).flat(),
      ...commands.map(({ command }) => cutText(leadingLine(command), COMMAND_LENGTH)),
    ];
  }

  /** It was asked for, and will show in a moment. */
  expectPage(): void {
    this.unseenSince = Date.now() + OPENING_MS;
  }

  /** Whether nobody would notice that it was closed, since a click opens it again. */
  isAtRest(): boolean {
    const { agent, conversation, snapshot } = this;
    const { state, goal, loops, subagents } = this.activity();
    const { panel, terminals, browser, comments, designs } = snapshot;
    const isSeen = this.stream.hasSubscribers() || Date.now() < this.unseenSince || panel.poppedOut;
    const works = isMidRun(state) || goal !== null || loops || subagents || Date.now() < this.ranAt + AFTER_RUN_MS;
    const held = [terminals.tabs, browser.tabs, comments, designs.designs].some((list) => list.length > 0);
    return !isSeen && !works && !held && agent.isAtRest && !conversation.hasSideTask();
  }

  details(): SessionDetails {
    const { id, title, folder, agent } = this;
    const measure = measureEntries(agent.sessionManager.getEntries());
    return { id, title, cwd: folder, file: agent.sessionFile ?? null, ...measure, cacheWarming: cacheWarming(agent) };
  }

  /** The snapshot changes before the event goes out, so whatever the event sets off already sees it. */
  publish(...events: SessionEvent[]): void {
    for (const event of events) {
      this.snapshot = applySessionEvent(this.snapshot, event);
      this.stream.publish(event.kind === "reset" ? { kind: "reset", snapshot: forPage(event.snapshot) } : event);
      if (this.title === null && event.kind === "item_added" && event.item.kind === "user" && event.item.text) {
        this.setTitle(messageTitle(event.item.text));
      }
    }
  }

  sendOlder(pageId: number, end: number): void {
    this.stream.tell(pageId, { kind: "older_items", ...olderItems(this.snapshot.items, end) });
  }

  notice(level: NoticeLevel, text: string): void {
    this.publish(this.mapper.notice(level, text));
  }

  async bind(): Promise<void> {
    this.unsubscribe = this.agent.subscribe((event) => this.onEvent(event));
    this.approval.follow();
    await this.extensions.bind();
  }

  rename(name: string): void {
    this.agent.setSessionName(name);
  }

  async export(format: "html" | "jsonl", file: string): Promise<void> {
    if (format === "html") await this.agent.exportHtml(file);
    else this.agent.exportJsonl(file);
  }

  /** The imported session takes this one's place, under a new id. */
  async importFile(file: string, folder: string): Promise<void> {
    await this.setup.runtime.importFromJsonl(file, folder);
  }

  compact(instructions: string | null): void {
    // The runtime would stop the run for it, and nothing would take that up again.
    if (this.agent.isStreaming || this.queue.isSending()) throw new UserError({ key: "failure.stillAnswering" });
    // The transcript shows how it went.
    this.agent.compact(instructions ?? undefined).catch(() => undefined);
  }

  cancelActivity(): void {
    const { agent } = this;
    if (agent.isCompacting) {
      agent.abortCompaction();
      agent.abortBranchSummary();
    }
    if (agent.isRetrying) agent.abortRetry();
  }

  async draftCommitMessage(change: CommitChange): Promise<string> {
    const model = fastModel(this.agent);
    if (!model) throw new UserError({ key: "commit.noModel" });
    return draftCommitMessage(this.agent.modelRuntime, model, change);
  }

  tree(): SessionTree {
    const { sessionManager, settingsManager } = this.agent;
    const filter = treeFilter(settingsManager.getTreeFilterMode());
    return readTree(sessionManager, { filter, skipSummaryQuestion: settingsManager.getBranchSummarySkipPrompt() });
  }

  entryText(entryId: string): string {
    const entry = this.agent.sessionManager.getEntry(entryId);
    const text = entry && entryCopyText(entry);
    if (!text) throw new Error("This entry has no text to copy.");
    return text;
  }

  async navigateTree(entryId: string, summary: { instructions: string | null } | null): Promise<TreeMove> {
    const { sessionManager } = this.agent;
    if (sessionManager.endOf(entryId) === sessionManager.getLeafId()) return { kind: "here" };
    if (this.agent.isStreaming) await this.agent.abort();
    if (this.agent.isCompacting) throw new UserError({ key: "tree.busy" });
    return this.move(entryId, { summarize: summary !== null, customInstructions: summary?.instructions ?? undefined });
  }

  async dispose(): Promise<void> {
    this.extensions.cancelReload();
    this.unsubscribe?.();
    this.decisions.close();
    this.panel.dispose();
    this.files.service.dispose();
    await Promise.all([this.conversation.release(), this.setup.runtime.dispose()]);
  }

  private createStream(): Stream<SessionSnapshot, SessionEvent> {
    const onFollowed = () => {
      this.unseenSince = Date.now();
    };
    return new Stream("session", this.id, () => forPage(this.snapshot), onFollowed);
  }

  private state(): SessionState {
    const [oldest] = this.snapshot.decisions;
    if (!oldest) return this.runState;
    return oldest.kind === "questions" ? "question" : "waiting";
  }

  private onEvent(event: AgentSessionEvent): void {
    try {
      pump(this, event);
    } catch (error) {
      // Else a session whose run has ended would stay "running": never to be deleted, and asked about at each quit.
      console.error(`Session ${this.id} could not follow the event ${event.type}`, error);
    }
    if (event.type === "entry_appended") this.appended(event.entry);
    else if (event.type === "session_info_changed" && event.name) this.setTitle(event.name);
    else if (event.type === "agent_start") this.setRunState("running");
    else if (event.type === "agent_settled") this.settled(event.outcome);
  }

  private appended(entry: SessionEntry): void {
    if (entry.type === "message") this.messageCount += 1;
    const title = this.title === null && messageTitle(titleWords(entry));
    if (title) this.setTitle(title);
  }

  private settled(outcome: RunOutcome): void {
    const { folder, remote, options } = this;
    if (!remote && !existsSync(folder)) this.notice("warning", options.t("recovery.folderGone", { folder }));
    this.extensions.reportNewProblems();
    // The extension that keeps the loops hears of the run's end after this.
    setImmediate(() => this.goals.followLoops());
    this.ranAt = Date.now();
    this.setRunState(outcome === "error" ? "failed" : "idle");
    if (!this.isShown()) options.onUnseenRun(this.id);
    // A goal that works starts the next run itself, and reports its own end.
    if (outcome === "aborted" || this.goals.works()) return;
    this.options.onRunEnd?.(this.id, outcome === "error" ? "failed" : "done");
  }

  private onDecision(event: DecisionEvent): void {
    this.publish(event);
    this.options.onChange();
    if (event.kind !== "decision_open") return;
    const { decision } = event;
    if (decision.kind === "plan" && decision.planFile) {
      this.publish(...this.mapper.planFile(decision.toolCallId, decision.planFile));
    }
    this.options.onDecision(this.id, decision);
    if (decision.kind !== "questions") return;
    this.answerUnseen(decision).catch((error: unknown) =>
      console.error(`Session ${this.id} could not answer its questions`, error),
    );
  }

  /** A window that shows the questions counts down by itself. */
  private async answerUnseen({ id, questions }: Extract<Decision, { kind: "questions" }>): Promise<void> {
    if (questions.some(({ recommended }) => recommended === null)) return;
    for (let unseen = 0; this.snapshot.decisions.some((open) => open.id === id); unseen++) {
      // The user may switch this off meanwhile, or begin an answer and erase it.
      const seconds = this.options.questionSeconds?.();
      if (!seconds || this.isShown() || !this.decisions.isHurried(id)) unseen = 0;
      else if (unseen >= seconds) this.decisions.answer(id, { kind: "recommended", seconds });
      await sleep(1000, undefined, { ref: false });
    }
  }

  /** A panel's own window shows neither the conversation nor what the agent asks. */
  private isShown(): boolean {
    return this.stream.hasSubscribers(this.options.panelPage?.(this.id));
  }

  private setRunState(state: typeof this.runState): void {
    this.runState = state;
    this.active = Date.now();
    this.options.onChange();
  }

  private setTitle(title: string | null): void {
    this.title = title;
    this.options.onChange();
  }

  /** The user's move in the tree, and an extension's. */
  private async move(entryId: string, options: NavigateOptions): Promise<TreeMove> {
    try {
      const target = this.agent.sessionManager.getEntry(entryId);
      const { cancelled } = await this.agent.navigateTree(entryId, options);
      if (cancelled) return { kind: "cancelled" };
      this.publish({ kind: "reset", snapshot: this.read(this.snapshot) });
      this.panel.terminals.keepSteps(new Set(allItems(this.snapshot.items).map(({ id }) => id)));
      this.options.onChange();
      const asked = target?.type === "message" && target.message.role === "user" && target.message;
      return { kind: "moved", ...(asked ? writtenMessage(asked.content) : NO_MESSAGE) };
    } finally {
      // A summary tells of its retries, and not of its own end.
      const { agent, snapshot } = this;
      if (snapshot.activity.kind === "retrying" && !agent.isRetrying && !agent.isCompacting) {
        this.publish({ kind: "activity", activity: { kind: "idle" } });
      }
      this.queue.sendHeld();
    }
  }

  /**
   * The runtime put another session in place. Windows get its snapshot before its extensions are bound, so that
   * nothing those say on starting is lost with the old one.
   */
  private async rebind(): Promise<void> {
    this.unsubscribe?.();
    this.decisions.dismissAll();
    void this.conversation.release();
    this.panel.terminals.resetCommands(this.agent.getBackgroundCommands().map(summarizeCommand));
    if (this.agent.sessionId !== this.id) this.takeNewId();
    else this.publish({ kind: "reset", snapshot: this.read({ ...this.snapshot, ...NO_DISPLAYS }) });
    this.options.onChange();
    await this.bind();
  }

  private takeNewId(): void {
    const { id: oldId, stream: oldStream, snapshot } = this;
    this.id = this.agent.sessionId;
    this.conversation = new SessionConversation(this, this.panel, this.queue);
    this.panel.terminalStreams.clear();
    this.files.moved();
    const panel = snapshot.panel.tabs.filter((tab) => tab.kind === "file").reduce(closeTab, snapshot.panel);
    this.snapshot = this.read({ ...NO_DISPLAYS, ...NO_WORK, panel });
    this.stream = this.createStream();
    this.setup.onMoved(oldId, this.id);
    oldStream.publish({ kind: "moved", sessionId: this.id });
  }

  /** Reads the whole branch, for the snapshot and for what the session list shows. Otherwise only events change them. */
  private read(own: OwnState): SessionSnapshot {
    const { agent } = this;
    const items = this.conversation.readItems();
    const first = agent.sessionManager.getBranch().find(titleWords);
    this.title = agent.sessionName ?? (first ? messageTitle(titleWords(first)) : null);
    this.messageCount = agent.sessionManager.getEntries().filter(({ type }) => type === "message").length;
    return {
      ...own,
      ...this.model.state(),
      items: itemList(items),
      running: agent.isStreaming,
      activity: { kind: agent.isCompacting ? "compacting" : "idle" },
      runActivity: { kind: "none" },
      queue: this.queue.state(),
      decisions: this.decisions.list(),
      approval: this.approval.state(),
      movedTo: null,
      commands: agent.getBackgroundCommands().map(summarizeCommand),
      usage: sessionUsage(agent),
      terminals: this.panel.terminals.state(),
      browser: this.panel.browserState(),
      loops: this.goals.loopsState(),
      designs: this.designs.state(),
      sources: sourcesOf(items),
    };
  }
}
