/*
 * Shows one workspace in the sidebar: a row with its name, marks and buttons, and below it the
 * sessions, which fold away. The row holds no state of its own: `open` comes from outside, and a
 * toggle goes back through `onChange`. Menus and new sessions go through the window's actions.
 */
import { ChevronDown, ChevronRight, Ellipsis, Pin, Plus } from "lucide-react";
import { type MouseEvent, memo } from "react";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { WorkspaceIcon } from "../projects/WorkspaceIcon";
import { remoteLabel, useRemoteMachine } from "../servers/remote-place";
import { ConnectionMark } from "../servers/StateDot";
import { anchorAtPointer, anchorBelow, Badge, Fold, IconButton, Mark } from "../ui";
import { leaveFocus } from "./focus-heir";
import type { Group } from "./listing";
import { GroupSessions } from "./SessionRow";
import { type ChangeView, withFolded } from "./view-state";

interface ProjectGroupProps extends Group {
  readonly current: string | null;
  readonly open: boolean;
  readonly onChange: ChangeView;
}

/** Every change of any session lists all groups anew. */
function isSame({ sessions, ...rest }: ProjectGroupProps, { sessions: next, ...others }: ProjectGroupProps): boolean {
  // The array may be new while its sessions are the same objects, so they are compared one by one,
  // in order. One replaced or moved session is enough to render the group again.
  const isSameList = sessions.length === next.length && sessions.every((session, at) => session === next[at]);
  // The other props are compared by identity. `onChange` must therefore be the same function from
  // render to render, or no group would ever be spared.
  return isSameList && Object.entries(rest).every(([name, value]) => value === Reflect.get(others, name));
}

/**
 * `isSame` holds back only renders that come from the parent; a change that the hooks inside
 * listen to still gets through.
 */
export const ProjectGroup = memo(function ProjectGroup(props: ProjectGroupProps) {
  const { workspace, sessions, current, open, onChange } = props;
  const t = useT();
  const actions = useActions();
  const { name, remote } = workspace;
  // Asked for local workspaces too, because a hook may not be called conditionally. With `remote`
  // set but no machine found, the row shows the "sidebar.serverGone" badge in place of the
  // connection mark.
  const machine = useRemoteMachine(remote);
  // Hands over the present state as the wish to fold: an open group passes true and folds, a
  // folded one passes false and opens.
  const onToggle = () => onChange((view) => withFolded(view, [workspace.id], open));

  function onContextMenu(event: MouseEvent): void {
    // Keeps the default context menu from appearing along with this one, which is the same as
    // behind the ellipsis button but stands at the pointer.
    event.preventDefault();
    actions.workspaceMenu(workspace, anchorAtPointer(event));
  }

  return (
    <>
      <div ref={leaveFocus} className="sidebar-project">
        <button
          type="button"
          className="sidebar-project-main"
          aria-expanded={open}
          data-tip={remote ? remoteLabel(remote, machine) : workspace.folder}
          onClick={onToggle}
          onContextMenu={onContextMenu}
        >
          <Mark className="sidebar-project-mark">
            <WorkspaceIcon workspace={workspace} />
            {remote && <span className="sidebar-server" role="img" aria-label={t("sidebar.onServer")} />}
          </Mark>
          <span className="cut">{name}</span>
          {machine && <ConnectionMark state={machine.state} />}
          {remote && !machine && <Badge tone="warn">{t("sidebar.serverGone")}</Badge>}
          {workspace.pinned && <Pin className="sidebar-pin" size={12} role="img" aria-label={t("sidebar.pinned")} />}
          {workspace.missing && <Badge tone="warn">{t("sidebar.folderMissing")}</Badge>}
        </button>
        <div className="sidebar-project-buttons">
          <IconButton
            small
            label={t("sidebar.workspaceMenu", { name })}
            icon={<Ellipsis />}
            aria-haspopup="menu"
            onClick={(event) => actions.workspaceMenu(workspace, anchorBelow(event.currentTarget))}
          />
          <IconButton
            small
            label={t("sidebar.newSessionIn", { name })}
            icon={<Plus />}
            onClick={() => actions.navigate({ kind: "home", workspaceId: workspace.id })}
          />
          <IconButton
            small
            label={t(open ? "sidebar.collapse" : "sidebar.expand", { name })}
            icon={open ? <ChevronDown /> : <ChevronRight />}
            onClick={onToggle}
          />
        </div>
      </div>
      <Fold open={open}>
        <GroupSessions sessions={sessions} current={current} />
      </Fold>
    </>
  );
}, isSame);
