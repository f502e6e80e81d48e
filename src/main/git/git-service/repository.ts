// One repository for the length of one operation: how git runs in it, and the questions that every operation asks.

import { isInside, UserError } from "@tolvan-ai/base";
import type { GitOperation } from "../../../shared/changes";
import { parseSettings, parseStatus, type Status, type StatusBranch, type StatusEntry } from "../git-output";
import { succeeded, type ToolRequest, type ToolRunner, type ToolRunResult } from "../tool-runner";
import { type GitFiles, holdsRepository } from "./git-files";
import { type PushRoute, pushRoute } from "./push-route";
import { type GitPurpose, safeGitOptions } from "./safe-options";

/** The options keep the user's configuration from changing what a diff looks like. */
export const DIFF = [
  // Without context, a hunk is applied at the end of the file.
  ...["-c", "diff.context=3", "-c", "diff.suppressBlankEmpty=false"],
  // Unlike a status, a diff locks the index to refresh it even when optional locks are off.
  ...["-c", "diff.autoRefreshIndex=false"],
  "diff",
  "--submodule=short",
  "--no-color",
  "--no-ext-diff",
  "--no-textconv",
  "--no-renames",
  "--src-prefix=a/",
  "--dst-prefix=b/",
];
const MAX_MESSAGE_BYTES = 20_000;
/** Git names them in a comment below the message that it has prepared, and with some settings below a line of its own. */
const CONFLICTED_FILES = /^. (?:Conflicts:\n(?:.\t.*\n?)*|-+ >8 -+\n[\s\S]*)/m;
const PLACES = ["--show-toplevel", "--absolute-git-dir"];
const STATUS = ["status", "--porcelain=v2", "-z", "--branch", "--untracked-files=all", "--no-renames"];

const OPERATION_MARKERS: readonly (readonly [string, GitOperation])[] = [
  ["rebase-apply/applying", "am"],
  ["rebase-merge", "rebase"],
  ["rebase-apply", "rebase"],
  ["MERGE_HEAD", "merge"],
  ["CHERRY_PICK_HEAD", "cherry-pick"],
  ["REVERT_HEAD", "revert"],
];

export interface NoRepository {
  readonly kind: "no-git" | "not-repo";
  /** Git's own words where there is a repository that it will not open. */
  readonly refusal?: string;
}

export interface PushTarget extends PushRoute {
  /** Such as "origin/topic". */
  readonly name: string;
  /** Null before the first push there. */
  readonly ahead: number | null;
}

export interface DefaultBranch {
  /** Such as "origin/main", or "main". */
  readonly ref: string;
  readonly name: string;
}

export function nonBlankLines(text: string): string[] {
  return text.split("\n").filter((line) => line.trim() !== "");
}

async function liesInRepository(files: GitFiles, folder: string): Promise<boolean> {
  if (await holdsRepository(files, folder)) return true;
  const above = files.path.dirname(folder);
  return above !== folder && liesInRepository(files, above);
}

export class Repository {
  readonly kind = "repo";

  private constructor(
    private readonly run: ToolRunner,
    readonly files: GitFiles,
    readonly root: string,
    private readonly gitFolder: string,
    private readonly gitOptions: readonly string[] = [],
  ) {}

  static async find(run: ToolRunner, files: GitFiles, folder: string): Promise<Repository | NoRepository> {
    const found = await run("git", { cwd: folder, args: ["rev-parse", ...PLACES] });
    // Such as one of another owner, with a damaged configuration, or a worktree whose repository has moved.
    if (found.kind === "failed" && found.stderr !== "" && (await liesInRepository(files, folder))) {
      return { kind: "not-repo", refusal: found.stderr.trim() };
    }
    if (found.kind !== "ok") return { kind: found.kind === "missing" ? "no-git" : "not-repo" };
    const lines = found.stdout.split("\n").slice(0, -1);
    // A line break in a folder's name: cut there, the root could be another repository's.
    const alone = async (option: string) =>
      succeeded(await run("git", { cwd: folder, args: ["rev-parse", option] }), ["rev-parse"]).stdout.slice(0, -1);
    const [root = "", gitFolder = ""] = lines.length > 2 ? await Promise.all(PLACES.map(alone)) : lines;
    return new Repository(run, files, files.path.resolve(root), files.path.resolve(gitFolder));
  }

