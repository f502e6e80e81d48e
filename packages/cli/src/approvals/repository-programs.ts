// A repository can name programs that git runs for a mere status, diff or log, and a folder that came in an archive
// brings them along. The command does not show them, so neither its words nor the classifier can judge it.

import { existsSync } from "node:fs";
import path, { type PlatformPath } from "node:path";
import { programOutput, runProgram } from "@tolvan-ai/base";
import { LIST_GIT_SETTINGS, parseGitPrograms, parseSubmodules } from "../environment";

/** Links can make submodules hold each other. */
const MAX_DEPTH = 5;
const LIMITS = { timeoutMs: 10_000, maxBytes: 256 * 1024 * 1024 };

/** The computer that a repository is on. */
export interface RepositoryHost {
  readonly path: Pick<PlatformPath, "join" | "resolve">;
  /** What git prints in a folder, or undefined where it fails. Rejects when it does not tell. */
  git(cwd: string, args: readonly string[]): Promise<string | undefined>;
  /** The lines of `git ls-files --stage -z` for the submodules. There may be others among them. */
  submodules(root: string): Promise<string>;
  exists(path: string): Promise<boolean>;
}

const thisComputer: RepositoryHost = {
  path,
  async git(cwd, args) {
    const run = await runProgram("git", args, { cwd, ...LIMITS });
    if (run.kind === "timed-out") throw new Error("git did not end in time.");
    return run.kind === "exited" && run.code === 0 ? run.stdout.toString() : undefined;
  },
  submodules: (root) => programOutput("git", ["ls-files", "--stage", "-z"], { cwd: root, ...LIMITS }),
  exists: async (file) => existsSync(file),
};

/** Looking reaches a remote only in a partial clone, which counts by itself. */
function hasOwnProgram(config: string): boolean {
  return parseGitPrograms(config).some(({ own, use }) => own && use !== "transport");
}

async function namesPrograms(host: RepositoryHost, cwd: string, depth: number): Promise<boolean> {
  const { join, resolve } = host.path;
  async function git(...args: string[]): Promise<string> {
    const output = await host.git(cwd, args);
    if (output === undefined) throw new Error(`git ${args[0]} failed.`);
    return output;
  }
  const place = async (...args: string[]) => resolve(cwd, (await git("rev-parse", ...args)).slice(0, -1));
  const [config, root, hook] = await Promise.all([
    git(...LIST_GIT_SETTINGS),
    place("--show-toplevel"),
    // The one that a status runs.
    place("--git-path", "hooks/post-index-change"),
  ]);
  if (depth > MAX_DEPTH || hasOwnProgram(config) || (await host.exists(hook))) return true;
  for (const submodule of parseSubmodules(await host.submodules(root))) {
    if (submodule.includes("\uFFFD")) return true;
    const folder = join(root, submodule);
    if ((await host.exists(join(folder, ".git"))) && (await namesPrograms(host, folder, depth + 1))) return true;
  }
  return false;
}

/**
 * Whether the folder's repository, or a submodule, names a program for git to run. True also when it cannot be told, as
 * when a command `opensSubmodules`: git then runs in those of the history too, which no list names.
 */
export async function repositoryNamesPrograms(
  folder: string,
  opensSubmodules = false,
  host = thisComputer,
): Promise<boolean> {
  try {
    if ((await host.git(folder, ["rev-parse", "--git-dir"])) === undefined) return false;
    return opensSubmodules || (await namesPrograms(host, folder, 0));
  } catch {
    return true;
  }
}
