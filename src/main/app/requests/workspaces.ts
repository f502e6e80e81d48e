// The requests that add, change and show workspaces.

import { kindOfPath, UserError } from "@tolvan-ai/base";
import { listTitles } from "../../../shared/strings";
import { resolveInside } from "../../files/file-service";
import type { RequestHandlers } from "../../frame/requests";
import {
  removeSite,
  requireWorkspace,
  saveWorkspace,
  setDefaultFolder,
  setWorkspaceFlags,
  toWorkspace,
  updateWorkspace,
  workspaceSites,
} from "../../projects/workspaces";
import { projectCommands } from "../../session/slash-commands";
import type { Services } from "../wiring";

/**
 * Answers the page's requests about workspaces by handing them to the workspace functions with the
 * shared store, then letting the windows know. A request that names a folder first has to point at
 * an existing one, and a request that names a workspace is looked up by id. Creating a workspace
 * and setting the default folder go on to a refresh of the directory, while updates and flags only
 * publish its stream again. Revealing in the system's file manager works for local workspaces
 * alone.
 */
function existing(folder: string): string {
  if (kindOfPath(folder) !== "folder") throw new UserError({ key: "failure.noFolder", values: { folder } });
  return folder;
}

export function workspaceHandlers(services: Services) {
  const { store, system, t } = services;
  const { directory } = services.sessions;

  // Throws for a remote workspace before any path is used, because its folder names a place on
  // another computer.
  function localFolder(workspaceId: string): string {
    const workspace = requireWorkspace(store, workspaceId);
    services.places.localOnly(workspace);
    return workspace.folder;
  }

  /** The windows hear of the change even when it could not be saved: it holds for this run. */
  function published(change: () => void): void {
    try {
      change();
    } finally {
      // Stands in `finally` so that an error from `change` still reaches the page after the
      // windows were told.
      directory.stream.publishAll();
    }
  }

  return {
    "workspace.create": async ({ folder, ...look }) => {
      const workspace = saveWorkspace(store, existing(folder), look);
      // The page gets its answer after the refresh, not before, so the directory already went over
      // the sessions again when the new workspace arrives.
      await directory.refresh();
      return toWorkspace(workspace, t("workspace.default"));
    },
    "workspace.update": ({ workspaceId, ...look }) => published(() => updateWorkspace(store, workspaceId, look)),
    "workspace.remove": async ({ workspaceId }, window) => {
      // Comes before the dialog: if this throws, the user is never asked about a removal that
      // cannot happen.
      directory.removable(workspaceId);
      const titles = await directory.atWorkIn(workspaceId);
      const question = {
        message: t("workspace.removeTitle", {
          name: toWorkspace(requireWorkspace(store, workspaceId), t("workspace.default")).name,
        }),
        detail: t("workspace.removeEnds", { titles: listTitles(titles, t) }),
        yes: t("menu.workspace.remove"),
        no: t("common.cancel"),
      };
      // With no session at work the removal needs no consent. With two titles the dialog lists
      // both, and a "no" leaves the workspace alone while the request still ends normally.
      if (titles.length === 0 || (await system.dialogs.confirm(window, question)))
        await directory.removeWorkspace(workspaceId);
    },
    "workspace.flags": ({ workspaceId, flags }) => published(() => setWorkspaceFlags(store, workspaceId, flags)),
    "workspace.setDefaultFolder": async ({ folder }) => {
      setDefaultFolder(store, existing(folder));
      await directory.refresh();
    },
    "workspace.commands": ({ workspaceId }) =>
      projectCommands(services.agentDir, services.places.projectOf(requireWorkspace(store, workspaceId).folder)),
    "workspace.reveal": ({ workspaceId }) => system.reveal(localFolder(workspaceId)),
    "file.reveal": async ({ workspaceId, path }) => {
      // The page's path is resolved against the workspace folder first, so a rejection here means
      // that nothing is revealed.
      const file = await resolveInside(localFolder(workspaceId), path);
      system.reveal(file.full);
    },
    "settings.sites": () => workspaceSites(store, t("workspace.default")),
    "settings.removeSite": ({ workspaceId, site }) => removeSite(store, workspaceId, site),
  } satisfies RequestHandlers;
}
