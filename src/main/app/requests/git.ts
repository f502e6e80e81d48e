// The requests of the changes pane: git in a session's folder, and the pull request of its branch.
import { existsSync } from "node:fs";
import type { ChangeScope, ComparisonView, GitOutcome, GitRead } from "../../../shared/changes";
import type { Translate } from "../../../shared/strings";
import type { RequestHandlers } from "../../frame/requests";
import type { GitService } from "../../git/git-service";
import { createPullRequest, mergePullRequest, readPullRequest } from "../../git/github";
import { changedFile, turnDiff } from "../../session/turn-diff";
import type { Services } from "../wiring";

/** Of what a failed step has printed: a hook may run all tests, whose failures stand at the end. */
const MOST_OUTPUT = 20_000;

/**
 * Shortens only a failure that carries output above the limit; all else is returned as it came. Of
 * 50,000 characters the last 20,000 stay, under a line that tells of 30,000 hidden ones, so the
 * result is slightly longer than the limit.
 */
function keepEnd<Value>(outcome: GitOutcome<Value>, t: Translate): GitOutcome<Value> {
  if (outcome.kind === "done") return outcome;
  const { failure } = outcome;
  if (!("output" in failure) || failure.output.length <= MOST_OUTPUT) return outcome;
  // Half an emoji would be refused by a provider.
  const end = failure.output.slice(-MOST_OUTPUT).replace(/^[\uDC00-\uDFFF]/, "");
  // Counted from what is really left. If 20,001 characters are cut within a pair, the stray half
  // goes too: 19,999 stay and 2 are hidden.
  const output = `${t("git.outputCut", { hidden: failure.output.length - end.length })}\n${end}`;
  return { kind: "failed", failure: { ...failure, output } };
}

/**
 * Each handler asks for the session's git and folder at the time of the request. Steps that may
 * run hooks or print much, commit and push, pass their outcome through `keepEnd`.
 */
export function gitHandlers(services: Services) {
  const { t } = services;
  const { host } = services.sessions;
  // Git knows nothing of turns, so the files of the last one are handed to it from the session's
  // record.
  const lastTurnFiles = (sessionId: string) => host.session(sessionId).turns.lastFiles();

  function withGit<Result>(sessionId: string, work: (git: GitService, cwd: string) => Result): Result {
    const { git, cwd } = services.places.sessionGit(sessionId);
    return work(git, cwd);
  }

  // A revert changes files in the session's folder, so the file service is told afterwards. It is
  // told after a failure too, since some files may have been reverted by then; the failure itself
  // still reaches the page.
  function revert(sessionId: string, work: (git: GitService, cwd: string) => Promise<void>): Promise<void> {
    return withGit(sessionId, work).finally(() => host.session(sessionId).files.worked());
  }

  return {
    "git.read": ({ sessionId, scope }) => readChanges(services, sessionId, scope),
    "files.comparison": ({ sessionId, path }) => readComparison(services, sessionId, path),
    "git.stage": ({ sessionId, path, hunk }) => withGit(sessionId, (git, cwd) => git.stage(cwd, path, hunk)),
    "git.unstage": ({ sessionId, path, hunk }) => withGit(sessionId, (git, cwd) => git.unstage(cwd, path, hunk)),
    "git.revert": ({ sessionId, scope, path, hunk }) =>
      revert(sessionId, (git, cwd) => git.revert(cwd, scope, path, hunk)),
    "git.stageAll": ({ sessionId, scope }) =>
      withGit(sessionId, (git, cwd) => git.stageAll(cwd, scope, lastTurnFiles(sessionId))),
    "git.unstageAll": ({ sessionId }) => withGit(sessionId, (git, cwd) => git.unstageAll(cwd)),
    "git.revertAll": ({ sessionId, scope, paths }) =>
      revert(sessionId, (git, cwd) => git.revertAll(cwd, scope, lastTurnFiles(sessionId), paths)),
    "git.commits": ({ sessionId }) => withGit(sessionId, (git, cwd) => git.commits(cwd)),
    "git.draftMessage": async ({ sessionId, includeUnstaged }) => {
      const prepared = await withGit(sessionId, (git, cwd) => git.preparedMessage(cwd));
      // A message that git already has ready wins, and no draft is made. Only null means there is
      // none: an empty one would be returned as it is.
      if (prepared !== null) return prepared;
      const change = await withGit(sessionId, (git, cwd) => git.changeForMessage(cwd, includeUnstaged));
      return host.session(sessionId).draftCommitMessage(change);
    },
    "git.commit": async ({ sessionId, message, includeUnstaged }) =>
      keepEnd(await withGit(sessionId, (git, cwd) => git.commit(cwd, message, includeUnstaged)), t),
    "git.push": async ({ sessionId }) => keepEnd(await withGit(sessionId, (git, cwd) => git.push(cwd)), t),
    "git.setIdentity": ({ sessionId, name, email }) =>
      withGit(sessionId, (git, cwd) => git.setIdentity(cwd, name, email)),
    "git.addRemote": ({ sessionId, name, url }) => withGit(sessionId, (git, cwd) => git.addRemote(cwd, name, url)),
    "git.init": ({ sessionId }) => withGit(sessionId, (git, cwd) => git.init(cwd)),
  } satisfies RequestHandlers;
}

