// The workspaces of the desktop state: the projects, and the default one for sessions started without a project.
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { kindOfPath, UserError } from "@tolvan-ai/base";
import { worktreePlace } from "@tolvan-ai/cli";
import { defaultColor, initialOf, type WorkspaceLook } from "../../shared/workspace-look";
import type { WorkspaceSites, WorkspaceView } from "../../shared/workspaces";
import type { DesktopStore, Workspace } from "../frame/store";

export const DEFAULT_REFUSED = "The default workspace cannot be removed, edited, pinned or archived.";

type RemoteFolder = NonNullable<Workspace["remote"]>;

export function toWorkspace(workspace: Workspace, defaultName: string): WorkspaceView {
  const { id, folder, remote } = workspace;
  const isDefault = workspace.default === true;
  const name = isDefault ? defaultName : (workspace.name ?? (basename(folder) || folder));
  return {
    id,
    folder,
    name,
    icon: workspace.icon ?? initialOf(name),
    color: workspace.color ?? defaultColor(id),
    missing: !isDefault && !remote && !existsSync(folder),
    isDefault,
    pinned: workspace.pinned === true,
    archivedAt: workspace.archivedAt ?? null,
    remote: remote ? { machineId: remote.machine.serverId, path: remote.path } : null,
  };
}

/** The folders whose sessions the workspace lists. */
export function workspaceLocations({ folder, worktrees = [] }: Workspace): string[] {
  return [folder, ...worktrees];
}

export function isWorkspaceLocation(store: DesktopStore, folder: string): boolean {
  return store.state.workspaces.some((workspace) => hasLocation(workspace, resolve(folder)));
}

/** Such a folder cannot become a project. */
export function isDefaultFolder(store: DesktopStore, folder: string): boolean {
  return store.state.workspaces.some((workspace) => workspace.default && hasLocation(workspace, resolve(folder)));
}

export function requireWorkspace(store: DesktopStore, id: string): Workspace {
  const workspace = findWorkspace(store, id);
  if (!workspace) throw new Error(`No workspace ${id}.`);
  return workspace;
}

function requireProject(store: DesktopStore, id: string): Workspace {
  const workspace = requireWorkspace(store, id);
  if (workspace.default) throw new Error(DEFAULT_REFUSED);
  return workspace;
}

/** Adds the default workspace where there is none. Its folder appears only with the first session that needs it. */
export function ensureDefaultWorkspace(store: DesktopStore, folder: () => string): Workspace {
  const known = defaultWorkspace(store);
  if (known) return known;
  const workspace = { id: randomUUID(), folder: resolve(folder()), default: true };
  changeList(store, (workspaces) => [...workspaces, workspace]);
  return workspace;
}

export function setDefaultFolder(store: DesktopStore, folder: string): void {
  const path = resolve(folder);
  const workspace = defaultWorkspace(store);
  if (!workspace) throw new Error("No default workspace.");
  if (workspace.folder === path) return;
  if (store.state.workspaces.some((other) => !other.default && hasLocation(other, path))) {
    throw new UserError({ key: "failure.projectFolder", values: { path } });
  }
  // The earlier folders stay locations, so that their sessions stay listed.
  const worktrees = workspaceLocations(workspace).filter((location) => resolve(location) !== path);
  replace(store, { ...workspace, folder: path, worktrees });
}

export function saveWorkspace(store: DesktopStore, folder: string, look: WorkspaceLook): Workspace {
  const path = resolve(folder);
  if (isDefaultFolder(store, path)) throw new UserError({ key: "failure.defaultFolder", values: { path } });
  const known = store.state.workspaces.find((workspace) => workspace.folder === path);
  return putFirst(store, known ?? { id: randomUUID(), folder: path, ...ownWorktrees(path) }, look);
}

/** A project that was taken off the list comes back with the sessions of its worktrees. */
function ownWorktrees(folder: string): Pick<Workspace, "worktrees"> {
  const place = join(folder, ".tolvan", "worktrees");
  const names = kindOfPath(place) === "folder" ? readdirSync(place) : [];
  const worktrees = names.flatMap((name) => worktreePlace(folder, name) ?? []);
  return worktrees.length > 0 ? { worktrees } : {};
}

/**
 * Stores a workspace that lies on a server. `mirror` is the folder on this computer that stands in for the remote one.
 */
