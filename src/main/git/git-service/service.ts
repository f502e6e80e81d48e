// Every git operation behind the changes pane. Each takes a session's folder, which is a repository's root or lies
// below it; other paths are relative to the root. Nothing about a repository is kept between calls.
import { TaskQueues, UserError } from "@tolvan-ai/base";
import type {
  ChangeScope,
  CommitEntry,
  Committed,
  ComparisonView,
  FileDiff,
  GitOutcome,
  GitRead,
  Pushed,
} from "../../../shared/changes";
import { succeeded, type ToolRunner } from "../tool-runner";
import { type CommitChange, changeForMessage, commit, push, recentCommits } from "./commits";
import { type GitFiles, localGitFiles } from "./git-files";
import { readChanges, readComparison, readTreeStatus, type TreeStatus } from "./reading";
import { type NoRepository, Repository } from "./repository";
import { requireNoPrograms } from "./safe-options";
import { revert, revertAll, stage, stageAll, unstage, unstageAll } from "./staging";

/**
 * For what a pane waits for. A folder from an archive can name a pipe or an endless device in its configuration; the
 * status of a very large repository takes half as long.
 */
export const READ_LIMIT_MS = 20_000;

function refuse({ kind, refusal }: NoRepository): never {
  if (refusal) throw new Error(refusal);
  throw new UserError({ key: kind === "no-git" ? "failure.noGit" : "failure.noRepository" });
}

function failedOutcome({ kind, refusal }: NoRepository): GitOutcome<never> {
  return { kind: "failed", failure: refusal ? { kind: "failed", output: refusal } : { kind } };
}

/**
 * Which of the programs that a repository names may run: "hooks-only" lets them run for a commit or a push, where the
 * user expects the hooks, but not to show, stage or revert changes.
 */
export type AllowedPrograms = "all" | "hooks-only" | "none";

export class GitService {
  private readonly byFolder = new TaskQueues();
  private readonly byRoot = new TaskQueues();
  private readonly reading: ToolRunner = (tool, request) => this.run(tool, { timeoutMs: READ_LIMIT_MS, ...request });

  constructor(
    private readonly run: ToolRunner,
    private readonly files: GitFiles = localGitFiles,
    private readonly programs: (folder: string) => AllowedPrograms = () => "hooks-only",
  ) {}

  /** `lastTurnFiles` are absolute paths, here and below. */
  async read(folder: string, scope: ChangeScope, lastTurnFiles: readonly string[]): Promise<GitRead> {
    const found = await this.find(folder);
    return found.kind === "repo" ? readChanges(await this.forReading(found, folder), scope, lastTurnFiles) : found;
  }

  async diff(folder: string, scope: ChangeScope, path: string): Promise<FileDiff> {
    return (await this.comparison(folder, scope, path)).diff;
  }

  async comparison(folder: string, scope: ChangeScope, path: string): Promise<ComparisonView> {
    return readComparison(await this.look(folder), scope, path);
  }

  /** A repository path as a path in the session's folder; null for a file outside that folder. */
  async comparisonPath(folder: string, path: string): Promise<string | null> {
    const repository = await this.open(folder);
    return repository.pathBelow(await this.files.realPath(folder), repository.inside(path));
  }

  /** A path in the session's folder as a repository path. */
  async comparisonRepoPath(folder: string, path: string): Promise<string> {
    const repository = await this.open(folder);
    const full = repository.inside(path, await this.files.realPath(folder));
    const inRepository = repository.pathBelow(repository.root, full);
    if (inRepository === null) throw new Error(`${path} is outside the repository.`);
    return inRepository;
  }

  async treeStatus(folder: string): Promise<TreeStatus | null> {
    const found = await this.find(folder);
    return found.kind === "repo" ? readTreeStatus(await this.forReading(found, folder), folder) : null;
  }

  /** The root of the repository that holds the folder. */
  async repository(folder: string): Promise<string | null> {
    const found = await this.find(folder);
    return found.kind === "repo" ? found.root : null;
  }

  async branch(folder: string): Promise<string | null> {
    const found = await this.find(folder);
    if (found.kind !== "repo") return null;
    const repository = await this.forReading(found, folder);
    return (await repository.status()).branch.head;
  }

  stage(folder: string, path: string, hunk: string | null): Promise<void> {
    return this.change(folder, (repository) => stage(repository, path, hunk));
  }