/** The requests about a branch's pull request. `gh` runs on this computer only. */
export function pullRequestHandlers(services: Services) {
  const { git, runTool } = services;
  const { localFolder, sessionWorkspace } = services.places;
  return {
    "git.pullRequest": async ({ sessionId }) => {
      // A remote session gets null instead of an error, as the pane asks this without the user
      // having done anything wrong. It must come before `localFolder`.
      if (sessionWorkspace(sessionId).remote) return null;
      // Asked once: the session may close meanwhile.
      const folder = localFolder(sessionId);
      if (!(await git.repository(folder))) return null;
      const { root, head } = await git.pullRequestBranches(folder);
      return readPullRequest(runTool, root, head);
    },
    "git.createPullRequest": async ({ sessionId }) => {
      const { root, head, base } = await git.pullRequestBranches(localFolder(sessionId));
      // A detached head has no branch to open a pull request from. This is returned as an outcome
      // and not thrown, like the missing repository when merging.
      if (head === null) return { kind: "failed", failure: { kind: "detached" } };
      return createPullRequest(runTool, root, head, base);
    },
    "git.mergePullRequest": async ({ sessionId, number, method }) => {
      const root = await git.repository(localFolder(sessionId));
      if (root === null) return { kind: "failed", failure: { kind: "not-repo" } };
      return mergePullRequest(runTool, root, number, method);
    },
  } satisfies RequestHandlers;
}

/**
 * The session's own record stands in for git outside a repository, and tells the last turn even after a commit. Of a
 * server's files there is none.
 */
async function readChanges(services: Services, sessionId: string, scope: ChangeScope): Promise<GitRead> {
  const { git, cwd } = services.places.sessionGit(sessionId);
  const { turns, remote } = services.sessions.host.session(sessionId);
  // Only a local folder can be looked for on this disk; a remote one is left to git.
  if (!remote && !existsSync(cwd)) return { kind: "folder-gone", folder: cwd };
  const read = await git.read(cwd, scope, turns.lastFiles());
  if (remote) return read;
  if (read.kind === "no-git" || read.kind === "not-repo") {
    // The git answer's other fields stay and only its kind becomes "turns", with files from the
    // record for the scope asked for.
    return { ...read, kind: "turns", files: turns.changes(scope).map(changedFile) };
  }
  if (read.kind !== "repo") return read;
  const files = turns.changes({ kind: "last-turn" }).map(changedFile);
  // The count of the last turn comes from the record whatever scope is shown. If a turn changed
  // three files and they were then committed, it still says 3.
  const repo = { ...read.repo, counts: { ...read.repo.counts, lastTurn: files.length } };
  // For the last turn the recorded files replace git's list, and as the record is given whole,
  // `more` is 0. Other scopes keep git's files and take only the new count.
  return scope.kind === "last-turn" ? { kind: "repo", repo, files, more: 0 } : { ...read, repo };
}

/**
 * The tab's path leads to a file path and the source it was opened from, and the source decides
 * who answers: git for one of its scopes, else the session's record of turns.
 */
async function readComparison(services: Services, sessionId: string, tabPath: string): Promise<ComparisonView> {
  const session = services.sessions.host.session(sessionId);
  const { path, source } = session.files.comparison(tabPath);
  if (source.kind === "git") {
    // Git is looked up only in this branch, so a comparison from a turn works in a folder without
    // a repository.
    const { git, cwd } = services.places.sessionGit(sessionId);
    return git.comparison(cwd, source.scope, path);
  }
  const change = session.turns.change(source, path);
  if (change) return { file: changedFile(change), diff: await turnDiff(change, session.agent.sessionFile) };
  // The record no longer has this change. The view needs a file all the same, so it gets a plain
  // one with zero counts, and "unavailable" tells the pane not to take those for an empty diff.
  const file = { path, status: "modified", staged: null, additions: 0, deletions: 0, binary: false } as const;
  return { file, diff: { kind: "unavailable" } };
}
