// Keeps what each turn of a session changed on disk, and takes it back.

import { lstat } from "node:fs/promises";
import { comparablePath, isInside, kindOfPath, realPath, TaskQueue, withPathLock } from "@tolvan-ai/base";
import type { FileVersion, TurnFile, TurnFileRecord, UndoRefusal } from "../api/records";
import type { SessionManager } from "../session-manager";
import { countChangedLines } from "../tools";
import {
  type FileChange,
  readSnapshot,
  readTurnRecord,
  readUndoneTurnId,
  sha256Of,
  snapshotDirOf,
  TURN_FILES_ENTRY,
  TURN_UNDO_ENTRY,
  type TurnRecord,
  writeSnapshot,
} from "../turn-records";
import { type FileState, readFileState, removeCopies, restoreAll } from "./file-state";
import { clearJournal, readJournal, type VersionMark, writeJournal } from "./journal";

type Turn = Pick<TurnRecord, "turnId" | "files"> & { readonly undone: boolean };

interface TouchedFile {
  readonly path: string;
  readonly before: FileState;
  /** As much of that as could be stored. */
  readonly kept: FileVersion;
  /** How a run that was killed had left it. */
  readonly lastKnown?: VersionMark | undefined;
}

export type TurnUndo =
  | { readonly kind: "undone"; readonly turn: TurnFileRecord }
  | { readonly kind: "refused"; readonly reason: UndoRefusal; readonly paths: string[] };

const isUndoable = ({ before, after }: FileChange) => before.kind !== "too-large" && after.kind !== "too-large";

function changeKind({ before, after }: FileChange): TurnFile["kind"] {
  if (before.kind === "missing") return "added";
  return after.kind === "missing" ? "deleted" : "modified";
}

function summarize({ turnId, undone, files }: Turn): TurnFileRecord {
  const summary = (file: FileChange): TurnFile => {
    const { path, additions, deletions } = file;
    return { path, kind: changeKind(file), additions, deletions, undoable: isUndoable(file) };
  };
  return { turnId, undone, files: files.map(summary) };
}

function lineCounts(...[before, after]: [FileState, FileState]) {
  const isText = ({ version, bytes }: FileState) => version.kind !== "too-large" && !bytes?.includes(0);
  if (!isText(before) || !isText(after)) return { additions: 0, deletions: 0 };
  return countChangedLines(before.bytes?.toString() ?? "", after.bytes?.toString() ?? "");
}

const markOf = ({ version, stamp }: FileState): VersionMark => ({ version, stamp });

function isAt(state: FileState, version: FileVersion): boolean {
  return state.stamp === (version.kind === "snapshot" ? version.sha256 : version.kind);
}

function refusal(reason: UndoRefusal, files: readonly { path: string }[] = []): TurnUndo {
  return { kind: "refused", reason, paths: files.map((file) => file.path) };
}

/** Through a link, such as one from "CLAUDE.md" to "AGENTS.md", it is the file behind it that changes. */
async function changedThrough(path: string): Promise<string> {
  const isLink = await lstat(path).then(
    (facts) => facts.isSymbolicLink(),
    () => false,
  );
  return isLink ? realPath(path) : path;
}

export class TurnFiles {
  /** The files touched since the last record, as they were before. */
  private readonly touched = new Map<string, TouchedFile>();
  private turnId = "";
  /** The snapshots of a session that has no file. */
  private readonly inMemory = new Map<string, Buffer>();
  private readonly undos = new TaskQueue();

  constructor(private readonly session: SessionManager) {}

  beginTurn(turnId: string): void {
    this.turnId = turnId;
  }

  /** Gives what to call once the file is changed. */
  async beforeChange(named: string): Promise<() => Promise<void>> {
    const { turnId } = this;
    const path = await changedThrough(named);
    const key = comparablePath(path);
    const known = this.touched.get(key);
    const before = known?.before ?? (await readFileState(path));
    this.touched.set(key, { path, before, kept: known?.kept ?? (await this.keep(before)) });
    // Until the change is noted too, the file may be half written.
    this.note([{ turnId, path, ...(!known && { before: markOf(before) }) }]);
    return async () => this.note([{ turnId, path, after: markOf(await readFileState(path)) }]);
  }

  /** Records the touched files as they are now, so that what a formatter did to them afterwards is covered. */
  async finishTurn(turnId: string): Promise<TurnFileRecord | undefined> {
    const files: FileChange[] = [];
    for (const [key, { path, before, kept, lastKnown }] of [...this.touched]) {
      // A subagent in the background may be in the middle of a change; its next one starts the next record.
      const now = await withPathLock(path, () => {
        this.touched.delete(key);
        return readFileState(path);
      });
      // What others did to the file after the kill is not the run's, and an undo must not take it along.
      const isOthers = lastKnown !== undefined && lastKnown.stamp !== now.stamp;
      const after = isOthers ? lastKnown : now;
      if (after.stamp === before.stamp) continue;
      files.push({
        path,
        before: kept,
        after: isOthers ? after.version : await this.keep(now),
        ...(isOthers ? { additions: 0, deletions: 0 } : await lineCounts(before, now)),
      });
    }
    if (files.length > 0) {
      this.session.appendCustomEntry(TURN_FILES_ENTRY, { turnId, snapshotDir: this.folder(), files });
    }
    this.startJournal();
    return files.length > 0 ? summarize({ turnId, files, undone: false }) : undefined;
  }

