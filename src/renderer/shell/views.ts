// The settings pages, each loaded on first use. One that has no entry is not offered.
import type { ComponentType } from "react";
import type { SettingsPage } from "../../shared/settings";
import type { SettingsProject } from "../../shared/settings-project";
import type { WorkspacesSnapshot } from "../../shared/workspaces";
import { lazyView } from "../lazy-view";

export interface SettingsPageProps {
  /**
   * Null must be expected here as well as in `workspaces`, so a page has to render without either.
   */
  readonly project: SettingsProject | null;
  /** The setting to bring into view. */
  readonly field: string | undefined;
  readonly workspaces: WorkspacesSnapshot | null;
}

/**
 * The "?" lets a page go without an entry, so a lookup may give undefined. Each import sits in a
 * function of its own, which keeps one page's code from being loaded along with another's.
 */
export const SETTINGS_VIEWS: { readonly [Page in SettingsPage]?: ComponentType<SettingsPageProps> } = {
  general: lazyView(async () => (await import("../settings/GeneralPage")).GeneralPage),
  appearance: lazyView(async () => (await import("../settings/AppearancePage")).AppearancePage),
  archived: lazyView(async () => (await import("../settings/ArchivedPage")).ArchivedPage),
  models: lazyView(async () => (await import("../settings/ModelsPage")).ModelsPage),
  permissions: lazyView(async () => (await import("../settings/PermissionsPage")).PermissionsPage),
  trust: lazyView(async () => (await import("../settings/TrustPage")).TrustPage),
  worktrees: lazyView(async () => (await import("../settings/WorktreesPage")).WorktreesPage),
};

export function offersSettings(page: SettingsPage): boolean {
  // Looks for the key and not for its value, so a page is withdrawn by removing its entry; one set
  // to undefined would still count.
  return page in SETTINGS_VIEWS;
}
