/*
 * Draws a workspace's icon as a coloured span without text, its symbol handed over in `data-icon`.
 */
import type { WorkspaceLook } from "../../shared/workspace-look";
import "./WorkspaceIcon.css";

export function WorkspaceIcon({ workspace }: { workspace: Pick<WorkspaceLook, "icon" | "color"> }) {
  return (
    <span className="workspace-icon" style={{ background: workspace.color }} data-icon={workspace.icon} aria-hidden />
  );
}
