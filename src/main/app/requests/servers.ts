// The requests about SSH servers, and the one that makes a folder there a workspace.
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { UserError } from "@tolvan-ai/base";
import type { AppWindow } from "desktop-shell";
import { listTitles } from "../../../shared/strings";
import { editorLaunch, startEditor } from "../../files/editor";
import type { RequestHandlers } from "../../frame/requests";
import { saveRemoteWorkspace, toWorkspace } from "../../projects/workspaces";
import type { Services } from "../wiring";

/**
 * Manages SSH servers and turns a folder on one of them into a workspace. Most requests go
 * straight to `servers`, but removing and disconnecting first pass through `mayDisconnect`, which
 * may ask the user in the requesting window. Creating a remote workspace checks the folder on the
 * server, gets a local mirror for it, and only then saves the workspace and refreshes the
 * directory.
 */
export function serverHandlers(services: Services) {
  const { store, system, t } = services;
  const { servers, mirrorOf } = services.remote;
  const { directory } = services.sessions;

  /** False when the user leaves what runs on the server alone. */
  async function mayDisconnect(serverId: string, window: AppWindow): Promise<boolean> {
    // Without a connection there is nothing to end, so no question is asked.
    if (!servers.handle(serverId).isConnected()) return true;
    const workspaces = store.state.workspaces.filter(({ remote }) => remote?.machine.serverId === serverId);
    // The workspaces are asked in parallel and their lists joined into one: `["A", "B"]` and `[]`
    // give `["A", "B"]`.
    const titles = (await Promise.all(workspaces.map(({ id }) => directory.atWorkIn(id)))).flat();
    const question = {
      message: t("servers.endsTitle", { name: servers.name(serverId) }),
      detail: t("servers.ends", { titles: listTitles(titles, t) }),
      yes: t("servers.disconnect"),
      no: t("common.cancel"),
    };
    // The dialog appears only when at least one title was found; otherwise the answer is yes at
    // once.
    return titles.length === 0 || system.dialogs.confirm(window, question);
  }

  return {
    "servers.refresh": () => servers.refresh(),
    "servers.importable": () => servers.importable(),
    "servers.add": ({ name, spec }) => ({ serverId: servers.add(name, spec) }),
    "servers.import": ({ aliases }) => servers.importAliases(aliases),
    "servers.update": ({ serverId, name, spec }) => servers.update(serverId, name, spec),
    "servers.remove": async ({ serverId }, window) => {
      // When the user declines, the request still resolves without a value, just as after a
      // removal.
      if (await mayDisconnect(serverId, window)) servers.remove(serverId);
    },
    "servers.test": ({ serverId }) => servers.test(serverId),
    "servers.connect": ({ serverId }) => servers.connect(serverId),
    "servers.disconnect": async ({ serverId }, window) => {
      if (await mayDisconnect(serverId, window)) servers.disconnect(serverId);
    },
    "servers.listDir": ({ serverId, path }) => servers.listDir(serverId, path),
    "servers.answer": ({ promptId, answer }) => servers.prompts.answer(promptId, answer),
    "servers.openConfig": async ({ create }) => {
      const file = servers.configFile;
      if (!existsSync(file)) {
        // Without `create` nothing is written, and the caller learns the path of the absent file.
        if (!create) return { kind: "missing", file };
        // `recursive` makes an existing folder no error. The mode gives access to the owner alone,
        // and applies only to folders created here.
        await mkdir(dirname(file), { recursive: true, mode: 0o700 });
        // The `wx` flag fails if the file has appeared since the check above, so a configuration
        // written in the meantime is not emptied.
        await writeFile(file, "", { flag: "wx", mode: 0o600 });
      }
      const launch = editorLaunch(services.editor.command(null), file, null);
      // An editor that needs a terminal is not started from here; the system opens the file
      // instead.
      await (launch.kind === "terminal" ? system.openPath(file) : startEditor(launch, dirname(file)));
      return { kind: "opened" };
    },
    "workspace.createRemote": async ({ machineId: serverId, path, ...look }) => {
      const machine = servers.handle(serverId);
      // The resolved path is used from here on, for the check, the mirror and the saved workspace,
      // rather than the path as typed.
      const folder = await machine.realPath(path);
      // The optional chaining makes a path without any stat result fail in the same way as a path
      // to a file.
      if ((await machine.stat(folder))?.kind !== "directory")
        throw new UserError({ key: "failure.notFolder", values: { path: folder } });
      // The mirror comes before the save, so if it fails, no workspace is left without one.
      const mirror = await mirrorOf(serverId, folder);
      const workspace = saveRemoteWorkspace(store, { kind: "ssh", serverId }, folder, mirror, look);
      await directory.refresh();
      return toWorkspace(workspace, t("workspace.default"));
    },
  } satisfies RequestHandlers;
}
