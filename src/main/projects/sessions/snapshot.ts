// The workspaces and their sessions as windows get them.
import type { OpenSessionInfo } from "../../../shared/session";
import type { SessionSummary, WorkspacesSnapshot } from "../../../shared/workspaces";
import type { DesktopStore, SessionFlags } from "../../frame/store";
import type { SessionCatalog } from "../session-catalog";
import { toWorkspace } from "../workspaces";
import { flagsOf } from "./flags";

/**
 * Marks are left out of what toSummary accepts, because it looks them up in the store by session
 * id.
 */
type Unflagged = Omit<SessionSummary, keyof SessionFlags>;

export function workspacesSnapshot(
  store: DesktopStore,
  open: readonly SessionSummary[],
  catalog: SessionCatalog,
  defaultName: string,
): WorkspacesSnapshot {
  const workspaces = store.state.workspaces.map((workspace) => toWorkspace(workspace, defaultName));
  const workspaceIds = new Set(workspaces.map(({ id }) => id));
  // A session can be both open and in the catalog. It is then listed once, with the state of the
  // open one, not as "idle".
  const openIds = new Set(open.map(({ id }) => id));
  const stored = catalog
    .list()
    .filter(({ id }) => !openIds.has(id))
    .map((entry) => toSummary(store, { ...entry, state: "idle" }));
  // Sessions of a workspace that was taken off the list are dropped here, open ones included.
  return { workspaces, sessions: [...open, ...stored].filter(({ workspaceId }) => workspaceIds.has(workspaceId)) };
}

export function openSummary(store: DesktopStore, session: OpenSessionInfo, catalog: SessionCatalog): SessionSummary {
  // The later time wins: 500 in the catalog and 700 as last active give 700. A session that the
  // catalog lacks counts as 0 there.
  return toSummary(store, { ...session, modified: Math.max(catalog.get(session.id)?.modified ?? 0, session.active) });
}

function toSummary(store: DesktopStore, session: Unflagged): SessionSummary {
  // WorkspacesStream compares summaries by their JSON text, so a further field carried along here
  // could announce a session as changed.
  const { id, workspaceId, title, state, cwd, modified, messageCount } = session;
  const { pinned = false, pinnedInWorkspace = false, unread = false, archivedAt = null } = flagsOf(store, id);
  return { id, workspaceId, title, state, cwd, modified, messageCount, pinned, pinnedInWorkspace, unread, archivedAt };
}