export function saveRemoteWorkspace(
  store: DesktopStore,
  machine: RemoteFolder["machine"],
  path: string,
  mirror: string,
  look: WorkspaceLook,
): Workspace {
  const known = store.state.workspaces.find(
    ({ remote }) => remote?.machine.serverId === machine.serverId && remote.path === path,
  );
  return putFirst(store, { id: randomUUID(), folder: resolve(mirror), ...known, remote: { machine, path } }, look);
}

export function updateWorkspace(store: DesktopStore, id: string, look: WorkspaceLook): void {
  replace(store, withLook(requireProject(store, id), look));
}

/** Takes a workspace off the list. Its folder and its session files stay where they are. */
export function removeWorkspace(store: DesktopStore, id: string): void {
  if (!findWorkspace(store, id)) return;
  requireProject(store, id);
  changeList(store, (workspaces) => workspaces.filter((workspace) => workspace.id !== id));
}

export function setWorkspaceFlags(
  store: DesktopStore,
  id: string,
  { pinned, archived }: { readonly pinned?: boolean; readonly archived?: boolean },
): void {
  const workspace = { ...requireProject(store, id), ...(pinned !== undefined && { pinned }) };
  replace(store, withArchived(workspace, archived));
}

/** A copy with the time of archiving set, removed or, when nothing is said, as it was. */
export function withArchived<Flagged extends { archivedAt?: number }>(
  record: Flagged,
  archived: boolean | undefined,
): Flagged {
  const copy = { ...record };
  if (archived === true) copy.archivedAt = Date.now();
  if (archived === false) delete copy.archivedAt;
  return copy;
}

export function addWorktree(store: DesktopStore, id: string, folder: string): void {
  const workspace = requireWorkspace(store, id);
  if (workspaceLocations(workspace).includes(folder)) return;
  replace(store, { ...workspace, worktrees: [...(workspace.worktrees ?? []), folder] });
}

/** The sites that the agent's browser may open without asking. */
export function allowedSites(store: DesktopStore, id: string): readonly string[] {
  return findWorkspace(store, id)?.sites ?? [];
}

export function allowSite(store: DesktopStore, id: string, site: string): void {
  const workspace = requireWorkspace(store, id);
  const { sites = [] } = workspace;
  if (!sites.includes(site)) replace(store, { ...workspace, sites: [...sites, site] });
}

export function removeSite(store: DesktopStore, id: string, site: string): void {
  const workspace = requireWorkspace(store, id);
  const { sites = [] } = workspace;
  if (!sites.includes(site)) throw new Error(`${site} is not allowed in this workspace.`);
  replace(store, { ...workspace, sites: sites.filter((other) => other !== site) });
}

export function workspaceSites(store: DesktopStore, defaultName: string): WorkspaceSites[] {
  return store.state.workspaces.flatMap((workspace) => {
    const { id, sites = [] } = workspace;
    return sites.length === 0 ? [] : [{ workspaceId: id, name: toWorkspace(workspace, defaultName).name, sites }];
  });
}

function findWorkspace(store: DesktopStore, id: string): Workspace | undefined {
  return store.state.workspaces.find((workspace) => workspace.id === id);
}

function defaultWorkspace(store: DesktopStore): Workspace | undefined {
  return store.state.workspaces.find((workspace) => workspace.default);
}

function hasLocation(workspace: Workspace, path: string): boolean {
  return workspaceLocations(workspace).some((location) => resolve(location) === path);
}

/** Takes the three fields by name: a request may carry more, and none of it may reach the record. */
function withLook(workspace: Workspace, { name, icon, color }: WorkspaceLook): Workspace {
  return { ...workspace, name, icon, color };
}

function putFirst(store: DesktopStore, workspace: Workspace, look: WorkspaceLook): Workspace {
  const saved = withArchived(withLook(workspace, look), false);
  changeList(store, (workspaces) => [saved, ...workspaces.filter((other) => other.id !== saved.id)]);
  return saved;
}

function replace(store: DesktopStore, workspace: Workspace): void {
  changeList(store, (workspaces) => workspaces.map((other) => (other.id === workspace.id ? workspace : other)));
}

function changeList(store: DesktopStore, change: (workspaces: readonly Workspace[]) => Workspace[]): void {
  store.update((state) => ({ ...state, workspaces: change(state.workspaces) }));
}
