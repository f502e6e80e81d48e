// A project folder's branches and worktrees, on this computer: what is needed before a session exists.
import { existsSync } from "node:fs";
import { basename, resolve } from "node:path";
import { proxyVariables } from "@tolvan-ai/ai";
import { realPath, samePath, UserError } from "@tolvan-ai/base";
import { excludeWorktrees, getAgentDir, linkIntoWorktree, requireWorktreePlace, SettingsManager } from "@tolvan-ai/cli";
import type { WorkspaceGit, WorktreeEntry, WorktreeRow } from "../../shared/changes";
import { type GitPurpose, LOOKS_AT_ONCE, localGitFiles, NO_HOOKS, READ_LIMIT_MS, safeGitOptions } from "./git-service";
import { printed, runTool, runToolWith, succeeded } from "./tool-runner";

/**
 * A checkout may download large files, and end in a hook that installs packages. Cut short, it leaves the files of two
 * branches mixed, and git refuses the next try.
 */
const TIMEOUT_MS = 600_000;
/** Git deletes a worktree's new files where the user's settings hide them from its status. */
const WITH_NEW_FILES = ["-c", "status.showUntrackedFiles=normal"];

export const NO_WORKSPACE_GIT: WorkspaceGit = { branch: null, branches: [], worktrees: [] };

/** For what changes no files. */
async function git(folder: string, ...args: string[]): Promise<string> {
  const run = await runToolWith("git", { cwd: folder, args, timeoutMs: READ_LIMIT_MS }, process.env);
  return succeeded(run, args).stdout.trim();
}

/** With the user's own environment, since checkouts run their hooks and filters. */
async function gitWith(variables: Record<string, string>, folder: string, args: string[]): Promise<void> {
  const run = await runToolWith("git", { cwd: folder, args, timeoutMs: TIMEOUT_MS }, { ...process.env, ...variables });
  succeeded(run, args);
}

/**
 * Runs a checkout. Git passes on the failure of the hook that it ends in, although all is in place by then: `state`
 * answers something else once it is.
 */
async function checkOut(folder: string, args: string[], state: () => Promise<unknown>): Promise<void> {
  const before = await state();
  const run = await runToolWith("git", { cwd: folder, args, timeoutMs: TIMEOUT_MS }, process.env);
  const isDone = run.kind === "failed" && run.code !== null && (await state()) !== before;
  if (isDone) console.warn(`A hook failed after a checkout in ${folder}: ${printed(run)}`);
  else succeeded(run, args);
}

/** Whether the programs that a folder's repository names may run. */
export type VouchedFor = (folder: string) => boolean;

const NOBODY: VouchedFor = () => false;

/** The options that keep the repository's programs from running, unless the user has vouched for it. */
async function guard(folder: string, purpose: GitPurpose, vouchedFor: VouchedFor): Promise<string[]> {
  if (vouchedFor(folder)) return [];
  return safeGitOptions(
    runTool,
    localGitFiles,
    resolve(realPath(folder), await git(folder, "rev-parse", "--show-cdup")),
    purpose,
  );
}

function lines(output: string): string[] {
  return output.split(/\r?\n/).filter((line) => line !== "");
}

/** Reads `git worktree list --porcelain`. The repository's main folder comes first. */
function parseWorktrees(output: string): WorktreeEntry[] {
  return output.split(/\r?\n\r?\n/).flatMap((block) => {
    const path = /^worktree (.+)/m.exec(block)?.[1];
    return path ? { path: resolve(path), branch: /^branch refs\/heads\/(.+)/m.exec(block)?.[1] ?? null } : [];
  });
}

async function listWorktrees(folder: string): Promise<WorktreeEntry[]> {
  return parseWorktrees(await git(folder, "worktree", "list", "--porcelain"));
}

/** Each by its own name, also beside a tag of that name. One that git would read as an option is left out. */
async function listBranches(folder: string): Promise<string[]> {
  const listed = await git(folder, "for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads");
  return lines(listed).filter((name) => !name.startsWith("-"));
}

