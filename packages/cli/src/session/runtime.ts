// Holds the session that a window shows, and puts another in its place when asked to.
import { inEnglish, type Sentence, samePath, sentencesOf, TaskQueue, UserError } from "@tolvan-ai/base";
import type { ForkOptions, NewSessionOptions, SessionStartEvent, SwitchSessionOptions } from "../api/extension-api";
import type { Diagnostic } from "../api/records";
import { unreadInstructions } from "../resources";
import { SessionManager } from "../session-manager";
import type { AgentSession } from "./agent-session";
import type { AgentSessionServices } from "./create";

/**
 * Ends a warning about a settings file whose last good values stay in use; `RULES_HIDDEN` takes
 * its place where none were kept.
 */
const KEPT_LAST: Sentence = { key: "notice.settingsKept" };
const RULES_HIDDEN: Sentence = { key: "notice.rulesHidden" };
const INSTRUCTIONS_MISSING: Sentence = { key: "notice.instructionsMissing" };
const FILE_ADVICE: Sentence = { key: "notice.fileAdvice" };

export interface SessionPlace {
  readonly cwd: string;
  readonly agentDir: string;
  readonly sessionManager: SessionManager;
}

/**
 * What the factory hands back for one session. The diagnostics are those of its making, and are
 * reported together with the warnings found later.
 */
interface MadeSession {
  readonly session: AgentSession;
  readonly services: AgentSessionServices;
  readonly diagnostics: readonly Diagnostic[];
}

export type SessionFactory = (
  options: SessionPlace & { sessionStartEvent?: SessionStartEvent },
) => Promise<MadeSession>;

/**
 * The reasons for which one session gives way to another. The same word is given to the old
 * session's `dispose` and to the new one's start event.
 */
type Reason = Exclude<SessionStartEvent["reason"], "startup" | "reload">;

export async function createAgentSessionRuntime(
  factory: SessionFactory,
  place: SessionPlace,
): Promise<AgentSessionRuntime> {
  return new AgentSessionRuntime(factory, place.agentDir, await factory(place));
}

/**
 * The session object changes with each replacement, so callers must read `session` anew or follow
 * it through `setRebindSession`, and not keep the one they first got.
 */
export class AgentSessionRuntime {
  /**
   * Replacements run through this queue, so that two of them cannot both end the same session and
   * each start another.
   */
  private readonly changes = new TaskQueue();
  /** What was handed out for the present session, in English. */
  private readonly reported = new Set<string>();
  private rebind: ((session: AgentSession) => unknown) | undefined;
  private disposed = false;

  constructor(
    private readonly factory: SessionFactory,
    private readonly agentDir: string,
    private made: MadeSession,
  ) {}

  get session(): AgentSession {
    return this.made.session;
  }

  /** Called, and awaited, once another session is in `session`. */
  setRebindSession(callback: (session: AgentSession) => unknown): void {
    this.rebind = callback;
  }

  newSession(options: NewSessionOptions = {}): Promise<{ cancelled: boolean }> {
    return this.replace("new", () => this.emptySession(options));
  }

  switchSession(path: string, { cwd }: SwitchSessionOptions = {}): Promise<{ cancelled: boolean }> {
    return this.replace("resume", () => SessionManager.open(path, undefined, cwd));
  }

  /**
   * In a branch of a question A, a reply B and a question C, forking before C keeps A and B.
   * Before A there is nothing to keep, so an empty session is made that names this one's file as
   * its parent.
   */
  fork(entryId: string, { position = "before" }: ForkOptions = {}): Promise<{ cancelled: boolean }> {
    return this.replace("fork", () => {
      // Read inside the queued task: a replacement ahead in the queue may have changed the present
      // session.
      const { sessionManager: source, sessionFile: file } = this.session;
      const entry = source.getEntry(entryId);
      if (!entry) throw new Error(`No entry ${entryId} to fork from.`);
      if (!file) throw new UserError({ key: "failure.nothingToFork" });
      if (position === "before" && !(entry.type === "message" && entry.message.role === "user")) {
        throw new Error("Only a user message can be forked before.");
      }
      const lastId = position === "at" ? source.endOf(entry.id) : entry.parentId;
      if (lastId === null) return this.emptySession({ parentSession: file });
      // The file is opened a second time, so that the running session's own manager stays as it
      // is. `replace` still needs that one if the new session cannot be made.
      const copy = SessionManager.open(file, source.getSessionDir(), source.getCwd());
      copy.createBranchedSession(lastId);
      return copy;
    });
  }

