// Keeps what each turn of a session changed on disk, and takes it back.

import { comparablePath, TaskQueue, withPathLock } from "@tolvan-ai/base";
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
import { type FileState, readFileState, restoreAll } from "./file-state";

type Turn = Pick<TurnRecord, "turnId" | "files"> & { readonly undone: boolean };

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

function isAt(state: FileState, version: FileVersion): boolean {
  return state.stamp === (version.kind === "snapshot" ? version.sha256 : version.kind);
}

function refusal(reason: UndoRefusal, files: readonly { path: string }[] = []): TurnUndo {
  return { kind: "refused", reason, paths: files.map((file) => file.path) };
}

export class TurnFiles {
  private readonly session: SessionManager;
  /** The files touched since the last record, as they were before. */
  private readonly touched = new Map<string, { path: string; before: FileState }>();
  /** The snapshots of a session that has no file. */
  private readonly inMemory = new Map<string, Buffer>();
  private readonly undos = new TaskQueue();

  constructor(session: SessionManager) {
    this.session = session;
  }

  async beforeChange(path: string): Promise<void> {
    const key = comparablePath(path);
    if (!this.touched.has(key)) this.touched.set(key, { path, before: await readFileState(path) });
  }

  /** Records the touched files as they are now, so that what a formatter did to them afterwards is covered. */
  async finishTurn(turnId: string): Promise<TurnFileRecord | undefined> {
    const files: FileChange[] = [];
    for (const [key, { path, before }] of [...this.touched]) {
      // A subagent in the background may be in the middle of a change; its next one starts the next record.
      const after = await withPathLock(path, () => {
        this.touched.delete(key);
        return readFileState(path);
      });
      if (after.stamp === before.stamp) continue;
      files.push({
        path,
        before: await this.keep(before),
        after: await this.keep(after),
        ...(await lineCounts(before, after)),
      });
    }
    if (files.length === 0) return undefined;
    this.session.appendCustomEntry(TURN_FILES_ENTRY, { turnId, snapshotDir: this.folder(), files });
    return summarize({ turnId, files, undone: false });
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
    const changedOnDisk = files.filter((file) => !isAt(file.now, file.after));
    if (changedOnDisk.length > 0) return refusal("changed-on-disk", changedOnDisk);

    await restoreAll(
      files.map(({ path, bytes, before, after }) => ({
        path,
        bytes,
        mode: before.kind === "snapshot" ? before.mode : undefined,
        replaces: after.kind === "snapshot",
      })),
    );
    this.session.appendCustomEntry(TURN_UNDO_ENTRY, { turnId });
    return { kind: "undone", turn: summarize({ ...turn, undone: true }) };
  }

  private turns(): Turn[] {
    const entries = this.session.getBranch().filter((entry) => entry.type === "custom");
    const undone = new Set(entries.map(readUndoneTurnId));
    return entries
      .flatMap((entry) => readTurnRecord(entry) ?? [])
      .map((record) => ({ ...record, undone: undone.has(record.turnId) }));
  }

  /** Always this session's own, whatever folder a record names. */
  private folder(): string | undefined {
    const file = this.session.getSessionFile();
    return file && snapshotDirOf(file);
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
