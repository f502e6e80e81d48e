// Where a new session runs.
import { UserError } from "@tolvan-ai/base";
import { unreachable } from "../../../shared/unreachable";
import type { RunLocation } from "../../../shared/workspaces";
import type { Workspace } from "../../frame/store";
import { addWorktree, checkoutPullRequest, readWorkspaceGit, type VouchedFor } from "../../git/git";

/** The folder that a new session runs in; a new worktree and a pull request's checkout are made here. */
export async function locationFolder(
  { folder, remote }: Workspace,
  location: RunLocation,
  vouchedFor?: VouchedFor,
): Promise<string> {
  if (remote && location.kind !== "local") throw new Error("A remote workspace runs in its folder only.");
  switch (location.kind) {
    case "local":
      return folder;
    case "new-worktree":
      return addWorktree(folder, location.name, vouchedFor);
    case "pull-request":
      return checkoutPullRequest(folder, location.ref, vouchedFor);
    case "worktree": {
      const { worktrees } = await readWorkspaceGit(folder);
      if (worktrees.some(({ path }) => path === location.path)) return location.path;
      throw new UserError({ key: "failure.notWorktree", values: { path: location.path, folder } });
    }
    default:
      return unreachable(location);
  }
}
