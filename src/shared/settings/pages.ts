// The pages of the settings.
export const SETTINGS_PAGES = [
  "general",
  "appearance",
  "archived",
  "models",
  "permissions",
  "trust",
  "subagents",
  "memory",
  "worktrees",
  "instructions",
  "hooks",
  "about",
  "report",
] as const;

/**
 * Derived from the array, so a page added there becomes a valid value here.
 */
export type SettingsPage = (typeof SETTINGS_PAGES)[number];
