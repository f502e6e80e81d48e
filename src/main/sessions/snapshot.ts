/*
 * Merges the open sessions with the stored ones from the catalog into one list for the known
 * workspaces, and adds the flags kept in the store. Open sessions come first and replace their
 * stored entries, so no id is listed from both sources.
 */
import type { OpenSessionInfo } from "../../shared/session";
import type { SessionSummary, WorkspacesSnapshot } from "../../shared/workspaces";
import type { SessionCatalog } from "../session-catalog";
import type { DesktopStore, SessionFlags } from "../store";
import { toWorkspace } from "../workspaces";
import { flagsOf } from "./flags";

type Unflagged = Omit<SessionSummary, keyof SessionFlags>;

export function workspacesSnapshot(
  store: DesktopStore,
  open: readonly OpenSessionInfo[],
  catalog: SessionCatalog,
  defaultName: string,
): WorkspacesSnapshot {
  const workspaces = store.state.workspaces.map((workspace) => toWorkspace(workspace, defaultName));
  const workspaceIds = new Set(workspaces.map(({ id }) => id));
  // An open session's live state must win over its catalog entry, which would otherwise show it a
  // second time as idle.
  const openIds = new Set(open.map(({ id }) => id));
  const stored = catalog.list().filter(({ id }) => !openIds.has(id));
  // The later time counts: modified 50 and active 80 give 80. A session not yet in the catalog
  // falls back to 0 and so takes its active time.
  const sessions: Unflagged[] = [
    ...open.map((session) => ({
      ...session,
      modified: Math.max(catalog.get(session.id)?.modified ?? 0, session.active),
    })),
    ...stored.map((entry): Unflagged => ({ ...entry, state: "idle" })),
  ];
  // Sessions whose workspace is not in the store are left out.
  return {
    workspaces,
    sessions: sessions
      .filter(({ workspaceId }) => workspaceIds.has(workspaceId))
      .map((session) => toSummary(session, flagsOf(store, session.id))),
  };
}

/**
 * Copies field by field, so extras such as active don't leak into the summary. Flags that are not
 * set get their defaults here.
 */
function toSummary(session: Unflagged, flags: SessionFlags): SessionSummary {
  const { id, workspaceId, title, state, cwd, modified, messageCount } = session;
  const { pinned = false, pinnedInWorkspace = false, unread = false, archivedAt = null } = flags;
  return { id, workspaceId, title, state, cwd, modified, messageCount, pinned, pinnedInWorkspace, unread, archivedAt };
}
