// Copies of files from before and after a turn, each named by its hash, in a folder beside the session file.
import { createHash } from "node:crypto";
import { constants, copyFileSync, linkSync, lstatSync, mkdirSync } from "node:fs";
import { lstat, mkdir } from "node:fs/promises";
import { join } from "node:path";
import { readRegularFile, writeFileAtomic } from "@tolvan-ai/base";

export const MAX_SNAPSHOT_BYTES = 1_048_576;

export function snapshotDirOf(sessionFile: string): string {
  return `${sessionFile.replace(/\.jsonl$/, "")}.snapshots`;
}

export function sha256Of(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

export async function writeSnapshot(folder: string, bytes: Uint8Array): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFileAtomic(join(folder, sha256Of(bytes)), bytes, { replaceLink: true });
}

/** Reads a snapshot by its hash. Undefined unless a regular file of exactly this content lies there. */
export async function readSnapshot(folder: string, sha256: string): Promise<Buffer | undefined> {
  const file = join(folder, sha256);
  try {
    const [folderFacts, facts] = await Promise.all([lstat(folder), lstat(file)]);
    if (!folderFacts.isDirectory() || !facts.isFile() || facts.size > MAX_SNAPSHOT_BYTES) return undefined;
    const bytes = await readRegularFile(file, MAX_SNAPSHOT_BYTES);
    return sha256Of(bytes) === sha256 ? bytes : undefined;
  } catch {
    return undefined;
  }
}

/** Gives another session its own link to each snapshot that is there, or a copy where links are not possible. */
export function shareSnapshots(hashes: Iterable<string>, from: string, to: string): void {
  if (!lstatSync(from, { throwIfNoEntry: false })?.isDirectory()) return;
  for (const sha256 of hashes) {
    const [source, target] = [join(from, sha256), join(to, sha256)];
    const facts = lstatSync(source, { throwIfNoEntry: false });
    if (!facts?.isFile() || facts.size > MAX_SNAPSHOT_BYTES || lstatSync(target, { throwIfNoEntry: false })) continue;
    mkdirSync(to, { recursive: true, mode: 0o700 });
    try {
      linkSync(source, target);
    } catch {
      copyFileSync(source, target, constants.COPYFILE_EXCL);
    }
  }
}
