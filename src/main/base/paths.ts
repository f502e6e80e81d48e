import { isAbsolute, relative, sep } from "node:path";
import { isInside } from "@tolvan-ai/base";

/** A path as rows show it: with forward slashes and relative to `cwd` when it lies inside, else as it is. */
export function shortPath(path: string, cwd: string): string {
  if (!isAbsolute(path)) return path.replaceAll("\\", "/");
  return isInside(cwd, path) ? relative(cwd, path).replaceAll(sep, "/") || "." : path;
}
