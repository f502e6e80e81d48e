// What must outlast a window and the process: drafts, queued messages, and which sessions were at work. Each is a file
// of its own, so that a keystroke never writes another draft's images.

import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { MAX_FILE_BYTES, readTextFileSync, tryParseJson, whyUnread, writeFileAtomicSync } from "@tolvan-ai/base";
import { CommentSchema, DesignCommentSchema, type KeptDraft, KeptDraftSchema, type PanelDraft } from "../../shared/ipc";
import { Id, variant } from "../../shared/schema";
import { unreachable } from "../../shared/unreachable";

const WRITE_DELAY_MS = 200;

/** Comments on lines and on designs. `text` says the same, for a message box. */
const CommentsSchema = variant("comments", {
  sessionId: Id,
  comments: Type.Array(Type.Union([CommentSchema, DesignCommentSchema])),
  text: Type.String(),
});
type Comments = Static<typeof CommentsSchema>;
export type KeptComment = Comments["comments"][number];

const WorkSchema = Type.Union([KeptDraftSchema, CommentsSchema, variant("run", { sessionId: Id })]);
type Work = Static<typeof WorkSchema>;

/** A page's id, or a part of the open sessions. */
type Owner = number | "queue" | "comments" | "runs";

interface TakenDraft {
  readonly draft: PanelDraft;
  readonly from: Owner | null;
}

interface Entry {
  /** Null once its owner has gone. */
  owner: Owner | null;
  readonly work: Work;
}

export class DraftStore {
  /** The files that were there at the start and could not be understood; they are renamed, never removed. */
  readonly damaged: string[] = [];
  /** Why others could not even be read. They stay for the next start. */
  readonly unread: Error[] = [];
  /** By file name. */
  private readonly entries = new Map<string, Entry>();
  private readonly changed = new Set<string>();
  private readonly deletedSessions = new Set<string>();
  private timer: NodeJS.Timeout | undefined;
  private failing = false;

  /** `onFailure` hears once of each stretch of time in which nothing can be written. */
  constructor(
    private readonly folder: string,
    private readonly onFailure: (error: unknown) => void,
  ) {
    this.reading(folder, () => {
      const names = readdirSync(folder).filter((name) => name.endsWith(".json"));
      for (const name of names) this.reading(join(folder, name), (file) => this.load(name, file));
    });
  }

  /** In place of what the owner had for the same box or file. */
  keep(owner: Owner, draft: KeptDraft): void {
    // A page that showed the session sends its edits once more as their editor goes.
    if (draft.sessionId !== null && this.deletedSessions.has(draft.sessionId)) return;
    const isReplaced = (entry: Entry) => entry.owner === owner && placeOf(entry.work) === placeOf(draft);
    // Images are long, and the queue names them all again whenever one of its messages comes or goes.
    if ([...this.entries.values()].some((entry) => isReplaced(entry) && isDeepStrictEqual(entry.work, draft))) return;
    const replaced = this.take(isReplaced);
    if (!isEmpty(draft)) this.add({ owner, work: draft }, [...replaced.keys()][0]);
  }

  /** For whoever claims it first. */
  leave(draft: KeptDraft): void {
    if (!isEmpty(draft)) this.add({ owner: null, work: draft });
  }

  keepComments(sessionId: string, comments: KeptComment[], text: string): void {
    const [name] = this.take(
      ({ owner, work }) => owner !== null && work.kind === "comments" && work.sessionId === sessionId,
    ).keys();
    if (text !== "") this.add({ owner: "comments", work: { kind: "comments", sessionId, comments, text } }, name);
  }

  /** The session has closed, or goes on under another id. */
  layComments(sessionId: string): void {
    for (const entry of this.entries.values())
      if (entry.work.kind === "comments" && entry.work.sessionId === sessionId) entry.owner = null;
  }

  /** Those whose sessions have opened again, in this run of the app or since the last. Given once. */
  takeComments(isOpen: (sessionId: string) => boolean): Comments[] {
    const taken = this.take(({ owner, work }) => owner === null && work.kind === "comments" && isOpen(work.sessionId));
    return [...taken.values()].flatMap(({ work }) => (work.kind === "comments" ? work : []));
  }

  setRunning(sessionIds: readonly string[]): void {
    const runs = ({ owner, work }: Entry) => owner !== null && work.kind === "run";
    this.take((entry) => runs(entry) && !sessionIds.some((id) => id === entry.work.sessionId));
    const known = [...this.entries.values()].filter(runs).map(({ work }) => work.sessionId);
    for (const sessionId of sessionIds) {
      if (!known.includes(sessionId)) this.add({ owner: "runs", work: { kind: "run", sessionId } });
    }
  }

  /** The sessions that were at work when the last process ended without stopping them. Told once. */
  takeInterrupted(): string[] {
    const taken = this.take(({ owner, work }) => owner === null && work.kind === "run");
    return [...taken.values()].flatMap(({ work }) => work.sessionId ?? []);
  }

