// A repository can name programs that git runs for a mere status, diff or log, and a folder that came in an archive
// brings them along. The command does not show them, so neither its words nor the classifier can judge it.

import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { findProgram, programOutput, runProgram } from "@tolvan-ai/base";

/** The scopes of git's configuration that come with the folder. */
const OWN_SCOPES = ["local", "worktree"];
/** Keys that name a program. A partial clone fetches what a diff lacks, by programs of its choice. */
const PROGRAM_KEYS = ["diff.external", "extensions.partialclone"];
/** In these sections, with any subsection or none, each of the variables below names one too. */
const PROGRAM_SECTIONS = ["diff", "filter", "merge", "gpg", "hook", "remote"];
const PROGRAM_VARIABLES = ["command", "textconv", "clean", "smudge", "process", "driver", "program", "promisor"];
/** Each setting in `git config --list --show-scope -z`: its scope, its key and, if it has one, its value. */
const SETTING = /([^\0]*)\0([^\0\n]*)(?:\n([^\0]*))?\0/g;
const SUBMODULE = /(?<![^\0])160000 \w+ \d\t([^\0]+)/g;
/** Links can make submodules hold each other. */
const MAX_DEPTH = 5;
const LIMITS = { timeoutMs: 10_000, maxBytes: 256 * 1024 * 1024 };

function isProgramSetting(key: string, value: string | undefined): boolean {
  // As a switch it means git's own monitor; anything else is a program.
  if (key === "core.fsmonitor") return value !== undefined && value !== "true" && value !== "false";
  const section = key.slice(0, key.indexOf("."));
  const variable = key.slice(key.lastIndexOf(".") + 1);
  return PROGRAM_KEYS.includes(key) || (PROGRAM_SECTIONS.includes(section) && PROGRAM_VARIABLES.includes(variable));
}

function hasOwnProgram(config: string): boolean {
  return [...config.matchAll(SETTING)].some(
    ([, scope = "", key = "", value]) => OWN_SCOPES.includes(scope) && isProgramSetting(key, value),
  );
}

async function namesPrograms(program: string, cwd: string, depth: number): Promise<boolean> {
  const git = (...args: string[]) => programOutput(program, args, { cwd, ...LIMITS });
  const place = async (...args: string[]) => resolve(cwd, (await git("rev-parse", ...args)).slice(0, -1));
  if (depth > MAX_DEPTH || hasOwnProgram(await git("config", "--list", "--show-scope", "-z"))) return true;
  // The one hook that a status runs.
  if (existsSync(await place("--git-path", "hooks/post-index-change"))) return true;
  const [root, index] = await Promise.all([place("--show-toplevel"), git("ls-files", "-sz", "--full-name", ":/")]);
  for (const [, path = ""] of index.matchAll(SUBMODULE)) {
    if (path.includes("\uFFFD")) return true;
    const folder = join(root, path);
    if (existsSync(join(folder, ".git")) && (await namesPrograms(program, folder, depth + 1))) return true;
  }
  return false;
}

/** Whether the folder's repository, or a submodule, names a program for git to run. True also when it cannot be told. */
export async function repositoryNamesPrograms(folder: string): Promise<boolean> {
  const git = findProgram("git");
  if (!git) return false;
  const run = await runProgram(git, ["rev-parse", "--git-dir"], { cwd: folder, ...LIMITS });
  const inRepository = run.kind === "exited" ? run.code === 0 : run.kind === "timed-out";
  return inRepository && namesPrograms(git, folder, 0).catch(() => true);
}
