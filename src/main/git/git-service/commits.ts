// Making commits, listing them and pushing them.
import type { CommitEntry, Committed, GitFailure, GitOutcome, Pushed } from "../../../shared/changes";
import { printed, type ToolRunResult } from "../tool-runner";
import { readNewFile } from "./new-files";
import { DIFF, nonBlankLines, type Repository } from "./repository";
import { isStaged } from "./scopes";

/** Hooks may run all tests. */
const COMMIT_TIMEOUT_MS = 600_000;
const PUSH_TIMEOUT_MS = 180_000;
const MAX_MESSAGE_DIFF_CHARS = 20_000;
const COMMIT_HOOKS = ["pre-commit", "prepare-commit-msg", "commit-msg"];
/** Hooks inherit our literal paths, and one that checks "*.js" would find nothing to check and pass. */
const FOR_HOOKS = "--no-literal-pathspecs";
/** The user's settings may take a line such as "#12 Mend it" for a comment, or our text for one in another encoding. */
const COMMIT = [FOR_HOOKS, "-c", "i18n.commitEncoding=UTF-8", "commit", "-q", "--cleanup=whitespace", "-F", "-"];

/** What a commit would record, for drafting its message. */
export interface CommitChange {
  readonly stat: string;
  readonly diff: string;
  /** The subjects of the last commits, newest first. */
  readonly recent: readonly string[];
}

function failed(failure: GitFailure): GitOutcome<never> {
  return { kind: "failed", failure };
}

export async function recentCommits(repository: Repository): Promise<CommitEntry[]> {
  if (!(await repository.hasCommit())) return [];
  const log = await readLog(repository, 50, "%H%x1f%h%x1f%s%x1f%an%x1f%at%x1e");
  return log.split("\x1e").flatMap((record) => {
    const fields = record.trim().split("\x1f");
    const [sha = "", short = "", subject = "", author = "", seconds] = fields;
    return fields.length === 5 ? { sha, short, subject, author, at: Number(seconds) * 1_000 } : [];
  });
}

/** A user's "log.showSignature" would print its findings among the records. */
function readLog(repository: Repository, count: number, format: string): Promise<string> {
  return repository.git(["log", "-n", `${count}`, "--no-show-signature", "--encoding=UTF-8", `--format=${format}`]);
}

async function newFilesText(repository: Repository): Promise<string> {
  let text = "";
  for (const { kind, path } of (await repository.status()).entries) {
    if (text.length > MAX_MESSAGE_DIFF_CHARS) break;
    if (kind !== "untracked") continue;
    const bytes = await readNewFile(repository, path);
    const body = bytes ? `+${bytes.toString().replaceAll("\n", "\n+")}` : "Binary file";
    text += `diff --git a/${path} b/${path}\nnew file\n${body}\n`;
  }
  return text;
}

export async function changeForMessage(repository: Repository, includeUnstaged: boolean): Promise<CommitChange> {
  const base = await repository.base();
  const comparison = includeUnstaged ? [base, "--"] : ["--cached", base, "--"];
  const [stat, tracked, untracked, subjects] = await Promise.all([
    repository.git([...DIFF, "--stat", ...comparison]),
    repository.git([...DIFF, ...comparison]),
    includeUnstaged ? newFilesText(repository) : "",
    base === "HEAD" ? readLog(repository, 10, "%s") : "",
  ]);
  const whole = tracked + untracked;
  const diff = whole.length > MAX_MESSAGE_DIFF_CHARS ? `${whole.slice(0, MAX_MESSAGE_DIFF_CHARS)}\n[truncated]` : whole;
  return { stat: stat.trim(), diff, recent: nonBlankLines(subjects) };
}

async function hasCommitHooks(repository: Repository): Promise<boolean> {
  const { files, root } = repository;
  // This follows "core.hooksPath", also one that starts with "~".
  const folder = (await repository.git(["rev-parse", "--git-path", "hooks"])).trim();
  const found = await Promise.all(COMMIT_HOOKS.map((hook) => files.exists(files.path.resolve(root, folder, hook))));
  return found.includes(true);
}

