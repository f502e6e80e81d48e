// The files in which people tell the agent how to work in a folder.
import { dirname, join, resolve } from "node:path";
import { isInside, kindOfPath, readTextFileSync, realPath } from "@tolvan-ai/base";
import { PROJECT_DIR } from "../environment";

/** In the order of preference: each folder gives one. */
export const CONTEXT_FILE_NAMES = ["AGENTS.override.md", "AGENTS.md", "AGENTS.MD", "CLAUDE.md", "CLAUDE.MD"];
export const MAX_CONTEXT_FILE_BYTES = 1_048_576;

export interface ContextFile {
  readonly path: string;
  readonly content: string;
}

/** The first of the paths that is a regular file of a size that a prompt can hold, and can be read. */
export function readFirstFile(paths: readonly string[]): ContextFile | undefined {
  for (const path of paths) {
    try {
      if (kindOfPath(path) === "file") return { path, content: readTextFileSync(path, MAX_CONTEXT_FILE_BYTES) };
    } catch {
      // Too large, or closed to this user, as a file in a parent folder may well be.
    }
  }
  return undefined;
}

function fromOutermost(folder: string): string[] {
  return dirname(folder) === folder ? [folder] : [...fromOutermost(dirname(folder)), folder];
}

/** These files need no trust and go to the provider unseen, so a link must not bring in the user's keys. */
function staysIn(folder: string, path: string): boolean {
  try {
    return kindOfPath(path) === "file" && isInside(realPath(folder), realPath(path));
  } catch {
    return false;
  }
}

export function loadProjectContextFiles({ cwd, agentDir }: { cwd: string; agentDir: string }): ContextFile[] {
  const usersOwn = resolve(agentDir);
  return [...new Set([usersOwn, ...fromOutermost(resolve(cwd))])].flatMap((folder) => {
    const paths = CONTEXT_FILE_NAMES.map((name) => join(folder, name));
    return readFirstFile(paths.filter((path) => folder === usersOwn || staysIn(folder, path))) ?? [];
  });
}

/** The file of that name that replaces or follows the system prompt: a trusted project's, else the user's. */
export function loadSystemPromptFile(
  name: string,
  { cwd, agentDir }: { cwd: string; agentDir: string },
  trusted: boolean,
): ContextFile | undefined {
  const folders = trusted ? [join(cwd, PROJECT_DIR), agentDir] : [agentDir];
  return readFirstFile(folders.map((folder) => join(folder, name)));
}
