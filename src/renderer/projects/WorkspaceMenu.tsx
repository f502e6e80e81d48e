import type { StringKey } from "../../shared/strings";
import type { WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { isMac } from "../keys";
import { request } from "../request";
import { Menu, type MenuEntry, type MenuItemEntry, type PopoverAnchor } from "../ui";

interface WorkspaceMenuProps {
  readonly workspace: WorkspaceView;
  readonly anchor: PopoverAnchor;
  readonly onEdit: () => void;
  readonly onClose: () => void;
}

export function WorkspaceMenu({ workspace, anchor, onEdit, onClose }: WorkspaceMenuProps) {
  const t = useT();
  const { navigate, openFiles, report } = useActions();
  const { id: workspaceId, pinned } = workspace;
  const item = (label: StringKey, onSelect: () => void): MenuItemEntry => ({ kind: "item", label: t(label), onSelect });
  const reveal = item(isMac() ? "menu.workspace.revealFinder" : "menu.workspace.revealExplorer", () =>
    request("workspace.reveal", { workspaceId }).catch(report),
  );
  const entries: MenuEntry[] = [
    item(pinned ? "menu.workspace.unpin" : "menu.workspace.pin", () =>
      request("workspace.flags", { workspaceId, flags: { pinned: !pinned } }).catch(report),
    ),
    item("menu.workspace.newSession", () => navigate({ kind: "home", workspaceId })),
    item("menu.workspace.files", () => openFiles(workspaceId)),
    ...(workspace.remote ? [] : [{ ...reveal, disabled: workspace.missing }]),
    item("menu.workspace.edit", onEdit),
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