  /** A copy of the file under a new id, working in `folder`. */
  importFromJsonl(file: string, folder = this.session.sessionManager.getCwd()): Promise<{ cancelled: boolean }> {
    return this.replace("import", () => {
      const { sessionManager } = this.session;
      const sessionDir = sessionManager.getSessionDir();
      // By default each working folder has a sessions folder of its own, and only there is the copy listed.
      const isDefault = sessionDir === SessionManager.create(sessionManager.getCwd()).getSessionDir();
      return SessionManager.importFrom(file, folder, isDefault ? undefined : sessionDir);
    });
  }

  /**
   * Gives each message once per session. Files are looked at again on each call, so a problem that
   * is still there would otherwise be reported every time.
   */
  takeUnreportedDiagnostics(): Diagnostic[] {
    const { settingsManager, sessionManager } = this.session;
    const warnings = [
      ...settingsManager
        .drainErrors()
        .map(({ error, keptLast }) => [...sentencesOf(error), keptLast ? KEPT_LAST : RULES_HIDDEN, FILE_ADVICE]),
      ...unreadInstructions({ cwd: sessionManager.getCwd(), agentDir: this.agentDir }).map((error) => [
        ...sentencesOf(error),
        INSTRUCTIONS_MISSING,
        FILE_ADVICE,
      ]),
      ...sessionManager.getWarnings().map((warning) => [warning]),
    ];
    const all = [...warnings.map((sentences) => ({ type: "warning", sentences }) as const), ...this.made.diagnostics];
    // `Set.add` returns the set, which is truthy: a new text is recorded and let through in one
    // step, and a known one stops at `has`.
    const isNew = (text: string) => !this.reported.has(text) && this.reported.add(text);
    return all.filter(({ sentences }) => isNew(inEnglish(sentences)));
  }

  /**
   * The flag goes first, so that replacements still in the queue give up. One already at work may
   * yet put a new session in place, which is why `dispose` is called again after the queue has
   * ended; for a session already disposed of, that changes nothing.
   */
  async dispose(): Promise<void> {
    this.disposed = true;
    await this.session.dispose();
    await this.changes.ended();
    await this.session.dispose();
  }

  private emptySession(options: NewSessionOptions): SessionManager {
    const { sessionManager } = this.session;
    const next = SessionManager.create(sessionManager.getCwd(), sessionManager.getSessionDir());
    next.newSession(options);
    return next;
  }

  /** `open` runs first, so that a file that cannot be read costs nobody their session. */
  private replace(
    reason: Reason,
    open: () => SessionManager | Promise<SessionManager>,
  ): Promise<{ cancelled: boolean }> {
    return this.changes.run(async () => {
      // Checked when the task's turn comes, not when it was queued.
      if (this.disposed) return { cancelled: true };
      const old = this.session;
      const opened = await open();
      await old.dispose(reason);
      const [oldFile, newFile] = [old.sessionFile, opened.getSessionFile()];
      // The session that ended may have written its last entries to the very file that was just read.
      const sameFile = oldFile && newFile && samePath(oldFile, newFile);
      const sessionStartEvent = { reason, ...(oldFile && { previousSessionFile: oldFile }) };
      try {
        await this.make(sameFile ? await open() : opened, sessionStartEvent);
      } catch (error) {
        // The old session is disposed of and cannot go on, so another is built over its entries
        // before the error is passed on. The user keeps the conversation though the change failed.
        await this.make(old.sessionManager, { reason: "resume" });
        throw error;
      } finally {
        // Runs after a success and after a return to the old entries, as both give a new session
        // object. If even the return failed, `session` is still the old one and nobody is told.
        if (this.session !== old && !this.disposed) await this.rebind?.(this.session);
      }
      return { cancelled: false };
    });
  }

  /**
   * The folder comes from the session manager, since an opened session may work elsewhere than the
   * one before. `made` changes only when the factory has succeeded, and only then are the reported
   * texts forgotten, so the new session's warnings are shown even if they read the same.
   */
  private async make(sessionManager: SessionManager, sessionStartEvent: SessionStartEvent): Promise<void> {
    const place = { cwd: sessionManager.getCwd(), agentDir: this.agentDir, sessionManager };
    this.made = await this.factory({ ...place, sessionStartEvent });
    this.reported.clear();
  }
}
