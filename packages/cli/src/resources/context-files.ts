// The files in which people tell the agent how to work in a folder.
import { readdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { isInside, kindOfPath, readTextFileSync, realPath, whyUnread } from "@tolvan-ai/base";
import { isOpenToAll, isStrangers, PROJECT_DIR } from "../environment";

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
  const project = resolve(cwd);
  return [...new Set([usersOwn, ...fromOutermost(project)])].flatMap((folder) => {
    const paths = CONTEXT_FILE_NAMES.map((name) => join(folder, name));
    // Whoever may write in the project's own folder works on it.
    const isShared = folder !== project || isOpenToAll(project);
    const isFit = (path: string) => staysIn(folder, path) && !(isShared && isStrangers(path, project));
    return readFirstFile(paths.filter((path) => folder === usersOwn || isFit(path))) ?? [];
  });
}

/**
 * Why instructions of the user's own folder and the session's cannot be used. The rest may well be closed to this user;
 * without these the agent would break a rule that it was given.
 */
export function unreadInstructions({ cwd, agentDir }: { cwd: string; agentDir: string }): Error[] {
  const names = [...CONTEXT_FILE_NAMES, "SYSTEM.md", "APPEND_SYSTEM.md"];
  return [agentDir, cwd].flatMap((folder) =>
    filesIn(folder)
      .filter((name) => names.includes(name))
      .flatMap((name) => whyUnusable(join(folder, name)) ?? []),
  );
}

/** As the disk spells them: a name in other letters may be the same file. */
function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function whyUnusable(path: string): Error | undefined {
  try {
    readTextFileSync(path, MAX_CONTEXT_FILE_BYTES);
    return undefined;
  } catch (error) {
    return whyUnread(path, error);
  }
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