  /** The same repository, in which git runs none of the programs that the repository itself names. */
  async withoutPrograms(purpose: GitPurpose): Promise<Repository> {
    const { run, files, root, gitFolder } = this;
    return new Repository(run, files, root, gitFolder, await safeGitOptions(run, files, root, purpose));
  }

  get filtersOff(): boolean {
    return this.gitOptions.some((option) => /^filter\..*=$/s.test(option));
  }

  /** For a command whose failure is an answer. */
  attempt(args: readonly string[], options: Omit<ToolRequest, "cwd" | "args"> = {}): Promise<ToolRunResult> {
    return this.run("git", { cwd: this.root, args: [...this.gitOptions, ...args], ...options });
  }

  /** For a command that has to succeed. */
  async git(args: readonly string[], input?: string): Promise<string> {
    return succeeded(await this.attempt(args, input === undefined ? {} : { input }), args).stdout;
  }

  /** What the command printed, trimmed; null when it failed. */
  private async answer(args: readonly string[]): Promise<string | null> {
    const run = await this.attempt(args);
    return run.kind === "ok" ? run.stdout.trim() : null;
  }

  async status(): Promise<Status> {
    return parseStatus(await this.git(STATUS));
  }

  /** A path has two entries when its removal is staged and the file is still there. */
  async entriesOf(path: string): Promise<StatusEntry[]> {
    this.inside(path);
    const { entries } = parseStatus(await this.git([...STATUS, "--", path]));
    const own = entries.filter((entry) => entry.path === path);
    // Git was asked for a file that does not exist, and would seem to know of no change.
    if (own.length === 0 && path.includes("\uFFFD")) {
      throw new UserError({ key: "failure.nameNotText", values: { path } });
    }
    return own;
  }

  /** Where a push of the branch goes, and how far ahead of that it is. Null on a detached HEAD, and without a remote. */
  async pushTarget({ head, upstream, ahead }: StatusBranch): Promise<PushTarget | null> {
    if (head === null) return null;
    const [remotes, settings] = await Promise.all([this.git(["remote"]), this.git(["config", "--list", "-z"])]);
    const route = pushRoute(head, nonBlankLines(remotes), parseSettings(settings));
    if (!route) return null;
    const isBranch = route.to.startsWith("refs/heads/");
    const name = `${route.remote}/${route.to.replace(/^refs\/heads\//, "")}`;
    if (upstream === null || name === upstream || !isBranch) return { ...route, name, ahead };
    const count = await this.answer(["rev-list", "--count", `refs/remotes/${name}..HEAD`, "--"]);
    return { ...route, name, ahead: count === null ? null : Number(count) };
  }

