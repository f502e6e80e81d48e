// Which project the settings pages show: the one the user came from.
import { lastSegment } from "./last-segment";
import type { WorkspacesSnapshot } from "./workspaces";

/**
 * A null `workspaceId`, or an id that is not in the snapshot, leads to the first suitable
 * workspace.
 */
export type SettingsOrigin =
  | { readonly kind: "session"; readonly sessionId: string }
  | { readonly kind: "workspace"; readonly workspaceId: string | null };

export interface SettingsProject {
  readonly folder: string;
  readonly name: string;
  readonly source: "session" | "workspace";
  /**
   * Null when `source` is "workspace".
   */
  readonly sessionId: string | null;
}

/** The project whose settings the settings pages show; null when there is none on this computer. */
export function settingsProject(
  origin: SettingsOrigin,
  { sessions, workspaces }: WorkspacesSnapshot,
): SettingsProject | null {
  const session = origin.kind === "session" ? sessions.find(({ id }) => id === origin.sessionId) : undefined;
  if (session) {
    const workspace = workspaces.find(({ id }) => id === session.workspaceId);
    // A session whose workspace is no longer listed passes this check and takes its name from its
    // folder: "/old/notes/" gives "notes".
    if (workspace?.remote) return null;
    return {
      folder: session.cwd,
      name: workspace?.name ?? lastSegment(session.cwd),
      source: "session",
      sessionId: session.id,
    };
  }
  // The second search runs only if the first finds nothing; an archived workspace can still be
  // shown when named by id.
  const workspace =
    workspaces.find(({ id }) => origin.kind === "workspace" && id === origin.workspaceId) ??
    workspaces.find(({ isDefault, archivedAt, remote }) => !isDefault && archivedAt === null && !remote);
  // A workspace found by id went through no filter, so the default and remote ones are ruled out
  // here.
  if (!workspace || workspace.missing || workspace.isDefault || workspace.remote) return null;
  return { folder: workspace.folder, name: workspace.name, source: "workspace", sessionId: null };
}
