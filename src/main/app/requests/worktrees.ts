// The requests about a project's branches and worktrees.

import { UserError } from "@tolvan-ai/base";
import { isMidRun, type OpenSessionInfo } from "../../../shared/session";
import type { RequestHandlers } from "../../frame/requests";
import {
  createBranch,
  NO_WORKSPACE_GIT,
  readWorkspaceGit,
  readWorktrees,
  removeWorktree,
  switchBranch,
} from "../../git/git";
import { requireWorkspace } from "../../projects/workspaces";
import type { Services } from "../wiring";

/**
 * Answers requests about git state, branches and worktrees, choosing between this computer's git
 * and that of a remote session. Both branch requests run through one guarded path, which refuses
 * remote workspaces and folders with an agent at work. The worktree requests accept only known
 * local workspace folders, and use one lookup both to show which session occupies a worktree and
 * to refuse its removal.
 */
export function worktreeHandlers(services: Services) {
  const { store, git } = services;
  const { localOnly, localFolder, requireLocation } = services.places;
  const { host, directory } = services.sessions;

  const vouchedFor = (folder: string) => services.trust.vouchedFor(folder);
  /** Also through a subagent in the background, while the session itself rests. */
  const isAtWork = ({ id, state }: OpenSessionInfo) => isMidRun(state) || host.session(id).activity().subagents;
  // The directory is asked first, the host only when the directory knows no session there. Null
  // means that the path is free, which the removal below relies on.
  const sessionIn = (path: string) => directory.sessionIn(path) ?? host.workingIn(path);

  // The checks run before `change`, so a refusal leaves the folder as it was. Git is read again
  // afterwards, which gives the page the state after the switch and not the one it asked from.
  async function changeBranch(workspaceId: string, change: (folder: string) => Promise<void>) {
    const workspace = requireWorkspace(store, workspaceId);
    localOnly(workspace);
    // The agent there would go on among another branch's files, and commit to it.
    if (host.sessionsIn(workspace.folder).some(isAtWork)) throw new UserError({ key: "failure.agentOnBranch" });
    await change(workspace.folder);
    return readWorkspaceGit(workspace.folder);
  }

  return {
    "workspace.git": ({ workspaceId }) => {
      const { remote, folder } = requireWorkspace(store, workspaceId);
      // A remote workspace gets a fixed answer instead of an error, and its folder is never read
      // as a local path.
      return remote ? NO_WORKSPACE_GIT : readWorkspaceGit(folder);
    },
    "workspace.switchBranch": ({ workspaceId, branch }) =>
      changeBranch(workspaceId, (folder) => switchBranch(folder, branch, vouchedFor)),
    "workspace.createBranch": ({ workspaceId, name }) =>
      changeBranch(workspaceId, (folder) => createBranch(folder, name, vouchedFor)),
    "session.branch": async ({ sessionId }) => {
      // Has to come before `localFolder`, which throws for a session in a remote workspace.
      const remote = host.find(sessionId)?.remote;
      if (remote) return remote.git.branch(remote.folder);
      const folder = localFolder(sessionId);
      // Before the first commit, only the status knows the branch.
      return (await readWorkspaceGit(folder)).branch ?? git.branch(folder);
    },
    "settings.worktrees": async ({ folder }) => {
      requireLocation(folder);
      const { root, worktrees } = await readWorktrees(folder);
      return { root, worktrees: worktrees.map((row) => ({ ...row, sessionId: sessionIn(row.path) })) };
    },
    "settings.removeWorktree": async ({ folder, path }) => {
      requireLocation(folder);
      // Checked at removal too, since a session may have started there after the page got its
      // list.
      if (sessionIn(path) !== null) throw new UserError({ key: "failure.worktreeInUse", values: { path } });
      await removeWorktree(folder, path, vouchedFor);
      await directory.refresh();
    },
  } satisfies RequestHandlers;
}