  /** The branch as `gh` names it: "topic", or "ada:topic" where a push goes to a fork. */
  async pullRequestHead(branch: StatusBranch): Promise<string | null> {
    const target = await this.pushTarget(branch);
    if (!target) return branch.head;
    const name = target.to.replace(/^refs\/heads\//, "");
    if (!target.apart) return name;
    const address = (await this.answer(["remote", "get-url", "--push", target.remote])) ?? target.remote;
    const owner = /(?<![^/:])([^/:]+)\/[^/]+\/?$/.exec(address)?.[1];
    return owner ? `${owner}:${name}` : name;
  }

  /** With which git itself would open its editor: that of a merge, or of the commit that is being picked or reverted. */
  async preparedMessage(): Promise<string | null> {
    // What "cherry-pick -n" has left there stays until the next commit, whatever that is about.
    if ((await this.operation()) === null) return null;
    const text = await this.startOf("MERGE_MSG", MAX_MESSAGE_BYTES);
    // For a fixup, git has several messages ready, between remarks of its own.
    if (text === (await this.startOf("rebase-merge/message-squash", MAX_MESSAGE_BYTES))) return null;
    return text.replace(CONFLICTED_FILES, "").trim() || null;
  }

  /** Of a file in the git folder; empty when it is not there. */
  private async startOf(name: string, bytes: number): Promise<string> {
    const file = this.files.path.join(this.gitFolder, name);
    return (await this.files.exists(file)) ? (await this.files.read(file, bytes)).toString() : "";
  }

  /** Whether the branch once stood at that commit: pulling it again would only bring back what was rewritten. */
  async wasAt(branch: string, ref: string): Promise<boolean> {
    const [commit, stations] = await Promise.all([
      this.answer(["rev-parse", "--verify", "-q", ref]),
      this.answer(["log", "--walk-reflogs", "--no-show-signature", "--format=%H", `refs/heads/${branch}`, "--"]),
    ]);
    return commit !== null && (stations ?? "").split("\n").includes(commit);
  }

  async defaultBranch(): Promise<DefaultBranch | null> {
    const refs = ["refs/remotes/origin/HEAD", "refs/heads/main", "refs/heads/master"];
    const listed = await this.git(["for-each-ref", "--format=%(refname)%00%(symref)", ...refs]);
    const targets = new Map(nonBlankLines(listed).map((line) => [line.split("\0")[0], line.split("\0")[1]]));
    const ref =
      targets.get("refs/remotes/origin/HEAD")?.replace(/^refs\/remotes\//, "") ||
      ["main", "master"].find((name) => targets.has(`refs/heads/${name}`));
    return ref ? { ref, name: ref.replace(/^origin\//, "") } : null;
  }

  /** From where the branch left the default branch to HEAD; null where there is nothing to compare. */
  async branchRange(branch: StatusBranch, defaultBranch: DefaultBranch | null): Promise<string[] | null> {
    if (!defaultBranch || branch.oid === null || branch.head === defaultBranch.name) return null;
    const mergeBase = await this.answer(["merge-base", defaultBranch.ref, "HEAD"]);
    return mergeBase ? [mergeBase, "HEAD"] : null;
  }

  async commitRange(sha: string): Promise<string[]> {
    return [(await this.answer(["rev-parse", "--verify", "-q", `${sha}^1`])) ?? (await this.emptyTree()), sha];
  }

  /** Only exit code 1 says "no commit yet"; a revert that took any other failure for it would delete every file. */
  async hasCommit(): Promise<boolean> {
    const args = ["rev-parse", "--verify", "-q", "HEAD"];
    const run = await this.attempt(args);
    if (run.kind === "failed" && run.code === 1) return false;
    succeeded(run, args);
    return true;
  }

  /** What uncommitted changes are compared with. */
  async base(): Promise<string> {
    return (await this.hasCommit()) ? "HEAD" : this.emptyTree();
  }

  async emptyTree(): Promise<string> {
    return (await this.git(["hash-object", "-t", "tree", "--stdin"], "")).trim();
  }

  async operation(): Promise<GitOperation | null> {
    for (const [marker, operation] of OPERATION_MARKERS) {
      if (await this.files.exists(this.files.path.join(this.gitFolder, marker))) return operation;
    }
    // Between two of several commits that are picked or reverted, only the list of the others is there.
    const next = await this.startOf("sequencer/todo", "revert".length);
    if (next === "revert") return next;
    return next.startsWith("pick") ? "cherry-pick" : null;
  }

  /** The full path of one that is relative to `folder` and has to lie below it. */
  inside(path: string, folder = this.root): string {
    const full = this.files.path.resolve(folder, path);
    if (this.pathBelow(folder, full) === null) throw new Error(`${path} is outside the repository.`);
    return full;
  }

  /** The way from a folder down to `full`, with "/" between parts; null for the folder itself and outside it. */
  pathBelow(folder: string, full: string): string | null {
    const style = this.files.path;
    return isInside(folder, full, style) ? style.relative(folder, full).replaceAll(style.sep, "/") || null : null;
  }

  /** Absolute paths as repository paths. Each is resolved through its folder, since the file may be deleted. */
  async repositoryPaths(fullPaths: readonly string[]): Promise<Set<string>> {
    const root = await this.files.realPath(this.root);
    const { path: style } = this.files;
    const real = await Promise.all(
      fullPaths.map(async (full) => style.join(await this.files.realPath(style.dirname(full)), style.basename(full))),
    );
    return new Set(real.flatMap((full) => this.pathBelow(root, full) ?? []));
  }
}
