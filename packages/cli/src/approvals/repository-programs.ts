// A repository can name programs that git runs for a mere status, diff or log, and a folder that came in an archive
// brings them along. The command does not show them, so neither its words nor the classifier can judge it.

import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { findProgram, programOutput, runProgram } from "@tolvan-ai/base";
import { LIST_GIT_SETTINGS, parseGitPrograms, parseSubmodules } from "../environment";

/** Links can make submodules hold each other. */
const MAX_DEPTH = 5;
const LIMITS = { timeoutMs: 10_000, maxBytes: 256 * 1024 * 1024 };

/** Looking reaches a remote only in a partial clone, which counts by itself. */
function hasOwnProgram(config: string): boolean {
  return parseGitPrograms(config).some(({ own, use }) => own && use !== "transport");
}

async function namesPrograms(program: string, cwd: string, depth: number): Promise<boolean> {
  const git = (...args: string[]) => programOutput(program, args, { cwd, ...LIMITS });
  const place = async (...args: string[]) => resolve(cwd, (await git("rev-parse", ...args)).slice(0, -1));
  if (depth > MAX_DEPTH || hasOwnProgram(await git(...LIST_GIT_SETTINGS))) return true;
  // The one hook that a status runs.
  if (existsSync(await place("--git-path", "hooks/post-index-change"))) return true;
  const [root, index] = await Promise.all([place("--show-toplevel"), git("ls-files", "-sz", "--full-name", ":/")]);
  for (const path of parseSubmodules(index)) {
    if (path.includes("\uFFFD")) return true;
    const folder = join(root, path);
    if (existsSync(join(folder, ".git")) && (await namesPrograms(program, folder, depth + 1))) return true;
  }
  return false;
}

/**
 * Whether the folder's repository, or a submodule, names a program for git to run. True also when it cannot be told, as
 * when a command `opensSubmodules`: git then runs in those of the history too, which no list names.
 */
export async function repositoryNamesPrograms(folder: string, opensSubmodules = false): Promise<boolean> {
  const git = findProgram("git");
  if (!git) return false;
  const run = await runProgram(git, ["rev-parse", "--git-dir"], { cwd: folder, ...LIMITS });
  const inRepository = run.kind === "exited" ? run.code === 0 : run.kind === "timed-out";
  return inRepository && (opensSubmodules || namesPrograms(git, folder, 0).catch(() => true));
}
