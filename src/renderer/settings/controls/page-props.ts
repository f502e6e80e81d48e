import type { SettingsProject } from "../../../shared/settings-project";
import type { WorkspacesSnapshot } from "../../../shared/workspaces";

/** What the window hands to every settings page. */
export interface SettingsPageProps {
  readonly project: SettingsProject | null;
  /** The setting to bring into view. */
  readonly field: string | undefined;
  readonly workspaces: WorkspacesSnapshot | null;
}
