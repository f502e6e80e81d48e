/*
 * Lets the user choose the workspace for a new session from a button that opens a searchable list.
 * The list exists only while the popover is open, so the query starts empty and trust is read
 * afresh each time. Rows are sorted and filtered during render, and the same array feeds both the
 * keyboard handling and the drawn options, so their indexes must stay in step. Picking a row, or
 * starting one of the two add actions, closes the popover before anything else happens.
 */
import { useEffect, useState } from "react";
import type { WorkspaceView } from "../../../shared/workspaces";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { WorkspaceIcon } from "../../projects/WorkspaceIcon";
import { request } from "../../request";
import { remoteMachine, workspaceFolder } from "../../servers/remote-place";
import { useServers } from "../../streams";
import { Badge, Button, Item, Popover, PopoverSearch, useActiveOption, useAnchor } from "../../ui";
import "./WorkspacePicker.css";

interface PickerProps {
  readonly workspaces: readonly WorkspaceView[];
  readonly shown: WorkspaceView;
  readonly onPick: (id: string) => void;
}

export function WorkspacePicker({ disabled, ...list }: PickerProps & { readonly disabled: boolean }) {
  const t = useT();
  const menu = useAnchor("above");
  return (
    <>
      <Button
        variant="quiet"
        menu
        icon={<WorkspaceIcon workspace={list.shown} />}
        aria-label={t("home.workspaceButton", { name: list.shown.name })}
        aria-haspopup="dialog"
        aria-expanded={menu.anchor !== null}
        disabled={disabled}
        onClick={menu.open}
      >
        <span className="cut">{list.shown.name}</span>
      </Button>
      {menu.anchor && (
        <Popover anchor={menu.anchor} label={t("home.pickWorkspace")} className="workspace-picker" onClose={menu.close}>
          <Workspaces {...list} onClose={menu.close} />
        </Popover>
      )}
    </>
  );
}

function Workspaces({ workspaces, shown, onPick, onClose }: PickerProps & { readonly onClose: () => void }) {
  const t = useT();
  const { newWorkspace, openRemoteFolder } = useActions();
  const servers = useServers();
  const [query, setQuery] = useState("");
  const [untrusted, setUntrusted] = useState<readonly string[]>([]);
  // Badges for untrusted workspaces appear once the answer arrives. Until then, or if the request
  // fails, the list works without them and the failure is only logged.
  useEffect(() => {
    request("workspace.untrusted", {}).then(setUntrusted, (failure: unknown) =>
      console.error("Reading the workspaces' trust failed", failure),
    );
  }, []);

  // The search below uses this same label, so the default workspace is found by the text the user
  // sees and not by its stored name.
  const labelOf = ({ isDefault, name }: WorkspaceView) => (isDefault ? t("home.noFolder") : name);
  // `toSorted` copies, which leaves the prop untouched. Subtracting the flags gives 1 when only
  // `other` is the default, moving it to the front, and 0 between ordinary workspaces, whose order
  // is kept. The filter looks for the trimmed query in label and folder together, ignoring case.
  const rows = workspaces
    .toSorted((one, other) => Number(other.isDefault) - Number(one.isDefault))
    .filter((row) => `${labelOf(row)} ${workspaceFolder(row)}`.toLowerCase().includes(query.trim().toLowerCase()));
  // Any typed text starts at the top match. With an empty field the start is the shown workspace,
  // found by object identity, so `shown` has to be an element of `workspaces` to be located.
  const first = query ? 0 : rows.indexOf(shown);
  const active = useActiveOption(rows, query, pick, "wrap", first);

  function pick({ id }: WorkspaceView): void {
    onClose();
    onPick(id);
  }

  function add(begin: () => void): void {
    onClose();
    begin();
  }

  return (
    <>
      <PopoverSearch {...active.field} placeholder={t("home.searchWorkspaces")} value={query} onValue={setQuery} />
      <div
        {...active.list}
        role="listbox"
        aria-label={t("home.pickWorkspace")}
        className="workspace-picker-list"
        tabIndex={-1}
      >
        {rows.map((row, index) => (
          <Item
            key={row.id}
            {...active.option(index)}
            icon={<WorkspaceIcon workspace={row} />}
            selected={row.id === shown.id}
            end={
              <>
                {row.remote && <Badge>{remoteMachine(servers, row.remote)?.name ?? t("sidebar.serverGone")}</Badge>}
                {row.missing && <Badge tone="warn">{t("sidebar.folderMissing")}</Badge>}
                {untrusted.includes(row.id) && <Badge tone="warn">{t("home.untrusted")}</Badge>}
              </>
            }
          >
            {labelOf(row)}
            <span className="workspace-picker-folder mono">{workspaceFolder(row)}</span>
          </Item>
        ))}
      </div>
      {rows.length > 0 && <hr />}
      <Item onClick={() => add(newWorkspace)}>{t("home.newWorkspace")}</Item>
      <Item onClick={() => add(() => openRemoteFolder(null))}>{t("home.openRemote")}</Item>
    </>
  );
}