  /** Records what a run had changed when its process was killed. */
  async recover(): Promise<void> {
    const folder = this.folder();
    const lines = folder ? await readJournal(folder) : [];
    const lastLines = new Map(lines.map((line) => [comparablePath(line.path), line]));
    for (const { path, before } of lines) {
      if (!before) continue;
      const key = comparablePath(path);
      this.touched.set(key, {
        path,
        before: { ...before, bytes: await this.read(before.version) },
        kept: before.version,
        lastKnown: lastLines.get(key)?.after,
      });
    }
    const turnId = lines.at(-1)?.turnId;
    // What a subagent changed after its run goes into the next record, as ever.
    const isOpen =
      this.session.getBranch().some(({ id }) => id === turnId) && !this.turns().some((turn) => turn.turnId === turnId);
    if (turnId !== undefined && isOpen) await this.finishTurn(turnId);
  }

  /** One for each record on the current branch, in order. */
  list(): TurnFileRecord[] {
    return this.turns().map(summarize);
  }

  undo(turnId: string): Promise<TurnUndo> {
    return this.undos.run(() => this.undoNow(turnId));
  }

  private async undoNow(turnId: string): Promise<TurnUndo> {
    const turns = this.turns();
    const at = turns.findLastIndex((each) => each.turnId === turnId);
    const turn = turns[at];
    if (!turn) return refusal("not-found");
    if (turn.undone) return refusal("already-undone");

    const later = new Set(
      turns.slice(at + 1).flatMap((each) => (each.undone ? [] : each.files.map((file) => file.path))),
    );
    const changedLater = turn.files.filter((file) => later.has(file.path));
    if (changedLater.length > 0) return refusal("later-turn", changedLater);

    const files = await Promise.all(
      turn.files.map(async (file) => ({
        ...file,
        bytes: await this.read(file.before),
        now: await readFileState(file.path),
      })),
    );
    const withoutCopy = files.filter((file) => !isUndoable(file) || (file.before.kind === "snapshot" && !file.bytes));
    if (withoutCopy.length > 0) return refusal("not-undoable", withoutCopy);
    // An undo that was killed has left copies, and has put some of the files back already.
    await removeCopies(files);
    // Where the whole project was moved, or its disk is away, a missing file says nothing.
    const { cwd } = this.session.getHeader();
    const isAway = kindOfPath(cwd) === undefined;
    const changedOnDisk = files.filter(
      ({ path, now, before, after }) => (isAway && isInside(cwd, path)) || (!isAt(now, after) && !isAt(now, before)),
    );
    if (changedOnDisk.length > 0) return refusal("changed-on-disk", changedOnDisk);

    await restoreAll(
      files.map(({ path, bytes, before, now }) => ({
        path,
        bytes,
        mode: before.kind === "snapshot" ? before.mode : undefined,
        replaces: now.version.kind === "snapshot",
      })),
    );
    this.session.appendCustomEntry(TURN_UNDO_ENTRY, { turnId });
    return { kind: "undone", turn: summarize({ ...turn, undone: true }) };
  }

  private turns(): Turn[] {
    // On the disk it stays undone, whichever branch the conversation goes on from.
    const undone = new Set(this.session.getEntries().map(readUndoneTurnId));
    return this.session
      .getBranch()
      .flatMap((entry) => readTurnRecord(entry) ?? [])
      .map((record) => ({ ...record, undone: undone.has(record.turnId) }));
  }

  /** Always this session's own, whatever folder a record names. */
  private folder(): string | undefined {
    const file = this.session.getSessionFile();
    return file && snapshotDirOf(file);
  }

  /** A run goes on, and ends well, also when this fails. */
  private note(lines: Parameters<typeof writeJournal>[1], { anew = false } = {}): void {
    const folder = this.folder();
    try {
      if (folder && anew) clearJournal(folder);
      if (folder && lines.length > 0) writeJournal(folder, lines);
    } catch (error) {
      console.error("Failed to note what a run changes", error);
    }
  }

  /** Anew, with what a subagent in the background has touched meanwhile. */
  private startJournal(): void {
    const { turnId } = this;
    const lines = [...this.touched.values()].map(({ path, before }) => ({ turnId, path, before: markOf(before) }));
    this.note(lines, { anew: true });
  }

  private async keep({ version, bytes }: FileState): Promise<FileVersion> {
    if (!bytes) return version;
    const folder = this.folder();
    try {
      if (folder) await writeSnapshot(folder, bytes);
      else this.inMemory.set(sha256Of(bytes), bytes);
      return version;
    } catch (error) {
      console.error("Failed to keep a copy of a changed file", error);
      return { kind: "too-large" };
    }
  }

  private async read(version: FileVersion): Promise<Buffer | undefined> {
    if (version.kind !== "snapshot") return undefined;
    const folder = this.folder();
    return folder ? readSnapshot(folder, version.sha256) : this.inMemory.get(version.sha256);
  }
}