export async function commit(
  repository: Repository,
  message: string,
  includeUnstaged: boolean,
): Promise<GitOutcome<Committed>> {
  const before = await repository.status();
  const conflicts = before.entries.filter((entry) => entry.kind === "conflicted").length;
  if (conflicts > 0) return failed({ kind: "conflicts", count: conflicts });
  const identity = await repository.attempt(["var", "GIT_COMMITTER_IDENT"]);
  if (identity.kind !== "ok") return failed({ kind: "identity", output: printed(identity) });

  if (includeUnstaged) await repository.git(["add", "-A"]);
  const { entries } = includeUnstaged ? await repository.status() : before;
  // A merge that keeps our side of every file changes nothing, and still needs its commit.
  if (!entries.some(isStaged) && (await repository.operation()) !== "merge")
    return failed({ kind: "nothing-to-commit" });

  const options = { input: message, timeoutMs: COMMIT_TIMEOUT_MS };
  const run = await repository.attempt(COMMIT, options).catch(async (lost: unknown) => {
    // The connection to a server dropped, maybe only after the commit was made.
    const { branch } = await repository.status().catch(() => before);
    if (branch.oid === before.branch.oid) throw lost;
  });
  if (run?.kind === "missing") return failed({ kind: "no-git" });
  if (run?.kind === "failed") {
    // Git ends with 1 when a hook refuses, and with 128 for a failure of its own, such as signing.
    const byHook = run.code === 1 && (await hasCommitHooks(repository));
    return failed({ kind: byHook ? "hook" : "failed", output: printed(run) });
  }
  const [short = "", subject = ""] = (await readLog(repository, 1, "%h%x00%s")).trim().split("\0");
  return { kind: "done", value: { short, subject } };
}

export async function push(repository: Repository): Promise<GitOutcome<Pushed>> {
  const { branch } = await repository.status();
  const { head, upstream } = branch;
  if (head === null) return failed({ kind: "detached" });
  const target = await repository.pushTarget(branch);
  if (target === null) return failed({ kind: "no-remote" });
  const { remote, name, refspec } = target;

  const follow = upstream === null ? ["--set-upstream"] : [];
  const args = [FOR_HOOKS, "push", "--porcelain", ...follow, "--", remote, refspec];
  let run: ToolRunResult;
  try {
    run = await repository.attempt(args, { timeoutMs: PUSH_TIMEOUT_MS });
  } catch (lost) {
    // The connection to a server dropped, maybe only after the push. Nothing is sent again: the user may have ended it.
    const pushedTo = await upToDateWith(repository);
    if (pushedTo === null) throw lost;
    return { kind: "done", value: { pushedTo } };
  }
  if (run.kind === "missing") return failed({ kind: "no-git" });
  const output = printed(run);
  const found = pushedRef(run.stdout, head);
  // Without a line for any branch, git has not got as far as the remote's branches.
  if (!found) return failed({ kind: run.kind === "failed" && run.code === 128 ? "unreached" : "failed", output });
  // "[remote rejected]" is the server's own refusal, which pulling does not help.
  if (found.refused && !found.summary.startsWith("[rejected]")) return failed({ kind: "failed", output });
  if (found.refused) {
    // With "(fetch first)" the remote has moved on, and what git knows of its branch is out of date.
    const isKnown = found.summary.includes("(non-fast-forward)");
    const rewritten = isKnown && (await repository.wasAt(head, `refs/remotes/${name}`));
    return failed({ kind: rewritten ? "rewritten" : "rejected", output });
  }
  return { kind: "done", value: { pushedTo: `${remote}/${found.to.replace(/^refs\/heads\//, "")}` } };
}

/** The remote's branch that has all commits of this one, as far as git knows. */
async function upToDateWith(repository: Repository): Promise<string | null> {
  const { branch } = await repository.status();
  const target = await repository.pushTarget(branch);
  return target?.ahead === 0 ? target.name : null;
}

/** What became of the branch, by the lines of `git push --porcelain`. Settings can send tags along, which have their own. */
function pushedRef(output: string, head: string) {
  for (const [, flag, from, to = "", summary = ""] of output.matchAll(/^(.)\t([^:\t]+):([^\t]+)\t(.*)/gm)) {
    if (from === "HEAD" || from === `refs/heads/${head}`) return { refused: flag === "!", to, summary };
  }
  return undefined;
}
