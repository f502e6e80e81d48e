// The registry of open sessions, and what is done to all of them at once.
import { realPath, samePath, TaskQueues } from "@tolvan-ai/base";
import {
  type AgentSession,
  builtInExtensions,
  type ExtensionDescriptor,
  initTheme,
  SessionManager,
} from "@tolvan-ai/cli";
import type { ApprovalTier } from "../../../shared/decisions";
import type { ModelRef } from "../../../shared/models";
import { AGENT_PANES } from "../../../shared/panes";
import type { ExtensionIssue, OpenSessionActivity, OpenSessionInfo } from "../../../shared/session";
import type { CacheWarming } from "../../../shared/session-details";
import { withBackgroundAgentStatus } from "../../conversation/agent-rows";
import { type DesignToolsHost, designTools } from "../../design/design-tools";
import { type DesktopToolsHost, desktopTools } from "../desktop-tools";
import { laidAside } from "../panel";
import { fullAccessRefused } from "./approval";
import { HostedSession, type OpenPanes } from "./hosted-session";
import type { RemoteTarget, SessionHostOptions } from "./options";
import { createRuntime } from "./runtime";

interface ApprovalChoice {
  readonly tier: ApprovalTier | null;
  readonly plan: boolean;
}

/** What a session that was closed unasked goes on with when it opens again. */
interface LaidAside {
  readonly panes: OpenPanes;
  readonly allowances: AgentSession["allowances"];
}

export class SessionHost {
  private readonly extensions: readonly ExtensionDescriptor[];
  /** In opening order. A session enters once it is bound and leaves before its disposal. */
  private readonly sessions = new Map<string, HostedSession>();
  /** The latest opening or closing of each session file that is still under way: a file must never have two writers. */
  private readonly busyFiles = new TaskQueues();
  /** The sessions that are not bound yet, and have started their servers and hooks all the same. */
  private readonly starting = new Set<Promise<unknown>>();
  private readonly laidAside = new Map<string, LaidAside>();
  private disposed = false;

  constructor(private readonly options: SessionHostOptions) {
    initTheme();
    const given = options.extensionFactories ?? builtInExtensions;
    this.extensions = [
      ...given.map(withBackgroundAgentStatus),
      desktopTools(this.toolsHost()),
      designTools(this.designToolsHost()),
    ];
  }

  session(id: string): HostedSession {
    const session = this.sessions.get(id);
    if (!session) throw new Error(`No open session ${id}.`);
    return session;
  }

  find(id: string): HostedSession | undefined {
    return this.sessions.get(id);
  }

  isOpen(id: string): boolean {
    return this.sessions.has(id);
  }

  list(): OpenSessionInfo[] {
    return this.all().map((session) => session.describe());
  }

  activity(): OpenSessionActivity[] {
    return this.all().map((session) => session.activity());
  }

  /** The most recently active first. */
  sessionsIn(folder: string): OpenSessionInfo[] {
    return this.all(folder)
      .map((session) => session.describe())
      .sort((a, b) => b.active - a.active);
  }

  /** An open session whose tools work in the folder, wherever it was started. */
  workingIn(folder: string): string | null {
    return this.all().find(({ agent, remote }) => !remote && samePath(agent.toolFolder, folder))?.id ?? null;
  }

  async create(
    workspaceId: string,
    folder: string,
    model: ModelRef | null = null,
    { tier, plan }: ApprovalChoice = { tier: null, plan: false },
  ): Promise<string> {
    const remote = this.remoteOf(workspaceId);
    if (tier === "yolo" && (remote || !this.options.trusted(folder))) throw fullAccessRefused();
    const session = await this.start(workspaceId, SessionManager.create(folder, remote?.sessionDir), remote);
    if (model) await session.model.set(model);
    if (tier) session.approval.setMode(tier);
    if (plan) session.approval.setMode("plan");
    return session.id;
  }

  /** With a folder the session runs there this time, not where it was started. */
  open(file: string, workspaceId: string, folder?: string): Promise<string> {
    return this.inTurn(file, async () => {
      const open = this.all().find(({ agent }) => agent.sessionFile && samePath(agent.sessionFile, file));
      return open?.id ?? this.adopt(workspaceId, await SessionManager.load(file, folder));
    });
  }