export async function readWorkspaceGit(folder: string): Promise<WorkspaceGit> {
  const head = await git(folder, "rev-parse", "--symbolic-full-name", "HEAD").catch(() => null);
  if (head === null) return NO_WORKSPACE_GIT;
  const [branch, worktrees, branches] = await Promise.all([
    head === "HEAD" ? git(folder, "rev-parse", "--short", "HEAD") : head.replace(/^refs\/heads\//, ""),
    listWorktrees(folder),
    listBranches(folder),
  ]);
  return { branch, branches, worktrees: worktrees.filter(({ path }) => !samePath(path, folder)) };
}

/** Commits made on a detached HEAD are lost from sight with it. Git only warns of them, and for a worktree not even that. */
async function requireNoStrayCommits(folder: string, options: readonly string[]): Promise<void> {
  const head = await git(folder, "rev-parse", "--symbolic-full-name", "HEAD").catch(() => null);
  if (head !== "HEAD") return;
  // Nothing has been made here since someone else's commit, such as one that was fetched, was looked at.
  const lastMove = await git(folder, ...options, "reflog", "--format=%gs", "-n", "1", "HEAD", "--");
  if (lastMove.startsWith("checkout: ")) return;
  const everyName = ["--branches", "--tags", "--remotes"];
  if ((await git(folder, ...options, "rev-list", "-n", "1", "HEAD", "--not", ...everyName, "--")) === "") return;
  throw new UserError({ key: "failure.strayCommits" });
}

/** Empty on a detached HEAD. */
function currentBranch(folder: string): Promise<string> {
  return git(folder, "branch", "--show-current");
}

export async function switchBranch(folder: string, branch: string, vouchedFor = NOBODY): Promise<void> {
  if (!(await listBranches(folder)).includes(branch))
    throw new UserError({ key: "failure.noBranch", values: { branch } });
  const options = await guard(folder, "change", vouchedFor);
  await requireNoStrayCommits(folder, options);
  await checkOut(folder, [...options, "switch", branch], () => currentBranch(folder));
}

export async function createBranch(folder: string, name: string, vouchedFor = NOBODY): Promise<void> {
  const options = await guard(folder, "change", vouchedFor);
  await checkOut(folder, [...options, "switch", "-c", name], () => currentBranch(folder));
}

/** Makes a worktree on a new branch of the same name, with the links that the settings ask for, and answers its folder. */
export async function addWorktree(folder: string, name: string, vouchedFor = NOBODY): Promise<string> {
  const path = requireWorktreePlace(folder, name);
  if (existsSync(path)) throw new UserError({ key: "failure.exists", values: { path } });
  const options = await guard(folder, "change", vouchedFor);
  await excludeWorktrees(folder);
  // By itself, since only a branch made here may be taken back. Where names ignore case, "Fix" is in the way of "fix".
  await git(folder, ...options, "branch", name);
  try {
    await checkOut(folder, [...options, "worktree", "add", path, name], async () => existsSync(path));
  } catch (error) {
    // Git takes back the folder alone, and would refuse the next try for the branch.
    await git(folder, ...options, "branch", "-D", name).catch(() => {});
    throw error;
  }
  const { worktree } = SettingsManager.create(folder, getAgentDir(), {
    projectTrusted: vouchedFor(folder),
  }).getSettings();
  for (const problem of await linkIntoWorktree(folder, path, worktree?.symlinkDirectories ?? [])) console.warn(problem);
  return path;
}

/** "owner/name" in a web or SSH address; null for anything else, such as a folder. */
function repositoryName(address: string): string | null {
  const path =
    /^(?:(?:https?|ssh|git):\/\/[^/]+\/|[^/:]{2,}:(?!\/\/)|[\w-]+(?:\.[\w-]+)+\/)(.+)$/.exec(address)?.[1] ?? "";
  return /(?<![^/])([^/]+\/[^/]+?)(?:\.git)?\/?$/.exec(path)?.[1]?.toLowerCase() ?? null;
}

/** The same number in another repository is another pull request. Hosts are not compared: SSH has aliases for them. */
async function requireOrigin(folder: string, address: string): Promise<void> {
  const wanted = repositoryName(address);
  const origin = repositoryName(await git(folder, "remote", "get-url", "origin").catch(() => ""));
  if (wanted && origin && wanted !== origin) {
    throw new UserError({ key: "failure.otherRepository", values: { wanted, origin } });
  }
}

/** The branch of an earlier checkout is moved to the fetched head, which must not cost what was committed on it. */
async function requireNoOwnCommits(folder: string, branch: string): Promise<void> {
  const lastMove = await git(folder, "reflog", "--format=%gs", "-n", "1", `refs/heads/${branch}`, "--").catch(
    () => null,
  );
  if (lastMove === null || lastMove.endsWith(" FETCH_HEAD")) return;
  if ((await git(folder, "rev-list", "-n", "1", `FETCH_HEAD..refs/heads/${branch}`, "--")) === "") return;
  throw new UserError({ key: "failure.ownCommits", values: { branch } });
}

/**
 * Makes a worktree with the pull request's head, from its number or address, and answers its folder. It gets no links:
 * through them a stranger's scripts would write into the user's own folders.
 */
export async function checkoutPullRequest(folder: string, reference: string, vouchedFor = NOBODY): Promise<string> {
  const [, plain, repository, inAddress] = /^#?(\d+)$|^(.*)\/pull\/(\d+)(?:[/?#]|$)/.exec(reference.trim()) ?? [];
  const number = plain ?? inAddress;
  if (!number) throw new UserError({ key: "failure.notPullRequest", values: { reference } });
  if (repository) await requireOrigin(folder, repository);
  const path = requireWorktreePlace(folder, `pr-${number}`);
  if (existsSync(path)) return path;
  const options = await guard(folder, "fetch", vouchedFor);
  const { proxy } = SettingsManager.create(folder, getAgentDir(), { projectTrusted: false }).getRequestSettings();
  await gitWith(proxyVariables(proxy), folder, [...options, "fetch", "origin", `pull/${number}/head`]);
  await requireNoOwnCommits(folder, `pr-${number}`);
  await excludeWorktrees(folder);
  // A hook that installs packages after a checkout would run the other person's scripts before anyone trusts them.
  const add = ["worktree", "add", "-B", `pr-${number}`, path, "FETCH_HEAD"];
  await gitWith({}, folder, [...options, "-c", NO_HOOKS, ...add]);
  return path;
}

/** The pull request's checkout that a folder is or lies in, with links resolved; null for any other folder. */
export function pullRequestCheckout(folder: string): string | null {
  return /^.*[\\/]\.tolvan[\\/]worktrees[\\/]pr-\d+(?=[\\/]|$)/is.exec(realPath(folder))?.[0] ?? null;
}

async function worktreeRow({ path, branch }: WorktreeEntry): Promise<WorktreeRow> {
  const options = [...(await safeGitOptions(runTool, localGitFiles, path)), ...WITH_NEW_FILES];
  const changes = lines(await git(path, ...options, "--no-optional-locks", "status", "--porcelain")).length;
  return { path, name: basename(path), branch, changes };
}

export async function readWorktrees(folder: string): Promise<{ root: string | null; worktrees: WorktreeRow[] }> {
  const [main, ...others] = await listWorktrees(folder).catch(() => []);
  const ahead = others.filter(({ path }) => existsSync(path));
  const worktrees: WorktreeRow[] = [];
  while (ahead.length > 0) worktrees.push(...(await Promise.all(ahead.splice(0, LOOKS_AT_ONCE).map(worktreeRow))));
  return { root: main?.path ?? null, worktrees };
}

/** Removes a worktree and keeps its branch. Git refuses one that has changes. */
export async function removeWorktree(folder: string, path: string, vouchedFor = NOBODY): Promise<void> {
  const row = (await readWorktrees(folder)).worktrees.find((worktree) => samePath(worktree.path, path));
  if (!row) throw new UserError({ key: "failure.notWorktree", values: { path, folder } });
  // Git first takes a status there.
  const options = await guard(row.path, "look", vouchedFor);
  await requireNoStrayCommits(row.path, options);
  await gitWith({}, folder, [...options, ...WITH_NEW_FILES, "worktree", "remove", row.path]);
}
