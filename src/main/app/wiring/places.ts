// From an id or a folder that a page names to the place it stands for, refusing what the page may not reach.

import { samePath, UserError } from "@tolvan-ai/base";
import type { ProjectRef } from "../../../shared/settings";
import type { Workspace } from "../../frame/store";
import type { GitService } from "../../git/git-service";
import { isWorkspaceLocation, requireWorkspace } from "../../projects/workspaces";
import type { ProjectTrust } from "../../settings/project-trust";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/**
 * Turns the ids and folders that a page sends into workspaces, projects and git access, and throws
 * where the place is unknown or has to be local. The checks build on each other: a folder must be
 * a workspace location and must not belong to a remote workspace, and a session is judged by the
 * workspace it belongs to. Other wiring and the request handlers share these functions, so a
 * change to a check here reaches them all.
 */
interface PlaceLinks {
  readonly sessions: Sessions;
  readonly git: GitService;
  readonly trust: ProjectTrust;
}

export type Places = ReturnType<typeof wirePlaces>;

export function wirePlaces({ store }: Frame, { sessions: { host, directory }, git, trust }: PlaceLinks) {
  // Accepts undefined, so the result of a search such as `remoteAt` can be passed on directly; no
  // workspace found means nothing to refuse.
  function localOnly(workspace: Workspace | undefined): void {
    if (workspace?.remote) throw new UserError({ key: "remote.localOnly" });
  }

  function remoteAt(folder: string): Workspace | undefined {
    return store.state.workspaces.find((workspace) => workspace.remote && samePath(workspace.folder, folder));
  }

  function requireLocation(folder: string): void {
    if (!isWorkspaceLocation(store, folder)) throw new Error(`${folder} is not a workspace folder.`);
    localOnly(remoteAt(folder));
  }

  /** Null without a folder on this computer. */
  function projectOf(folder: string | null): ProjectRef | null {
    // Remote folders have to leave here, because `requireLocation` would throw for them. So null
    // and a remote folder give null, an unknown folder throws, and a local one gives its trust.
    if (folder === null || remoteAt(folder)) return null;
    requireLocation(folder);
    return { folder, trusted: trust.trusted(folder), decided: trust.decided(folder) };
  }

  function sessionWorkspace(sessionId: string): Workspace {
    return requireWorkspace(store, directory.workspaceOf(sessionId));
  }

  /** The folder of a session that has to be on this computer. */
  function localFolder(sessionId: string): string {
    // Checked before the working folder is handed out, since a path on another computer could name
    // something else here.
    localOnly(sessionWorkspace(sessionId));
    return directory.cwd(sessionId);
  }

  function sessionGit(sessionId: string): { git: GitService; cwd: string } {
    // The session's own remote decides first; only a session without one goes on to the local
    // check, which throws if its workspace is remote after all.
    const remote = host.find(sessionId)?.remote;
    if (remote) return { git: remote.git, cwd: remote.folder };
    return { git, cwd: localFolder(sessionId) };
  }

  return { localOnly, remoteAt, requireLocation, projectOf, sessionWorkspace, localFolder, sessionGit };
}
