// What the sidebar lists, and in which order.
import type { SessionSummary, WorkspacesSnapshot, WorkspaceView } from "../../shared/workspaces";
import type { ProjectSort, SessionSort, SidebarView } from "./view-state";

export interface Group {
  readonly workspace: WorkspaceView;
  /** Without those that stand in the pinned section. */
  readonly sessions: readonly SessionSummary[];
}

/**
 * A session that is pinned stands in `pinned` alone. `defaultGroup` is null when no unarchived
 * workspace is the default one.
 */
export interface Listing {
  readonly pinned: readonly { readonly session: SessionSummary; readonly workspace: WorkspaceView }[];
  readonly projects: readonly Group[];
  readonly defaultGroup: Group | null;
}

type Order<Item> = (a: Item, b: Item) => number;

const newestFirst: Order<SessionSummary> = (a, b) => b.modified - a.modified;

const SESSION_ORDERS: Readonly<Record<SessionSort, Order<SessionSummary>>> = {
  updated: newestFirst,
  // Sessions without a title sort as an empty string, ahead of the titled ones; equal titles fall
  // back to the newest first.
  name: (a, b) => (a.title ?? "").localeCompare(b.title ?? "") || newestFirst(a, b),
};

/** Of groups that still hold all their sessions, newest first. */
const PROJECT_ORDERS: Readonly<Record<ProjectSort, Order<Group>>> = {
  // The first session is the newest only because `listSidebar` fills the groups in that order. A
  // project without sessions counts as 0 and so comes after those with activity.
  activity: (a, b) => (b.sessions[0]?.modified ?? 0) - (a.sessions[0]?.modified ?? 0),
  name: (a, b) => a.workspace.name.localeCompare(b.workspace.name),
  // Calls all projects equal, and as the sort is stable they keep the order of the snapshot.
  added: () => 0,
};

export function listSidebar(
  snapshot: WorkspacesSnapshot,
  sorts: Pick<SidebarView, "projectSort" | "defaultSort">,
): Listing {
  const listed = snapshot.workspaces.filter(({ archivedAt }) => archivedAt === null);
  // A `Map` keeps insertion order, so the groups start out in the order of the snapshot. Archived
  // workspaces have no entry, which also drops their sessions in the loop below.
  const groups = new Map(listed.map((workspace) => [workspace.id, { workspace, sessions: [] as SessionSummary[] }]));
  const pinned: Listing["pinned"][number][] = [];
  // `toSorted` copies, leaving the snapshot untouched. Sorting before the loop puts the pinned
  // list and each group in newest-first order at once.
  for (const session of snapshot.sessions.toSorted(newestFirst)) {
    const group = groups.get(session.workspaceId);
    if (!group || session.archivedAt !== null) continue;
    // Pinned sessions join their group too, so that they count towards the project's activity;
    // `arrange` takes them out afterwards.
    group.sessions.push(session);
    if (session.pinned) pinned.push({ session, workspace: group.workspace });
  }
  const all = [...groups.values()];
  const defaultGroup = all.find(({ workspace }) => workspace.isDefault);
  // Has to run before `arrange`, which removes pinned sessions and reorders the rest. Pinned
  // projects come first whatever the sort, which then decides within the pinned and the unpinned.
  const projects = all
    .filter(({ workspace }) => !workspace.isDefault)
    .sort((a, b) => Number(b.workspace.pinned) - Number(a.workspace.pinned) || PROJECT_ORDERS[sorts.projectSort](a, b));
  return {
    pinned,
    projects: projects.map((group) => arrange(group, "updated")),
    defaultGroup: defaultGroup ? arrange(defaultGroup, sorts.defaultSort) : null,
  };
}

/**
 * Puts sessions pinned in their workspace on top, then applies the sort. `filter` makes a new
 * array, so sorting in place does not disturb the group passed in.
 */
function arrange({ workspace, sessions }: Group, sort: SessionSort): Group {
  const order: Order<SessionSummary> = (a, b) =>
    Number(b.pinnedInWorkspace) - Number(a.pinnedInWorkspace) || SESSION_ORDERS[sort](a, b);
  return { workspace, sessions: sessions.filter(({ pinned }) => !pinned).sort(order) };
}
