// What lies at a path at one moment, and putting several paths back together.
import { constants } from "node:fs";
import { chmod, copyFile, lstat, mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { inTermsOf, isMissing, readRegularFile, whenFree } from "@tolvan-ai/base";
import type { FileVersion } from "../api/records";
import { MAX_SNAPSHOT_BYTES, sha256Of } from "../turn-records";

export interface FileState {
  readonly version: FileVersion;
  /** Of a version that is a snapshot. */
  readonly bytes?: Buffer | undefined;
  /** Differs when the content does. */
  readonly stamp: string;
}

export async function readFileState(path: string): Promise<FileState> {
  try {
    const facts = await lstat(path);
    if (facts.isFile() && facts.size <= MAX_SNAPSHOT_BYTES) {
      const bytes = await readRegularFile(path, MAX_SNAPSHOT_BYTES);
      const sha256 = sha256Of(bytes);
      return { version: { kind: "snapshot", sha256, mode: facts.mode & 0o777 }, bytes, stamp: sha256 };
    }
    const { size, mtimeMs } = await stat(path).catch(() => facts);
    return { version: { kind: "too-large" }, stamp: `${size} ${mtimeMs}` };
  } catch (error) {
    return isMissing(error)
      ? { version: { kind: "missing" }, stamp: "missing" }
      : { version: { kind: "too-large" }, stamp: "closed" };
  }
}

export interface Restoration {
  readonly path: string;
  /** Absent: the file is to go. */
  readonly bytes: Buffer | undefined;
  readonly mode: number | undefined;
  /** Whether a file is there now. */
  readonly replaces: boolean;
}

/** The same for every undo of a file, so that the next one finds what a killed one has left. */
function copiesOf(path: string) {
  const stem = join(dirname(path), `.tolvan-undo-${sha256Of(Buffer.from(path))}`);
  return { fresh: `${stem}-fresh`, aside: `${stem}-aside` };
}

/** Nothing is lost by it: the session keeps snapshots of what they hold. */
export async function removeCopies(files: readonly { readonly path: string }[]): Promise<void> {
  const copies = files.flatMap(({ path }) => Object.values(copiesOf(path)));
  await Promise.allSettled(copies.map((copy) => whenFree(() => rm(copy, { force: true }))));
}

/**
 * Puts files back as they were. All or none: everything is written beside its place first, and what was moved is moved
 * back on a failure. After a kill each file is as before or as after, and `removeCopies` clears the rest.
 */
export async function restoreAll(files: readonly Restoration[]): Promise<void> {
  const steps = files.map((file) => ({ ...file, ...copiesOf(file.path) }));
  const moved: [from: string, to: string][] = [];
  try {
    for (const { path, bytes, mode, fresh } of steps) {
      if (!bytes) continue;
      await mkdir(dirname(path), { recursive: true });
      await writeFile(fresh, bytes, { flag: "wx", mode });
      if (mode !== undefined) await chmod(fresh, mode);
    }
    for (const { path, bytes, replaces, fresh, aside } of steps) {
      // A file that gets another content is never away, nor while it is put back: a kill may come between two steps.
      if (replaces) {
        await whenFree(() => (bytes ? copyFile(path, aside, constants.COPYFILE_EXCL) : rename(path, aside)));
        moved.push([aside, path]);
      }
      if (bytes) await whenFree(() => rename(fresh, path));
      if (bytes && !replaces) moved.push([path, fresh]);
    }
  } catch (error) {
    // Each is tried, whatever becomes of the others.
    await Promise.all(
      moved.map(([from, to]) =>
        whenFree(() => rename(from, to)).catch((reason: unknown) => console.error("Failed to end an undo", reason)),
      ),
    );
    await removeCopies(files);
    for (const { path: target, fresh, aside } of steps)
      for (const temporary of [fresh, aside]) inTermsOf({ target, temporary }, error);
    throw error;
  }
  await removeCopies(files);
}
