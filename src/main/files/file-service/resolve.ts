// The border for paths that a window or the agent names.
import { realpath } from "node:fs/promises";
import { isAbsolute, join, relative, sep } from "node:path";
import { isInside } from "@tolvan-ai/base";

export interface ResolvedPath {
  /** Absolute, with every link resolved. */
  readonly full: string;
  /** Relative to the folder, with "/" between parts; empty for the folder itself. */
  readonly path: string;
}

export function outsideError(input: string): Error {
  return new Error(`${input} is outside the session's folder.`);
}

/**
 * Resolves a path that a page named against a folder. Fails unless something is at the path and, with all links
 * followed, lies inside the folder.
 */
export async function resolveInside(folder: string, input: string): Promise<ResolvedPath> {
  const root = await realpath(folder);
  const full = await realpath(isAbsolute(input) ? input : join(root, input)).catch((cause: unknown) => {
    throw new Error(`${input} is not in the session's folder.`, { cause });
  });
  if (!isInside(root, full)) throw outsideError(input);
  return { full, path: relative(root, full).replaceAll(sep, "/") };
}
