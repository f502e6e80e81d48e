// The words for git's records: scopes, file statuses, and how a commit, a push or a pull request ended.
import type {
  ChangeScope,
  Committed,
  FileStatus,
  GitFailure,
  GitOutcome,
  Pushed,
  RepoState,
} from "../../shared/changes";
import type { StringKey, Translate } from "../../shared/strings";
import { unreachable } from "../../shared/unreachable";
import type { Tone } from "../ui";

export type GitStep = "commit" | "push" | "pull-request";

/**
 * Each kind has its own sentence in `doneText`, so a new one needs a case there.
 */
export type DoneNote =
  | { readonly kind: "committed"; readonly commit: Committed }
  | { readonly kind: "pushed"; readonly to: string }
  | { readonly kind: "pull-request"; readonly number: number };

/**
 * The step is kept beside the failure because `failureText` needs it to title a failure of the
 * general kind.
 */
export interface FailedNote {
  readonly kind: "failed";
  readonly step: GitStep;
  readonly failure: GitFailure;
}

/**
 * `kind` tells the two apart: once "failed" is ruled out, the rest can go to `doneText`.
 */
export type GitNote = DoneNote | FailedNote;

/**
 * The spread carries over the outcome's kind and failure, and only the step is added.
 */
export function pushNote(outcome: GitOutcome<Pushed>): GitNote {
  return outcome.kind === "done" ? { kind: "pushed", to: outcome.value.pushedTo } : { ...outcome, step: "push" };
}

export function shortCommit(sha: string): string {
  return sha.slice(0, 7);
}

/**
 * The keys are also git's subcommands: `RevertDialog` builds commands such as `git cherry-pick
 * --abort` from them, so they can't be renamed freely.
 */
export const OPERATION_TEXTS = {
  merge: "git.merging",
  rebase: "git.rebasing",
  "cherry-pick": "git.cherryPicking",
  revert: "git.reverting",
  am: "git.applying",
} as const;

/**
 * Has no entry for "commit", which `scopeName` handles before it looks here.
 */
const SCOPE_NAMES = {
  "last-turn": "changes.lastTurn",
  uncommitted: "changes.uncommitted",
  unstaged: "changes.unstaged",
  staged: "changes.staged",
  branch: "changes.branch",
} as const;

/**
 * A commit is named by its short hash. The other scopes all get the `branch` value, with "main"
 * standing in when the default branch is unknown.
 */
export function scopeName(scope: ChangeScope, defaultBranch: string | null, t: Translate): string {
  if (scope.kind === "commit") return t("changes.commit", { commit: shortCommit(scope.sha) });
  return t(SCOPE_NAMES[scope.kind], { branch: defaultBranch ?? "main" });
}

export function fileCountText(count: number, t: Translate): string {
  return t(count === 1 ? "changes.oneFile" : "changes.fileCount", { count });
}

interface StatusBadge {
  readonly letter: string;
  readonly tone: Tone;
  readonly tip: StringKey;
}

/**
 * Added and untracked files share letter and tone, and only the tip tells them apart. The record
 * type makes a status without a badge a type error.
 */
const STATUS_BADGES: Readonly<Record<FileStatus, StatusBadge>> = {
  modified: { letter: "M", tone: "info", tip: "changes.modified" },
  added: { letter: "A", tone: "ok", tip: "changes.added" },
  untracked: { letter: "A", tone: "ok", tip: "changes.untracked" },
  deleted: { letter: "D", tone: "err", tip: "changes.deleted" },
  conflicted: { letter: "U", tone: "warn", tip: "changes.conflicted" },
};

export function statusBadge(status: FileStatus): StatusBadge {
  return STATUS_BADGES[status];
}

/** What git or gh printed. */
export function failureOutput(failure: GitFailure): string | null {
  // Not every kind of failure has an output, hence the `in` test. An empty output becomes null
  // too, so that callers need to test for one case only.
  return "output" in failure && failure.output !== "" ? failure.output : null;
}

/**
 * "merge" is not a `GitStep`, as it leaves no note: `MergeDialog` shows that failure itself.
 */
const STEP_FAILED = {
  commit: "git.commitFailed",
  push: "git.pushFailed",
  "pull-request": "git.pullRequestFailed",
  merge: "git.mergeFailed",
} as const;

/**
 * Title and detail for each kind, in that order. "unreached" borrows the title of a failed push.
 * The kinds "failed" and "conflicts" are missing because `failureText` answers them first: one
 * depends on the step, the other on a count.
 */
const FAILURES = {
  "no-git": ["git.noGit", "git.noGitDetail"],
  "not-repo": ["git.notRepo", "git.notRepoDetail"],
  identity: ["git.identity", "git.identityDetail"],
  "nothing-to-commit": ["git.nothing", "git.nothingDetail"],
  hook: ["git.hook", "git.hookDetail"],
  detached: ["git.detached", "git.detachedDetail"],
  "no-remote": ["git.noRemote", "git.noRemoteDetail"],
  rejected: ["git.rejected", "git.rejectedDetail"],
  rewritten: ["git.rewritten", "git.rewrittenDetail"],
  unreached: ["git.pushFailed", "git.unreachedDetail"],
  "no-gh": ["git.noGh", "git.noGhDetail"],
  "gh-signed-out": ["git.ghSignedOut", "git.ghSignedOutDetail"],
} as const;

export function conflictsText(count: number, t: Translate): string {
  return t(count === 1 ? "git.conflictsOne" : "git.conflicts", { count });
}

/**
 * The step matters only for the kind "failed", whose detail is empty; what git printed comes from
 * `failureOutput`. All other kinds read the same whatever the step was.
 */
export function failureText(step: GitStep | "merge", failure: GitFailure, t: Translate) {
  if (failure.kind === "failed") return { title: t(STEP_FAILED[step]), detail: "" };
  if (failure.kind === "conflicts") return { title: conflictsText(failure.count, t), detail: t("git.conflictsDetail") };
  const [title, detail] = FAILURES[failure.kind];
  return { title: t(title), detail: t(detail) };
}

export function doneText(note: DoneNote, t: Translate): string {
  switch (note.kind) {
    case "committed":
      return t("git.committed", { commit: note.commit.short, subject: note.commit.subject });
    case "pushed":
      return t("git.pushed", { to: note.to });
    case "pull-request":
      return t("git.pullRequestOpened", { number: note.number });
    default:
      // The compiler accepts this only while every kind has a case above.
      return unreachable(note);
  }
}

/**
 * "last-turn" and "branch" are left out, since their sentences depend on more than the kind.
 */
const EMPTY_SCOPES = {
  uncommitted: "changes.emptyUncommitted",
  unstaged: "changes.emptyUnstaged",
  staged: "changes.emptyStaged",
  commit: "changes.emptyCommit",
} as const;

/** Says why a scope lists no files. `turnChanged`: whether the changes of some turn still stand. */
export function emptyText({ kind }: ChangeScope, repo: RepoState, turnChanged: boolean, t: Translate): string {
  if (kind === "last-turn") return t(turnChanged ? "changes.emptyLastTurn" : "changes.noTurnYet");
  if (kind !== "branch") return t(EMPTY_SCOPES[kind]);
  const { branch, defaultBranch } = repo;
  // Must come before the comparison, as both sentences below name the default branch. If that is
  // "main" and the session is on "main", the text says so instead of calling the branch empty.
  if (defaultBranch === null) return t("changes.noDefaultBranch");
  return t(branch === defaultBranch ? "changes.onDefault" : "changes.emptyBranch", { branch: defaultBranch });
}
