// The border for paths that a window or the agent names.
import { realpath } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { isInside, realPath, UserError } from "@tolvan-ai/base";

export interface ResolvedPath {
  /** Absolute, with every link resolved. */
  readonly full: string;
  /** Relative to the folder, with "/" between parts; empty for the folder itself. */
  readonly path: string;
}

export function outsideError(input: string): Error {
  return new UserError({ key: "failure.outsideSession", values: { path: input } });
}

/**
 * Resolves a path that a page named against a folder. Fails unless something is at the path and, with all links
 * followed, lies inside the folder.
 */
export async function resolveInside(folder: string, input: string): Promise<ResolvedPath> {
  const root = await realpath(folder);
  const full = await realpath(isAbsolute(input) ? input : join(root, input)).catch(() => {
    throw new UserError({ key: "failure.notInSession", values: { path: input } });
  });
  return placeIn(root, full, input);
}

/** The same for a path at which nothing need be yet. The folder itself must be there: it or its disk may be away. */
export async function resolveNew(folder: string, input: string): Promise<ResolvedPath> {
  const root = await realpath(folder).catch(() => {
    throw new UserError({ key: "recovery.folderGone", values: { folder } });
  });
  return placeIn(root, realPath(resolve(root, input)), input);
}

function placeIn(root: string, full: string, input: string): ResolvedPath {
  if (!isInside(root, full)) throw outsideError(input);
  return { full, path: relative(root, full).replaceAll(sep, "/") };
}
