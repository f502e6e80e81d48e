// Records of the workspaces stream, with only what a test cares about spelled out.
import type { SessionSummary, WorkspaceView } from "../shared/workspaces";

/**
 * The fields come last and win, even one given as undefined. The folder follows the id, not an
 * overridden name.
 */
export function workspaceView(id: string, fields: Partial<WorkspaceView> = {}): WorkspaceView {
  return {
    id,
    folder: `/code/${id}`,
    name: id,
    icon: "W",
    color: "#7C3AED",
    missing: false,
    isDefault: false,
    pinned: false,
    archivedAt: null,
    remote: null,
    ...fields,
  };
}

/**
 * The default `cwd` is the default folder of `workspaceView(workspaceId)`, "/code/a" for "a". A
 * test that changes one must change the other.
 */
export function sessionSummary(id: string, workspaceId: string, fields: Partial<SessionSummary> = {}): SessionSummary {
  return {
    id,
    workspaceId,
    title: id,
    state: "idle",
    cwd: `/code/${workspaceId}`,
    modified: 0,
    messageCount: 1,
    pinned: false,
    pinnedInWorkspace: false,
    unread: false,
    archivedAt: null,
    ...fields,
  };
}
