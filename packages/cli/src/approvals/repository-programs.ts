// A repository can name programs that git runs for a mere status, diff or log, and a folder that came in an archive
// brings them along. The command does not show them, so neither its words nor the classifier can judge it.
import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { promisify } from "node:util";
import { findOnPath } from "../environment";

/** In `git config --list --show-scope -z`. A partial clone fetches what a diff lacks, by programs of its choice. */
const OWN_PROGRAM =
  /(?<![^\0])(local|worktree)\0(core\.fsmonitor\n(?!(true|false)\0)|(diff\.external|extensions\.partialclone|(diff|filter|merge|gpg|hook|remote)\.([^\0\n]*\.)?(command|textconv|clean|smudge|process|driver|program|promisor))[\n\0])/;
const SUBMODULE = /(?<![^\0])160000 \w+ \d\t([^\0]+)/g;
/** Links can make submodules hold each other. */
const MAX_DEPTH = 5;
const LIMITS = { timeout: 10_000, maxBuffer: 256 * 1024 * 1024, windowsHide: true };

async function namesPrograms(program: string, cwd: string, depth: number): Promise<boolean> {
  const git = async (...args: string[]) => (await promisify(execFile)(program, args, { cwd, ...LIMITS })).stdout;
  const place = async (...args: string[]) => resolve(cwd, (await git("rev-parse", ...args)).slice(0, -1));
  if (depth > MAX_DEPTH || OWN_PROGRAM.test(await git("config", "--list", "--show-scope", "-z"))) return true;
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

/** True also when it cannot be told. */
export async function repositoryNamesPrograms(folder: string): Promise<boolean> {
  const git = findOnPath("git");
  if (!git) return false;
  const inRepository = await promisify(execFile)(git, ["rev-parse", "--git-dir"], { cwd: folder, ...LIMITS }).then(
    () => true,
    (failure: { killed?: boolean }) => failure.killed === true,
  );
  return inRepository && namesPrograms(git, folder, 0).catch(() => true);
}
