// What a new worktree needs beyond git's own work, whether the application or the agent makes it.
import { appendFile, lstat, mkdir, symlink } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { errorMessage, isInside, kindOfPath, programOutput, readStoredText, realPath } from "@tolvan-ai/base";
import { PROJECT_DIR } from "./places";

const WORKTREES_FOLDER = `${PROJECT_DIR}/worktrees`;

/**
 * The folder of a project's worktree; undefined where a link leads it elsewhere. A clone could else have its files
 * checked out among the user's own extensions.
 */
export function worktreePlace(project: string, name: string): string | undefined {
  const path = join(project, WORKTREES_FOLDER, name);
  return realPath(path) === join(realPath(project), WORKTREES_FOLDER, name) ? path : undefined;
}

export function requireWorktreePlace(project: string, name: string): string {
  const path = worktreePlace(project, name);
  if (!path) throw new Error(`A link leads ${WORKTREES_FOLDER}/${name} elsewhere, so no worktree is made there.`);
  return path;
}

/** For what only looks: a repository may name a program that git starts whenever it reads the index. */
async function askGit(cwd: string, ...args: string[]): Promise<string> {
  return (await programOutput("git", ["-c", "core.fsmonitor=false", ...args], { cwd })).replace(/\r?\n$/, "");
}

function patternFor(path: string): string {
  return `/${path.replace(/[\\*?[]/g, "\\$&")}`;
}

/** All worktrees of a repository share the one file. */
async function exclude(folder: string, patterns: readonly string[]): Promise<void> {
  const file = resolve(folder, await askGit(folder, "rev-parse", "--git-path", "info/exclude"));
  const text = (await readStoredText(file)) ?? "";
  const missing = patterns.filter((pattern) => !text.split(/\r?\n/).includes(pattern));
  if (missing.length === 0) return;
  await mkdir(dirname(file), { recursive: true });
  await appendFile(file, `${text === "" || text.endsWith("\n") ? "" : "\n"}${missing.join("\n")}\n`);
}

/** Worktrees lie inside the project, where git would list them as new files and "stage all" would commit them. */
export async function excludeWorktrees(folder: string): Promise<void> {
  const prefix = await askGit(folder, "rev-parse", "--show-prefix");
  await exclude(folder, [patternFor(`${prefix}${WORKTREES_FOLDER}/`)]);
}

async function link(root: string, worktree: string, name: string): Promise<void> {
  const source = resolve(root, name);
  const path = relative(root, source).split(sep).join("/");
  const place = join(worktree, path);
  if (!isInside(root, source) || isInside(source, worktree) || !isInside(worktree, realPath(dirname(place)))) {
    throw new Error("It must lie inside the repository, and not hold the worktree.");
  }
  // One list serves all of the user's projects.
  if (kindOfPath(source) !== "folder") return;
  if (await lstat(place).catch(() => undefined)) throw new Error("The worktree has one of its own.");
  // To git a link is a file, which "node_modules/" does not hide. The folder itself stays as ignored as it was.
  const isIgnored = await askGit(root, "check-ignore", "--", `./${path}`).then(Boolean, () => false);
  await exclude(root, [patternFor(path), ...(isIgnored ? [] : [`!${patternFor(path)}/`])]);
  await mkdir(dirname(place), { recursive: true });
  await symlink(source, place, "junction");
}

/** Links folders, named from the root of `folder`'s repository, into a worktree. Gives a sentence for each failure. */
export async function linkIntoWorktree(folder: string, worktree: string, names: readonly string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const root = realPath(await askGit(folder, "rev-parse", "--show-toplevel"));
  const problems: string[] = [];
  for (const name of new Set(names)) {
    await link(root, realPath(worktree), name).catch((error) => {
      problems.push(`${name} was not linked into the worktree. ${errorMessage(error)}`);
    });
  }
  return problems;
}