  /** With null the drafts wait for whoever claims them. Gives those that were passed. */
  pass(from: Owner | null, to: Owner | null, isWanted = (_draft: KeptDraft) => true): KeptDraft[] {
    const passed: KeptDraft[] = [];
    for (const entry of this.entries.values()) {
      if (entry.owner !== from || entry.work.kind === "run" || entry.work.kind === "comments") continue;
      if (!isWanted(entry.work)) continue;
      entry.owner = to;
      passed.push(entry.work);
    }
    return passed;
  }

  /** Gives a page what was begun in the session's panel. Where two windows have edits of one file, one keeps its own. */
  takePanel(sessionId: string, to: number): TakenDraft[] {
    const taken: TakenDraft[] = [];
    const edited = new Set<string>();
    for (const entry of this.entries.values()) {
      const { owner: from, work: draft } = entry;
      if (draft.sessionId !== sessionId || from === to || !isPanelDraft(draft)) continue;
      if (draft.kind === "edits" && edited.has(draft.path)) continue;
      if (draft.kind === "edits") edited.add(draft.path);
      entry.owner = to;
      taken.push({ draft, from });
    }
    return taken;
  }

  /** The session's files with edits that a window did not save. */
  editedPaths(sessionId: string): string[] {
    const edited = [...this.entries.values()].flatMap(({ work }) =>
      work.kind === "edits" && work.sessionId === sessionId ? work.path : [],
    );
    return [...new Set(edited)];
  }

  /** Whether drafts that nobody has claimed name a session. */
  waitForSessions(): boolean {
    return [...this.entries.values()].some(({ owner, work }) => owner === null && work.sessionId !== null);
  }

  /** Gives the new-session box what waits for the box of a session that is gone, as one without a message is after a quit. */
  moveStrays(sessionIds: ReadonlySet<string>): void {
    for (const [name, { owner, work }] of this.entries) {
      if (owner !== null || work.sessionId === null || sessionIds.has(work.sessionId)) continue;
      const draft = work.kind === "comments" ? ({ kind: "text", text: work.text } as const) : work;
      if (draft.kind === "text" || draft.kind === "attachments")
        this.add({ owner, work: { ...draft, sessionId: null } }, name);
    }
  }

  /** The session was deleted. */
  forget(sessionId: string): void {
    this.deletedSessions.add(sessionId);
    this.take(({ work }) => work.sessionId === sessionId);
  }

  /** What cannot be written stays in memory, and is tried again with the next change. */
  flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const failures: unknown[] = [];
    // Removals come last: a draft that changes its file is in two for a moment, never in none.
    const stays = (name: string) => Number(this.entries.has(name));
    for (const name of [...this.changed].sort((a, b) => stays(b) - stays(a))) {
      try {
        this.write(name);
        this.changed.delete(name);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0 && !this.failing) this.onFailure(failures[0]);
    this.failing = failures.length > 0;
  }

  /** What cannot be read must not keep the rest from coming back. */
  private reading(path: string, read: (path: string) => void): void {
    try {
      read(path);
    } catch (error) {
      const failure = whyUnread(path, error);
      if (failure) this.unread.push(failure);
    }
  }

  private load(name: string, file: string): void {
    const work = tryParseJson(readTextFileSync(file, MAX_FILE_BYTES));
    if (Value.Check(WorkSchema, work)) {
      this.entries.set(name, { owner: null, work });
      return;
    }
    renameSync(file, `${file}.invalid`);
    this.damaged.push(`${file}.invalid`);
  }

  private add(entry: Entry, name = `${randomUUID()}.json`): void {
    this.entries.set(name, entry);
    this.writeSoon(name);
  }

  private take(matches: (entry: Entry) => boolean): Map<string, Entry> {
    const taken = new Map([...this.entries].filter(([, entry]) => matches(entry)));
    for (const name of taken.keys()) {
      this.entries.delete(name);
      this.writeSoon(name);
    }
    return taken;
  }

  private writeSoon(name: string): void {
    this.changed.add(name);
    this.timer ??= setTimeout(() => this.flush(), WRITE_DELAY_MS).unref();
  }

  private write(name: string): void {
    const file = join(this.folder, name);
    const entry = this.entries.get(name);
    if (!entry) {
      rmSync(file, { force: true });
      return;
    }
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    writeFileAtomicSync(file, JSON.stringify(entry.work));
  }
}

function placeOf(work: Work): string {
  return JSON.stringify([work.kind, work.sessionId, work.kind === "edits" && work.path]);
}

function isPanelDraft(work: Work) {
  return work.kind !== "text" && work.kind !== "attachments" && work.kind !== "comments" && work.kind !== "run";
}

function isEmpty(draft: KeptDraft): boolean {
  switch (draft.kind) {
    case "text":
    case "commit-message":
    case "side-question":
      return draft.text === "";
    case "line-comments":
      return draft.comments.length === 0;
    case "design-comment":
      return draft.comment === null;
    case "design-images":
      return draft.images.length === 0;
    case "attachments":
      return draft.attachments.length === 0;
    case "edits":
      return draft.edits === null;
    default:
      return unreachable(draft);
  }
}
