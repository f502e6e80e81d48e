// Paths of this computer: where they lead, what lies there, and whose turn it is to change it.
import { readlinkSync, realpathSync, statSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { TaskQueues } from "@tolvan-ai/ai";

const MAX_LINKS = 40;

function attempt(read: () => string): string | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Where a write to the path would land: links are followed as far as they go, also to what is not there yet. */
export function realTarget(path: string, linksLeft = MAX_LINKS): string {
  const absolute = resolve(path);
  const real = attempt(() => realpathSync.native(absolute));
  if (real !== undefined || dirname(absolute) === absolute) return real ?? absolute;
  const parent = realTarget(dirname(absolute), linksLeft);
  const link = linksLeft > 0 ? attempt(() => readlinkSync(absolute)) : undefined;
  return link === undefined ? join(parent, basename(absolute)) : realTarget(resolve(parent, link), linksLeft - 1);
}

/** Equal for all paths of one place. */
export function comparablePath(path: string): string {
  return process.platform === "win32" ? realTarget(path).toLowerCase() : realTarget(path);
}

/** Whether `path` is `folder` or lies below it. Links are not resolved. */
export function isInside(folder: string, path: string): boolean {
  const [first = ""] = relative(folder, path).split(sep);
  return first !== ".." && !isAbsolute(relative(folder, path));
}

/** Undefined for anything else, and where nothing can be seen. Links are followed. */
export function kindOfPath(path: string): "file" | "folder" | undefined {
  try {
    const facts = statSync(path, { throwIfNoEntry: false });
    if (facts?.isFile()) return "file";
    return facts?.isDirectory() ? "folder" : undefined;
  } catch {
    return undefined;
  }
}

const changes = new TaskQueues();

/** Changes of one path take turns: the calls of a reply run side by side, and two edits at once would lose one. */
export async function changeAlone<Result>(path: string, change: () => Promise<Result>): Promise<Result> {
  return changes.run(comparablePath(path), change);
}
