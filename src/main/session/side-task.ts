// A quick question beside a conversation: answered by a read-only agent on a copy of the branch, and stored nowhere.
import { type Model, resolveFastModel } from "@tolvan-ai/ai";
import { sentencesOf, UserError } from "@tolvan-ai/base";
import {
  type AgentSession,
  createAgentSession,
  DefaultResourceLoader,
  type ExtensionDescriptor,
  getAgentDir,
  SessionManager,
  SettingsManager,
  type ToolDefinition,
} from "@tolvan-ai/cli";
import {
  applySideTaskEvent,
  itemList,
  type SessionEvent,
  type SideTaskEvent,
  type SideTaskSnapshot,
} from "../../shared/session";
import { inWords, type Translate } from "../../shared/strings";
import { Stream } from "../base/streams";
import type { TranscriptMapper } from "../conversation/transcript";

/**
 * All of these only read. The list both limits the side agent and picks from the remote tools
 * those that may take their place.
 */
const SIDE_TASK_TOOLS = ["read", "grep", "find", "ls"];
const SIDE_TASK_PROMPT =
  "You are answering a quick question on the side of the conversation above. The conversation goes on without you: you cannot change files, run commands or continue its work, and nothing you say reaches it unless the user sends it there. Answer briefly and directly.";

export interface SideTaskOptions {
  readonly parent: AgentSession;
  readonly t: Translate;
  createMapper(session: AgentSession): TranscriptMapper;
  /** For a session on another machine: the tools that work there, and what names its folder to the model. */
  readonly remote: { readonly tools: readonly ToolDefinition[]; readonly extension: ExtensionDescriptor } | null;
}

interface SideSession {
  readonly session: AgentSession;
  readonly mapper: TranscriptMapper;
}

/** The model of a session's side requests. */
export function fastModel(session: AgentSession): Model | undefined {
  return resolveFastModel(session.settingsManager.getSettings(), session.modelRuntime, session.model);
}

/**
 * Holds at most one side session, started by the first question and reused for later ones. Its
 * events pass through the mapper into the snapshot and on to the stream. The promise of the
 * session doubles as its identity: callbacks compare it with the current one, so work begun before
 * a clear or dispose cannot show up afterwards.
 */
export class SideTask {
  readonly stream: Stream<SideTaskSnapshot, SideTaskEvent>;
  private snapshot: SideTaskSnapshot;
  /** Whatever comes late from a side session that is no longer this one is dropped. */
  private current: Promise<SideSession> | undefined;

  constructor(private readonly options: SideTaskOptions) {
    this.snapshot = this.emptySnapshot();
    // The stream reads the snapshot through a function, because each event replaces the object.
    this.stream = new Stream("side", options.parent.sessionId, () => this.snapshot);
  }

  get isStarted(): boolean {
    return this.current !== undefined;
  }

  /** Settles once the question is asked, not answered. */
  async send(text: string): Promise<void> {
    if (this.snapshot.running) throw new UserError({ key: "failure.sideTaskBusy" });
    // The promise is stored as soon as a start begins, so a second question during the start joins
    // the same session.
    const side = this.current ?? this.start();
    const { session, mapper } = await side;
    // The task may have been cleared while the session was starting; the question is then dropped.
    if (this.current !== side) return;
    // Not awaited, since the answer may take long. A failure therefore cannot reach the caller and
    // is shown as an error notice among the items instead.
    session.prompt(text).catch((error: unknown) => {
      this.relay(side, [mapper.notice("error", inWords(sentencesOf(error), this.options.t))]);
    });
  }

  clear(): void {
    // Disposing lets go of the current session before its first wait, so no late event can follow
    // the reset published next, even though stopping goes on in the background.
    void this.dispose();
    this.publish({ kind: "reset", snapshot: this.emptySnapshot() });
  }

  async dispose(): Promise<void> {
    // Taken and cleared in one go, so a second call finds nothing to stop. A session still
    // starting is waited for and then stopped, not left running.
    const side = this.current;
    this.current = undefined;
    // A start that failed was reported to whoever asked.
    const started = await side?.catch(() => undefined);
    await started?.session
      .dispose()
      .catch((error: unknown) => console.error("A side task could not be stopped", error));
  }

  private start(): Promise<SideSession> {
    const side: Promise<SideSession> = createSideSession(this.options).then(
      (session) => {
        const mapper = this.options.createMapper(session);
        session.subscribe((event) => this.relay(side, mapper.map(event)));
        return { session, mapper };
      },
      (error: unknown) => {
        // Forgetting the failed start lets the next question try again; otherwise each one would
        // meet the same rejected promise. The check spares a newer session that has taken its
        // place.
        if (this.current === side) this.current = undefined;
        throw error;
      },
    );
    this.current = side;
    return side;
  }

  private relay(from: Promise<SideSession>, events: readonly SessionEvent[]): void {
    if (this.current !== from) return;
    // Only events that the side view's snapshot can take in are passed on; other kinds are
    // dropped.
    for (const event of events) {
      const { kind } = event;
      if (kind === "item_added" || kind === "item_changed" || kind === "text_delta" || kind === "run")
        this.publish(event);
    }
  }

  private publish(event: SideTaskEvent): void {
    // The snapshot is brought up to date before the event goes out, so whoever reads it on hearing
    // the event finds the change included.
    this.snapshot = applySideTaskEvent(this.snapshot, event);
    this.stream.publish(event);
  }

  private emptySnapshot(): SideTaskSnapshot {
    return { items: itemList([]), running: false, model: fastModel(this.options.parent)?.id ?? null };
  }
}

/**
 * Builds an agent that sees the parent's branch but keeps its settings and entries in memory. It
 * borrows the parent's model runtime, while trust is asked of the parent whenever it is needed.
 */
async function createSideSession({ parent, remote }: SideTaskOptions): Promise<AgentSession> {
  const model = fastModel(parent);
  if (!model) throw new UserError({ key: "side.noModel" });
  const cwd = parent.sessionManager.getCwd();
  const agentDir = getAgentDir();
  const settingsManager = SettingsManager.inMemory(
    { ...parent.settingsManager.getSettings(), cacheWarming: "off" },
    { projectTrusted: true, stillTrusted: () => parent.settingsManager.isProjectTrusted() },
  );
  const resourceLoader = new DefaultResourceLoader({
    cwd,
    agentDir,
    settingsManager,
    extensionFactories: remote ? [remote.extension] : [],
    // Its own search would walk up from the stand-in folder on this computer.
    ...(remote && { contextFiles: () => [...parent.resourceLoader.getContextFiles()] }),
    noExtensions: true,
    noSkills: true,
    noPromptTemplates: true,
    noThemes: true,
    appendSystemPrompt: [SIDE_TASK_PROMPT],
  });
  // The loader is filled here, before the session that reads from it is created.
  await resourceLoader.reload();
  const { session } = await createAgentSession({
    cwd,
    agentDir,
    modelRuntime: parent.modelRuntime,
    model,
    thinkingLevel: "off",
    tools: SIDE_TASK_TOOLS,
    customTools: (remote?.tools ?? []).filter(({ name }) => SIDE_TASK_TOOLS.includes(name)),
    // Entries never change once written, so the copy can share them.
    sessionManager: SessionManager.inMemory(cwd, undefined, parent.sessionManager.getBranch()),
    settingsManager,
    resourceLoader,
  });
  return session;
}
