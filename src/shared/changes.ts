// What the page and the main process say to each other about git: changes, diffs, commits, worktrees, pull requests.

export type ChangeScope =
  | { readonly kind: "last-turn" }
  | { readonly kind: "uncommitted" }
  | { readonly kind: "unstaged" }
  | { readonly kind: "staged" }
  | { readonly kind: "branch" }
  | { readonly kind: "commit"; readonly sha: string };

/** How the Changes pane is to open. */
export interface ChangesOptions {
  readonly scope?: ChangeScope;
  readonly turnId?: string;
  readonly commit?: boolean;
}

/** A scope that lists files of the working tree, which can be staged and reverted. */
export type WorkingScope = Exclude<ChangeScope, { kind: "branch" | "commit" }>;

export function inWorkingTree(scope: ChangeScope): scope is WorkingScope {
  return scope.kind !== "branch" && scope.kind !== "commit";
}

export type FileStatus = "added" | "modified" | "deleted" | "untracked" | "conflicted";
export type StagedState = "none" | "partly" | "all";
export type GitOperation = "rebase" | "merge" | "cherry-pick" | "revert" | "am";

export interface ChangedFile {
  /** Relative to the repository's root, with "/" between parts. */
  readonly path: string;
  readonly status: FileStatus;
  /** Null where nothing can be staged: committed files and a turn's files. */
  readonly staged: StagedState | null;
  readonly additions: number;
  readonly deletions: number;
  readonly binary: boolean;
}

interface ChangeCounts {
  readonly lastTurn: number;
  readonly uncommitted: number;
  readonly unstaged: number;
  readonly staged: number;
  /** Null when the branch has nothing to be compared with. */
  readonly branch: number | null;
  readonly conflicted: number;
}

export interface RepoState {
  readonly root: string;
  /** Null on a detached HEAD. */
  readonly branch: string | null;
  /** The short commit id; null before the first commit. */
  readonly head: string | null;
  readonly pushTo: string | null;
  /** Null without an upstream. */
  readonly ahead: number | null;
  readonly defaultBranch: string | null;
  readonly operation: GitOperation | null;
  readonly counts: ChangeCounts;
  /** The repository names filters of its own, and they did not run: nobody has vouched for its folder. */
  readonly filtersOff: boolean;
}

export type GitRead =
  | { readonly kind: "no-git" | "not-repo"; readonly refusal?: string }
  | { readonly kind: "folder-gone"; readonly folder: string }
  | { readonly kind: "repo"; readonly repo: RepoState; readonly files: readonly ChangedFile[]; readonly more: number }
  | {
      readonly kind: "turns";
      readonly files: readonly ChangedFile[];
      /** Why git would not open the repository that is there. */
      readonly refusal?: string;
    };

export interface HunkLine {
  readonly kind: "add" | "del" | "ctx";
  readonly old: number | null;
  readonly new: number | null;
  readonly text: string;
}

export interface Hunk {
  /** The same across scopes and requests for as long as the hunk's lines and position are. */
  readonly id: string;
  readonly header: string;
  readonly lines: readonly HunkLine[];
}

export type FileDiff =
  | { readonly kind: "none" }
  | { readonly kind: "conflicted" }
  | { readonly kind: "binary" }
  | { readonly kind: "large"; readonly additions: number; readonly deletions: number }
  | { readonly kind: "text"; readonly hunks: readonly Hunk[]; readonly hidden: number }
  | { readonly kind: "unavailable" };

export interface ComparisonView {
  readonly file: ChangedFile;
  readonly diff: FileDiff;
  /** Only in the branch scope. */
  readonly defaultBranch?: string;
  /** Only of files that can be reverted. */
  readonly operation?: GitOperation | null;
}

export type GitFailure =
  | { readonly kind: "no-git" }
  | { readonly kind: "not-repo" }
  | { readonly kind: "identity"; readonly output: string }
  | { readonly kind: "nothing-to-commit" }
  | { readonly kind: "conflicts"; readonly count: number }
  | { readonly kind: "hook"; readonly output: string }
  | { readonly kind: "detached" }
  | { readonly kind: "no-remote" }
  | { readonly kind: "rejected"; readonly output: string }
  /** The remote has the branch as it was before an amend or a rebase. */
  | { readonly kind: "rewritten"; readonly output: string }
  /** The push ended before git knew the remote's branches: no connection, or a question that nobody could answer. */
  | { readonly kind: "unreached"; readonly output: string }
  | { readonly kind: "no-gh" }
  | { readonly kind: "gh-signed-out"; readonly output: string }
  | { readonly kind: "failed"; readonly output: string };

export type GitOutcome<Value> =
  { readonly kind: "done"; readonly value: Value } | { readonly kind: "failed"; readonly failure: GitFailure };

export interface Committed {
  readonly short: string;
  readonly subject: string;
}

export interface Pushed {
  readonly pushedTo: string;
}

export interface CommitEntry {
  readonly sha: string;
  readonly short: string;
  readonly subject: string;
  readonly author: string;
  readonly at: number;
}

export const IDENTITY_NAME = /^[^\r\n<>]+$/;
export const IDENTITY_EMAIL = /^[^\s@<>]+@[^\s@<>]+$/;
export const REMOTE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
/** Git would read an address that begins with "-" as an option. */
export const REMOTE_URL = /^[^-\s]\S*$/;

export const MERGE_METHODS = ["squash", "merge", "rebase"] as const;
export type MergeMethod = (typeof MERGE_METHODS)[number];

export interface PullRequestCheck {
  readonly name: string;
  readonly state: "passed" | "failed" | "pending" | "skipped";
  readonly description: string | null;
  readonly url: string | null;
}

export interface PullRequest {
  readonly number: number;
  readonly title: string;
  readonly url: string;
  readonly state: "open" | "closed" | "merged";
  readonly draft: boolean;
  readonly approvals: number;
  readonly checks: readonly PullRequestCheck[];
}

export interface WorktreeEntry {
  readonly path: string;
  readonly branch: string | null;
}

export interface WorkspaceGit {
  /** The short commit id on a detached HEAD; null outside a repository and before the first commit. */
  readonly branch: string | null;
  readonly branches: readonly string[];
  /** Every worktree of the repository but the folder itself. */
  readonly worktrees: readonly WorktreeEntry[];
}

export interface WorktreeRow extends WorktreeEntry {
  readonly name: string;
  readonly changes: number;
}

export interface WorktreeListing {
  /** The repository's main folder; null outside a repository. */
  readonly root: string | null;
  readonly worktrees: readonly (WorktreeRow & { readonly sessionId: string | null })[];
}
