// Entries on their way into another session file. They keep their ids: turns and designs are named by them.
import { resolve } from "node:path";
import { setImmediate } from "node:timers/promises";
import { APPROVAL_MODE_ENTRY } from "../api/decisions";
import type { FilePlace } from "../environment";
import { type FileChange, readTurnRecord, shareSnapshots, snapshotDirOf } from "../turn-records";
import type { SessionEntry } from "./entries";

const FILES_AT_ONCE = 100;

/** The copy gets snapshots of its own; else deleting the source would take its diffs and its undo. */
export function withOwnSnapshots(
  entries: readonly SessionEntry[],
  sourceFile: string | undefined,
  targetFile: string,
): SessionEntry[] {
  const snapshotDir = snapshotDirOf(targetFile);
  const hashes = new Set<string>();
  const copies = entries.map((entry) => {
    const record = readTurnRecord(entry);
    if (!record) return entry;
    for (const version of record.files.flatMap((file) => [file.before, file.after])) {
      if (version.kind === "snapshot") hashes.add(version.sha256);
    }
    return { ...entry, data: { ...record, snapshotDir } };
  });
  if (sourceFile) shareSnapshots(hashes, snapshotDirOf(sourceFile), snapshotDir);
  return copies;
}

/**
 * Makes an imported entry harmless: marked as such, it says nothing for the user. It sets no approval mode, and its undo
 * writes only plain files of its new folder, of which `placeOf` tells. It may name any number of files, so it pauses.
 */
export async function untrustedEntry(entry: SessionEntry, placeOf: (file: string) => FilePlace): Promise<SessionEntry> {
  const imported = true;
  if (entry.type !== "custom") return { ...entry, imported };
  if (entry.customType === APPROVAL_MODE_ENTRY) return { ...entry, imported, customType: "tolvan.imported", data: {} };
  const record = readTurnRecord(entry);
  if (!record) return { ...entry, imported };
  const files: FileChange[] = [];
  for (const file of record.files) {
    if (files.length % FILES_AT_ONCE === 0) await setImmediate();
    // Ours are written in the normal form. With ".." after a link, a path is not where it seems to be.
    const isPlain = file.path === resolve(file.path) && placeOf(file.path) === "project";
    // An undo refuses a turn with a "too-large" file, the stored format's one way to say that it cannot be restored.
    files.push(isPlain ? file : { ...file, after: { kind: "too-large" } });
  }
  return { ...entry, imported, data: { ...record, files } };
}
