// What lies at a path at one moment, and putting several paths back together.
import { randomUUID } from "node:crypto";
import { chmod, copyFile, lstat, mkdir, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isMissing, readRegularFile } from "@tolvan-ai/base";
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

/**
 * Puts files back as they were. All or none: everything is written beside its place first, and what was moved is moved
 * back on a failure.
 */
export async function restoreAll(files: readonly Restoration[]): Promise<void> {
  const beside = (path: string) => join(dirname(path), `.tolvan-undo-${randomUUID()}`);
  const steps = files.map((file) => ({ ...file, fresh: beside(file.path), aside: beside(file.path) }));
  const moved: [from: string, to: string][] = [];
  const move = async (from: string, to: string, way = rename) => {
    await way(from, to);
    moved.unshift([from, to]);
  };
  try {
    for (const { path, bytes, mode, fresh } of steps) {
      if (!bytes) continue;
      await mkdir(dirname(path), { recursive: true });
      await writeFile(fresh, bytes, { flag: "wx", mode });
      if (mode !== undefined) await chmod(fresh, mode);
    }
    for (const { path, bytes, replaces, fresh, aside } of steps) {
      // A file that gets another content is never away: a kill may come between the two steps.
      if (replaces) await move(path, aside, bytes ? copyFile : rename);
      if (bytes) await move(fresh, path);
    }
  } catch (error) {
    for (const [from, to] of moved) await rename(to, from);
    await Promise.allSettled(steps.map(({ fresh }) => rm(fresh, { force: true })));
    throw error;
  }
  await Promise.allSettled(steps.map(({ aside }) => rm(aside, { force: true })));
}
