/*
 * Builds the menu of one workspace, its entries depending on whether the workspace is local or on
 * a server. Most entries send a request straight away and hand a failure to `report`; the rest
 * navigate or call back to the host, which owns the edit dialogs.
 */
import type { StringKey } from "../../shared/strings";
import type { WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { isMac } from "../keys";
import { request } from "../request";
import { type RemoteMachine, useRemoteMachine } from "../servers/remote-place";
import { Menu, type MenuEntry, type MenuItemEntry, type PopoverAnchor } from "../ui";

interface WorkspaceMenuProps {
  readonly workspace: WorkspaceView;
  readonly anchor: PopoverAnchor;
  readonly onEdit: () => void;
  readonly onEditServer: (serverId: string) => void;
  readonly onClose: () => void;
}

export function WorkspaceMenu({ workspace, anchor, onEdit, onEditServer, onClose }: WorkspaceMenuProps) {
  const t = useT();
  const { navigate, openFiles, report } = useActions();
  const { id: workspaceId, pinned } = workspace;
  // Gives a plain entry, so callers can spread it and add `disabled` or `danger`.
  const item = (label: StringKey, onSelect: () => void, values?: { name: string }): MenuItemEntry => ({
    kind: "item",
    label: t(label, values),
    onSelect,
  });
  // Built for every workspace but listed only for local ones, where it is disabled while the
  // folder is missing.
  const reveal = item(isMac() ? "menu.workspace.revealFinder" : "menu.workspace.revealExplorer", () =>
    request("workspace.reveal", { workspaceId }).catch(report),
  );
  // Can be empty even for a remote workspace, in which case the server entries are left out.
  const machine = useRemoteMachine(workspace.remote);

  function serverEntries(serverId: string, { name, state }: RemoteMachine): MenuEntry[] {
    // The project's row shows a failure to connect.
    const connect = () => request("servers.connect", { serverId }).catch(() => {});
    // `report` serves both outcomes: it gets the success sentence with the server's `uname`, or,
    // as the second argument of `then`, the error.
    const test = () =>
      request("servers.test", { serverId }).then(({ uname }) => report(t("servers.testedOn", { name, uname })), report);
    // Only "connected" offers to disconnect; every other state, including one still under way,
    // offers to connect.
    return [
      { kind: "separator" },
      state.kind === "connected"
        ? item("menu.workspace.disconnect", () => request("servers.disconnect", { serverId }).catch(report), { name })
        : item("menu.workspace.connect", connect, { name }),
      item("menu.workspace.test", test, { name }),
      item("menu.workspace.editServer", () => onEditServer(serverId)),
    ];
  }

  // Pinning sends the opposite of the `pinned` value this render was given, so the label and the
  // request agree.
  const entries: MenuEntry[] = [
    item(pinned ? "menu.workspace.unpin" : "menu.workspace.pin", () =>
      request("workspace.flags", { workspaceId, flags: { pinned: !pinned } }).catch(report),
    ),
    item("menu.workspace.newSession", () => navigate({ kind: "home", workspaceId })),
    item("menu.workspace.files", () => openFiles(workspaceId)),
    ...(workspace.remote ? [] : [{ ...reveal, disabled: workspace.missing }]),
    item("menu.workspace.edit", onEdit),
    ...(workspace.remote && machine ? serverEntries(workspace.remote.machineId, machine) : []),
    { kind: "separator" },
    item("menu.workspace.archive", () =>
      request("workspace.flags", { workspaceId, flags: { archived: true } }).catch(report),
    ),
    {
      ...item("menu.workspace.remove", () => request("workspace.remove", { workspaceId }).catch(report)),
      danger: true,
    },
  ];
  return <Menu anchor={anchor} label={t("menu.workspace")} entries={entries} onClose={onClose} />;
}