  async adopt(workspaceId: string, sessionManager: SessionManager): Promise<string> {
    return (await this.start(workspaceId, sessionManager, this.remoteOf(workspaceId))).id;
  }

  async importFile(file: string, workspaceId: string, folder: string): Promise<string> {
    const session = this.session(await this.create(workspaceId, folder));
    try {
      await session.importFile(file, folder);
    } catch (error) {
      await this.close(session.id);
      throw error;
    }
    return session.id;
  }

  async close(id: string): Promise<void> {
    const session = this.takeOut(id);
    if (session) await this.inTurn(session.agent.sessionFile ?? id, () => this.end(session));
  }

  /** The longest unseen first. */
  atRest(): HostedSession[] {
    return this.all()
      .filter((session) => session.isAtRest())
      .sort((a, b) => a.unseenSince - b.unseenSince);
  }

  /** As `close`, but once it opens again its panel is as it was, and what the user has always allowed stays so. */
  layAside({ id, agent: { allowances }, snapshot: { panel, files } }: HostedSession): Promise<void> {
    this.laidAside.set(id, { panes: { panel: laidAside(panel), files }, allowances });
    return this.close(id);
  }

  /**
   * Discards the session's file, which nobody can open meanwhile, and closes the session, also one that is only opening.
   * What cannot be discarded stays open: the windows go on showing it.
   */
  remove(id: string, file: string | undefined, discard: (file: string) => Promise<void>): Promise<void> {
    return this.inTurn(file ?? id, async () => {
      if (file) await discard(file);
      const session = this.takeOut(id);
      if (session) await this.end(session);
      // A message that was on its way has made the file only now, or again.
      const written = session?.agent.sessionFile ?? file;
      if (written) await discard(written);
    });
  }

  /** Does the work while nothing else opens, closes or removes the session file. */
  inTurn<Value>(file: string, work: () => Promise<Value>): Promise<Value> {
    return this.busyFiles.run(realPath(file), work);
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    const sessions = this.all();
    this.sessions.clear();
    const disposals = sessions.map((session) => {
      session.queue.quit();
      return session.dispose();
    });
    // The process ends after this, so one failure must not cut the others short.
    await Promise.allSettled([...disposals, ...this.starting, this.busyFiles.ended()]);
    await Promise.all(disposals);
  }

  pauseGoals(): void {
    for (const session of this.all()) {
      if (session.goals.works()) session.queue.goal({ kind: "pause" });
    }
  }

  issues(folder: string | null): ExtensionIssue[] {
    const issues = this.all(folder).flatMap((session) => session.extensions.issues());
    return [...new Map(issues.map((issue) => [JSON.stringify(issue), issue])).values()];
  }

  /** Waits for the idle sessions; the busy ones reload once they settle. */
  async reloadResources(folder: string | null): Promise<{ reloaded: number; busy: number }> {
    const sessions = this.all(folder);
    const busy = sessions.filter((session) => session.extensions.busy());
    const idle = sessions.filter((session) => !busy.includes(session));
    for (const session of busy) {
      session.extensions
        .requestReload()
        .catch((error: unknown) => console.error(`Session ${session.id} could not reload its resources`, error));
    }
    await Promise.all(idle.map((session) => session.extensions.requestReload()));
    return { reloaded: idle.length, busy: busy.length };
  }

  /** After credentials or custom models changed, for these providers or all. */
  async syncModels(providers?: string[]): Promise<void> {
    const sync = (session: HostedSession) =>
      session.model
        .sync(providers)
        .catch((error: unknown) => console.error(`Session ${session.id} could not read the changed models`, error));
    await Promise.all(this.all().map(sync));
  }

  async reloadSettings(): Promise<void> {
    const reload = async (session: HostedSession) => {
      await session.agent.settingsManager.reload();
      session.approval.follow();
      session.extensions.reportNewProblems();
    };
    await Promise.all(this.all().map(reload));
  }

  setCacheWarming(mode: CacheWarming["mode"]): void {
    for (const { agent } of this.all()) agent.setCacheWarmingMode(mode);
  }

