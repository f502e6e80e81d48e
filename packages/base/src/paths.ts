// Paths of this computer: where they lead, what lies there, and whose turn it is to change it.
import { isUtf8 } from "node:buffer";
import { existsSync, lstatSync, readlinkSync, realpathSync, statSync } from "node:fs";
import nativeStyle, { dirname, isAbsolute, join, type PlatformPath, parse, resolve, sep } from "node:path";
import { errorCode, TaskQueues } from "./portable";

/** More than any system follows, so a path that needs more cannot be opened at all. */
const MAX_LINKS = 64;
const IS_WINDOWS = process.platform === "win32";

/**
 * Where the system arrives when it opens the path, also when nothing is there yet. Links are followed part by part, so
 * ".." after a link leaves the link's target: do not `join` or `resolve` the path first unless the open does too.
 * Fails for a way that the system can go but this function cannot, since any answer would be a guess.
 */
export function realPath(path: string): string {
  // Windows itself folds ".." as text before it looks at the disk.
  const absolute = IS_WINDOWS ? resolve(path) : isAbsolute(path) ? path : `${process.cwd()}${sep}${path}`;
  return existingPath(absolute) ?? (isTooLong(absolute) ? resolve(absolute) : walk(absolute));
}

function walk(path: string): string {
  let place = parse(path).root;
  const ahead = partsOf(path);
  let links = 0;
  for (let part = ahead.shift(); part !== undefined; part = ahead.shift()) {
    // `place` holds no link, so here ".." may be folded as text.
    const next = join(place, part);
    const target = links < MAX_LINKS ? linkTarget(next, path) : undefined;
    if (target === undefined) {
      place = next;
      continue;
    }
    links++;
    if (isAbsolute(target)) place = resolve(place, parse(target).root);
    ahead.unshift(...partsOf(target));
  }
  return spelledAsOnDisk(place);
}

/** Where names ignore case, the part of the path that exists has one true spelling. */
function spelledAsOnDisk(place: string): string {
  let existing = place;
  while (!existsSync(existing) && dirname(existing) !== existing) existing = dirname(existing);
  return join(existingPath(existing) ?? existing, place.slice(existing.length));
}

function partsOf(path: string): string[] {
  return path
    .slice(parse(path).root.length)
    .split(IS_WINDOWS ? /[\\/]/ : "/")
    .filter(Boolean);
}

function existingPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}

function isTooLong(path: string): boolean {
  try {
    lstatSync(path);
    return false;
  } catch (error) {
    return errorCode(error) === "ENAMETOOLONG";
  }
}

/** Undefined for what is no link. Through links the system reaches places too deep to name, and names that are no text. */
function linkTarget(place: string, asked: string): string | undefined {
  try {
    if (!lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) return undefined;
    const target = readlinkSync(place, "buffer");
    if (isUtf8(target)) return target.toString();
  } catch (error) {
    if (errorCode(error) !== "ENAMETOOLONG") return undefined;
  }
  throw new Error(`The links in ${asked} cannot be followed.`);
}

/** A key that is equal for all paths of one place. */
export function comparablePath(path: string): string {
  return IS_WINDOWS ? realPath(path).toLowerCase() : realPath(path);
}

/** Whether both paths lead to one place. */
export function samePath(a: string, b: string): boolean {
  return comparablePath(a) === comparablePath(b);
}

/** Whether `path` is `folder` or lies below it, by whole path parts ("..x" is inside). Links are not resolved. */
export function isInside(folder: string, path: string, style: PlatformPath = nativeStyle): boolean {
  const way = style.relative(folder, path);
  return way !== ".." && !way.startsWith(`..${style.sep}`) && !style.isAbsolute(way);
}

/** What a path leads to. Undefined for anything else, and where nothing can be seen. */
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

/** Runs `change` when no other change of that place runs in this process: two edits at once would lose one. */
export async function withPathLock<Result>(path: string, change: () => Promise<Result>): Promise<Result> {
  return changes.run(comparablePath(path), change);
}
