// Git and pull requests in a session's folder.

import { Type } from "@sinclair/typebox";
import {
  type CommitEntry,
  type Committed,
  type GitOutcome,
  type GitRead,
  IDENTITY_EMAIL,
  IDENTITY_NAME,
  MERGE_METHODS,
  type PullRequest,
  type Pushed,
  REMOTE_NAME,
  REMOTE_URL,
} from "../changes";
import { list, matching, oneOf, orNull, RepoPath, request, SessionId, text, variant, whole, YesNo } from "../schema";

/**
 * Only "commit" carries data: 7 to 64 lowercase hexadecimal digits, so a shortened id such as
 * "a1b2c3d" passes, but a branch name like "main" does not.
 */
export const ChangeScopeSchema = Type.Union([
  variant("last-turn", {}),
  variant("uncommitted", {}),
  variant("unstaged", {}),
  variant("staged", {}),
  variant("branch", {}),
  variant("commit", { sha: matching("^[0-9a-f]{7,64}$") }),
]);
/** Null stands for the whole file. */
const HunkId = orNull(matching("^[0-9a-f]{16}$"));
/**
 * Stage, unstage and revert share this shape, so one request covers either a single hunk or, with
 * null, the whole file.
 */
const HunkRef = { ...SessionId, path: RepoPath, hunk: HunkId };
/**
 * Staging a hunk needs no scope; reading, reverting and staging everything do, since the scope
 * decides which changes are meant.
 */
const Scoped = { ...SessionId, scope: ChangeScopeSchema };

/**
 * "git.revert" spreads both HunkRef and Scoped; the session's fields come in twice with the same
 * schema, which changes nothing. The patterns from changes.ts are passed as `source`, which drops
 * a regular expression's flags, so they must hold without any. GitOutcome wraps the answers of
 * commit, push, creating and merging.
 */
export const gitRequests = {
  "session.branch": request(SessionId).answers<string | null>(),
  "git.read": request(Scoped).answers<GitRead>(),
  "git.stage": request(HunkRef),
  "git.unstage": request(HunkRef),
  "git.revert": request({ ...HunkRef, ...Scoped }),
  "git.stageAll": request(Scoped),
  "git.unstageAll": request(SessionId),
  /** `paths`: what the user was shown, and no other file; null when that was too many to list. */
  "git.revertAll": request({ ...Scoped, paths: orNull(list(RepoPath, 1_000)) }),
  "git.commits": request(SessionId).answers<readonly CommitEntry[]>(),
  "git.draftMessage": request({ ...SessionId, includeUnstaged: YesNo }).answers<string>(),
  "git.commit": request({ ...SessionId, message: text(1, 20_000), includeUnstaged: YesNo }).answers<
    GitOutcome<Committed>
  >(),
  "git.push": request(SessionId).answers<GitOutcome<Pushed>>(),
  "git.pullRequest": request(SessionId).answers<PullRequest | null>(),
  "git.createPullRequest": request(SessionId).answers<GitOutcome<Pick<PullRequest, "number">>>(),
  "git.mergePullRequest": request({
    ...SessionId,
    number: whole(1),
    method: oneOf(MERGE_METHODS),
  }).answers<GitOutcome<null>>(),
  "git.setIdentity": request({
    ...SessionId,
    name: text(1, 200, IDENTITY_NAME.source),
    email: text(0, 320, IDENTITY_EMAIL.source),
  }),
  "git.addRemote": request({ ...SessionId, name: matching(REMOTE_NAME.source), url: text(1, 2000, REMOTE_URL.source) }),
  "git.init": request(SessionId),
};
