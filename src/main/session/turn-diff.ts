// What a session's turns changed on disk, read back from the runtime's records and the copies it kept.
import { realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import { BINARY_PROBE_BYTES } from "@tolvan-ai/base";
import {
  type FileChange,
  type FileVersion,
  readSnapshot,
  readTurnRecord,
  type SessionEntry,
  type TurnFileRecord,
  type TurnRecord,
} from "@tolvan-ai/cli";
import type { ChangedFile, ChangeScope, FileDiff } from "../../shared/changes";
import { shortPath } from "../base/paths";
import { showHunks } from "../git/git-output";

const MAX_DIFF_LINES = 2000;
const DIFF_CONTEXT_LINES = 3;
const DIFF_TIMEOUT_MS = 150;
const SHA = /^[0-9a-f]{64}$/;

/** One file's change over several records; its `path` is the one shown. */
export interface TurnChange extends FileChange {
  readonly status: "added" | "modified" | "deleted";
  readonly beforeDir: string | undefined;
  readonly afterDir: string | undefined;
}

/**
 * The records of the turns in a scope: with a `turnId` that turn alone, undone or not; otherwise those that still
 * stand.
 */
export function scopedTurns(
  turns: readonly TurnFileRecord[],
  branch: readonly SessionEntry[],
  scope: ChangeScope,
  turnId?: string,
): TurnRecord[] {
  const counted = turns.filter((turn) => (turnId === undefined ? !turn.undone : turn.turnId === turnId));
  const ids = new Set(counted.map((turn) => turn.turnId));
  const records = branch.flatMap((entry) => readTurnRecord(entry) ?? []).filter((record) => ids.has(record.turnId));
  return scope.kind === "last-turn" ? records.slice(-1) : records;
}

export function turnChanges(records: readonly TurnRecord[], cwd: string): TurnChange[] {
  const changes = new Map<string, TurnChange>();
  for (const { files, snapshotDir } of records) {
    for (const file of files) changes.set(file.path, merged(changes.get(file.path), file, snapshotDir));
  }
  return [...changes.values()]
    .filter(({ before, after }) => before.kind !== "missing" || after.kind !== "missing")
    .map((change) => ({ ...change, path: shortPath(change.path, cwd) }))
    .sort((a, b) => a.path.localeCompare(b.path));
}

export function changedFile({ path, status, additions, deletions }: TurnChange): ChangedFile {
  return { path, status, staged: null, additions, deletions, binary: false };
}

export async function turnDiff(change: TurnChange, sessionFile: string | undefined): Promise<FileDiff> {
  const large: FileDiff = { kind: "large", additions: change.additions, deletions: change.deletions };
  if (change.before.kind === "too-large" || change.after.kind === "too-large") return large;
  const [before, after, { structuredPatch }] = await Promise.all([
    load(change.before, change.beforeDir, sessionFile),
    load(change.after, change.afterDir, sessionFile),
    import("diff"),
  ]);
  if (!before || !after) return { kind: "unavailable" };
  if ([before, after].some((bytes) => bytes.subarray(0, BINARY_PROBE_BYTES).includes(0))) return { kind: "binary" };

  const limits = { context: DIFF_CONTEXT_LINES, timeout: DIFF_TIMEOUT_MS };
  const patch = structuredPatch("a", "b", before.toString(), after.toString(), "", "", limits);
  if (!patch) return large;
  if (patch.hunks.length === 0) return { kind: "none" };
  const hunks = patch.hunks.map(({ oldStart, oldLines, newStart, newLines, lines }) => ({
    fileHeader: "",
    header: `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`,
    lines,
  }));
  return { kind: "text", ...showHunks(hunks, MAX_DIFF_LINES) };
}

function merged(first: TurnChange | undefined, file: FileChange, snapshotDir: string | undefined): TurnChange {
  const before = first?.before ?? file.before;
  return {
    path: file.path,
    status: statusOf(before, file.after),
    additions: (first?.additions ?? 0) + file.additions,
    deletions: (first?.deletions ?? 0) + file.deletions,
    before,
    after: file.after,
    beforeDir: first ? first.beforeDir : snapshotDir,
    afterDir: snapshotDir,
  };
}

function statusOf(before: FileVersion, after: FileVersion): TurnChange["status"] {
  if (before.kind === "missing") return "added";
  return after.kind === "missing" ? "deleted" : "modified";
}

/** A record may come from an imported file, or name the place from which the data was moved: only its folder's name counts, beside the session file. */
async function load(
  version: FileVersion,
  folder: string | undefined,
  sessionFile: string | undefined,
): Promise<Buffer | undefined> {
  if (version.kind === "missing") return Buffer.alloc(0);
  if (version.kind !== "snapshot" || !SHA.test(version.sha256) || !sessionFile) return undefined;
  if (!folder || !isAbsolute(folder) || !folder.endsWith(".snapshots")) return undefined;
  try {
    return await readSnapshot(join(await realpath(dirname(sessionFile)), basename(folder)), version.sha256);
  } catch {
    return undefined;
  }
}
