// Comparing paths of this computer.
import { realpathSync } from "node:fs";
import nativeStyle, { isAbsolute, type PlatformPath, relative, resolve, sep } from "node:path";

/** The path with its links resolved; made absolute only, where nothing is there. */
export function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}

export function samePath(a: string, b: string): boolean {
  return relative(realPath(a), realPath(b)) === "";
}

/** Whether `path` is `folder` or lies below it, by whole path parts ("..x" is inside). Links are not resolved. */
export function isInside(folder: string, path: string, style: PlatformPath = nativeStyle): boolean {
  return !leadsOut(style.relative(folder, path), style);
}

/** A path as rows show it: with forward slashes and relative to `cwd` when it lies inside, else as it is. */
export function shortPath(path: string, cwd: string): string {
  if (!isAbsolute(path)) return path.replaceAll("\\", "/");
  const way = relative(cwd, path);
  return leadsOut(way) ? path : way.replaceAll(sep, "/") || ".";
}

function leadsOut(way: string, style: PlatformPath = nativeStyle): boolean {
  return way === ".." || way.startsWith(`..${style.sep}`) || style.isAbsolute(way);
}