  unstage(folder: string, path: string, hunk: string | null): Promise<void> {
    return this.change(folder, (repository) => unstage(repository, path, hunk));
  }

  revert(folder: string, scope: ChangeScope, path: string, hunk: string | null): Promise<void> {
    return this.change(folder, (repository) => revert(repository, scope, path, hunk));
  }

  stageAll(folder: string, scope: ChangeScope, lastTurnFiles: readonly string[]): Promise<void> {
    return this.change(folder, (repository) => stageAll(repository, scope, lastTurnFiles));
  }

  unstageAll(folder: string): Promise<void> {
    return this.change(folder, unstageAll);
  }

  /** Leaves conflicted files alone, and with `paths` all others than those. */
  revertAll(
    folder: string,
    scope: ChangeScope,
    lastTurnFiles: readonly string[],
    paths: readonly string[] | null = null,
  ): Promise<void> {
    return this.change(folder, (repository) => revertAll(repository, scope, lastTurnFiles, paths));
  }

  async commits(folder: string): Promise<CommitEntry[]> {
    return recentCommits(await this.look(folder));
  }

  /** The message that git has ready for the commit, such as that of a commit being picked; null for an ordinary one. */
  async preparedMessage(folder: string): Promise<string | null> {
    return (await this.open(folder)).preparedMessage();
  }

  async changeForMessage(folder: string, includeUnstaged: boolean): Promise<CommitChange> {
    return changeForMessage(await this.look(folder), includeUnstaged);
  }

  commit(folder: string, message: string, includeUnstaged: boolean): Promise<GitOutcome<Committed>> {
    const work = async (repository: Repository) =>
      commit(await this.withHooks(repository, folder), message, includeUnstaged);
    return this.write(folder, work, failedOutcome);
  }

  async push(folder: string): Promise<GitOutcome<Pushed>> {
    const found = await this.find(folder, this.run);
    return found.kind === "repo" ? push(await this.withHooks(found, folder)) : failedOutcome(found);
  }

  /** The branches that a pull request goes between, as `gh` takes them. */
  async pullRequestBranches(folder: string): Promise<{ root: string; head: string | null; base: string | null }> {
    const repository = await this.look(folder);
    const [{ branch }, base] = await Promise.all([repository.status(), repository.defaultBranch()]);
    return { root: repository.root, head: await repository.pullRequestHead(branch), base: base?.name ?? null };
  }

  /** In the repository's own configuration, not the user's. */
  setIdentity(folder: string, name: string, email: string): Promise<void> {
    return this.write(folder, async (repository) => {
      await repository.git(["config", "--", "user.name", name]);
      await repository.git(["config", "--", "user.email", email]);
    });
  }

  addRemote(folder: string, name: string, url: string): Promise<void> {
    return this.write(folder, async (repository) => {
      await repository.git(["remote", "add", "--", name, url]);
    });
  }

  async init(folder: string): Promise<void> {
    succeeded(await this.run("git", { cwd: folder, args: ["init"] }), ["init"]);
  }

  private find(folder: string, run = this.reading): Promise<Repository | NoRepository> {
    return Repository.find(run, this.files, folder);
  }

  private async open(folder: string): Promise<Repository> {
    const found = await this.find(folder);
    return found.kind === "repo" ? found : refuse(found);
  }

  private async look(folder: string): Promise<Repository> {
    return this.forReading(await this.open(folder), folder);
  }

  private async forReading(repository: Repository, folder: string): Promise<Repository> {
    return this.programs(folder) === "all" ? repository : repository.withoutPrograms("look");
  }

  private async withHooks(repository: Repository, folder: string): Promise<Repository> {
    if (this.programs(folder) === "none") await requireNoPrograms(this.run, this.files, repository.root);
    return repository;
  }

  private change(folder: string, work: (repository: Repository) => Promise<void>): Promise<void> {
    return this.write(folder, async (repository) =>
      work(this.programs(folder) === "all" ? repository : await repository.withoutPrograms("change")),
    );
  }

  /** Writes to one repository never overlap. Finding the root takes a while, so a folder's requests line up first. */
  private write<Result>(
    folder: string,
    work: (repository: Repository) => Promise<Result>,
    outside: (reason: NoRepository) => Result = refuse,
  ): Promise<Result> {
    return this.byFolder.run(folder, async () => {
      const found = await this.find(folder, this.run);
      return found.kind === "repo" ? this.byRoot.run(found.root, () => work(found)) : outside(found);
    });
  }
}
