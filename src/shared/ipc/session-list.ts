// Sessions as files: making, finding, copying and removing them.
import { Type } from "@sinclair/typebox";
import { WORKTREE_NAME } from "../branch-names";
import {
  ApprovalTierSchema,
  Id,
  ModelRefSchema,
  oneOf,
  orNull,
  request,
  SessionId,
  text,
  variant,
  WorkspaceId,
  YesNo,
} from "../schema";
import type { SessionDetails } from "../session-details";
import type { SessionTree } from "../session-tree";
import type { ForkPoint, ForkResult, ImportPreview, OpenOutcome } from "../workspaces";

/**
 * The kind decides which fields belong to a location. A new worktree's name must match the shared
 * WORKTREE_NAME, while a pull request's ref is only bounded in length, so its form has to be
 * judged by whoever resolves it.
 */
const RunLocationSchema = Type.Union([
  variant("local", {}),
  variant("new-worktree", { name: Type.RegExp(WORKTREE_NAME) }),
  variant("worktree", { path: Id }),
  variant("pull-request", { ref: text(1, 300) }),
]);
/**
 * Each flag may be left out, which differs from false: { pinned: true } says nothing about the
 * other three, and {} is valid as well.
 */
const SessionFlagsSchema = Type.Partial(
  Type.Object({ pinned: YesNo, pinnedInWorkspace: YesNo, unread: YesNo, archived: YesNo }),
);

/**
 * The table in session.ts uses the "session." prefix too, so check a new name against both;
 * joinTables throws for a name given twice. "session.export" and "session.importPick" can answer
 * null, which callers have to handle apart from a result. Requests that make a session answer with
 * its id, except "session.fork", whose answer has a type of its own.
 */
export const sessionListRequests = {
  "session.create": request({
    ...WorkspaceId,
    location: RunLocationSchema,
    model: orNull(ModelRefSchema),
    approval: Type.Object({ tier: orNull(ApprovalTierSchema), plan: YesNo }),
  }).answers<{ sessionId: string }>(),
  "session.open": request(SessionId).answers<OpenOutcome>(),
  "session.relocate": request({ ...SessionId, ...WorkspaceId, how: oneOf(["continue", "fork"]) }).answers<{
    sessionId: string;
  }>(),
  "session.rename": request({ ...SessionId, name: text(1, 200) }),
  "session.flags": request({ ...SessionId, flags: SessionFlagsSchema }),
  "session.clone": request(SessionId).answers<{ sessionId: string }>(),
  /** What runs in it and would end with it. */
  "session.programs": request(SessionId).answers<readonly string[]>(),
  "session.delete": request(SessionId),
  "session.export": request({ ...SessionId, format: oneOf(["html", "jsonl"]) }).answers<{ file: string } | null>(),
  "session.importPick": request({}).answers<ImportPreview | null>(),
  "session.import": request({ file: Id, ...WorkspaceId }).answers<{ sessionId: string }>(),
  "session.details": request(SessionId).answers<SessionDetails>(),
  "session.openFolder": request(SessionId),
  "session.forkPoints": request(SessionId).answers<readonly ForkPoint[]>(),
  "session.fork": request({ ...SessionId, entryId: Id, position: oneOf(["before", "at"]) }).answers<ForkResult>(),
  "session.tree": request(SessionId).answers<SessionTree>(),
  "session.copyEntry": request({ ...SessionId, entryId: Id }),
};