  /** Any page can name a token, so it opens the designs and their folder and nothing else of the session. */
  designSession(token: string) {
    const designs = this.all().find((session) => session.designs.token === token)?.designs;
    return designs && { designs: designs.store, folder: designs.folder };
  }

  private all(folder: string | null = null): HostedSession[] {
    const sessions = [...this.sessions.values()];
    return folder === null ? sessions : sessions.filter(({ agent }) => samePath(agent.sessionManager.getCwd(), folder));
  }

  private remoteOf(workspaceId: string): RemoteTarget | null {
    return this.options.remote?.(workspaceId) ?? null;
  }

  private start(workspaceId: string, manager: SessionManager, remote: RemoteTarget | null): Promise<HostedSession> {
    const started = this.bind(workspaceId, manager, remote);
    this.starting.add(started);
    return started.finally(() => this.starting.delete(started));
  }

  private async bind(
    workspaceId: string,
    manager: SessionManager,
    remote: RemoteTarget | null,
  ): Promise<HostedSession> {
    const { options, extensions } = this;
    const runtime = await createRuntime({ options, extensions, remote }, manager);
    let session: HostedSession | undefined;
    try {
      const loginShell = await remote?.loginShell().catch(() => "sh");
      const onMoved = (from: string, to: string) => this.moved(from, to);
      const { panes, allowances } = this.laidAside.get(runtime.session.sessionId) ?? {};
      if (allowances) runtime.session.allow(allowances);
      session = new HostedSession({ workspaceId, runtime, options, remote, loginShell, panes, onMoved });
      await session.bind();
      if (this.disposed) throw new Error("Tolvan is quitting.");
    } catch (error) {
      await (session ?? runtime).dispose();
      throw error;
    }
    this.register(session);
    options.onChange();
    return session;
  }

  private moved(from: string, to: string): void {
    const session = this.sessions.get(from);
    if (!session) return;
    this.sessions.delete(from);
    this.register(session);
    this.options.onMoved?.(from, to);
  }

  /** An extension can switch to a session that is open already; the newer takes its place. */
  private register(session: HostedSession): void {
    const { id } = session;
    this.close(id).catch((error: unknown) => console.error(`Session ${id} could not be closed`, error));
    this.sessions.set(id, session);
    this.laidAside.delete(id);
  }

  private takeOut(id: string): HostedSession | undefined {
    const session = this.sessions.get(id);
    if (this.sessions.delete(id)) this.options.onClosed?.(id);
    return session;
  }

  private end(session: HostedSession): Promise<void> {
    return session.dispose().finally(() => this.options.onChange());
  }

  private designToolsHost(): DesignToolsHost {
    const { screenshotDesign, designResource } = this.options;
    return {
      designs: (id) => this.session(id).designs.store,
      designChanged: (id) => this.session(id).designs.changedByTool(),
      screenshot: (id, design, board, theme) => {
        if (!screenshotDesign) throw new Error("This session cannot draw designs.");
        return screenshotDesign(this.session(id).designs.token, design, board, theme);
      },
      resource: (path) => {
        if (!designResource) throw new Error("This session has no design resources.");
        return designResource(path);
      },
    };
  }

  private toolsHost(): DesktopToolsHost {
    return {
      // The model is offered only the panes that something can fill.
      panes: AGENT_PANES.filter((pane) => pane !== "browser" || this.options.createBrowser),
      browser: (id) => this.session(id).panel.requireBrowser(),
      showPane: (id, pane) => this.find(id)?.panel.showPane(pane),
      subagentEnded: (id, subagentId) => this.find(id)?.panel.subagentEnded(subagentId),
      showFile: (id, path, lines) => this.session(id).files.show(path, lines),
      readTerminal: (id, tab, lines) => this.session(id).panel.terminals.read(tab, lines),
      terminalNow: async (id, tab) => {
        const { terminals } = this.session(id).panel;
        const found = terminals.find(tab);
        return { name: found.name, runsProgram: await terminals.runsProgram(found.id) };
      },
      runInTerminal: (id, run, signal, onOutput) => this.session(id).panel.runInTerminal(run, signal, onOutput),
    };
  }
}
