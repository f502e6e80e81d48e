// The settings pages, each loaded on first use.
import type { ComponentType } from "react";
import type { SettingsPage } from "../../shared/settings";
import { lazyView } from "../lazy-view";
import type { SettingsPageProps } from "./controls";

/**
 * The `Record` type demands an entry for each `SettingsPage`, so a new page without a loader fails
 * the type check. Each import stands inside its function and runs only when `lazyView` calls it.
 * The components are made once, with this module: made during a render they would be new types
 * each time, and React would mount the page afresh and lose its state.
 */
export const SETTINGS_VIEWS: Readonly<Record<SettingsPage, ComponentType<SettingsPageProps>>> = {
  general: lazyView(async () => (await import("./GeneralPage")).GeneralPage),
  appearance: lazyView(async () => (await import("./AppearancePage")).AppearancePage),
  archived: lazyView(async () => (await import("./ArchivedPage")).ArchivedPage),
  models: lazyView(async () => (await import("./ModelsPage")).ModelsPage),
  permissions: lazyView(async () => (await import("./PermissionsPage")).PermissionsPage),
  trust: lazyView(async () => (await import("./TrustPage")).TrustPage),
  subagents: lazyView(async () => (await import("./SubagentsPage")).SubagentsPage),
  memory: lazyView(async () => (await import("./MemoryPage")).MemoryPage),
  instructions: lazyView(async () => (await import("./InstructionsPage")).InstructionsPage),
  hooks: lazyView(async () => (await import("./HooksPage")).HooksPage),
  worktrees: lazyView(async () => (await import("./WorktreesPage")).WorktreesPage),
  about: lazyView(async () => (await import("./AboutPage")).AboutPage),
  report: lazyView(async () => (await import("./ReportPage")).ReportPage),
};
