// The settings that the search finds.
import type { SettingsPage } from "./settings";
import type { StringKey, Translate } from "./strings";

/**
 * Holds a fixed table of settings rows and finds those whose texts contain what the user typed.
 * The table stores string keys instead of texts, so `searchFields` looks each one up through the
 * caller's `t` at every call, and the same query can find other rows in another language. A result
 * is the table's own entry: its page and row id together tell where the setting stands. `absentOn`
 * is only carried along, not applied by the search, so a caller that lists results has to compare
 * it with its platform.
 */
export interface SettingsField {
  /**
   * Typed from SETTINGS_PAGES, so a page renamed there stops the table from compiling. Not every
   * page needs an entry: "archived" has none.
   */
  readonly page: SettingsPage;
  /** Its row on that page has the element id "setting-<id>". */
  readonly id: string;
  /**
   * A key of the English texts, not the text itself; a key that is missing there is a type error
   * in the table.
   */
  readonly label: StringKey;
  /**
   * Searched just like the label. Left out where a row has no such text, as for "enter", which can
   * then be found by its label alone.
   */
  readonly help?: StringKey;
  /** Where the page has no such row. */
  readonly absentOn?: "win32";
}

/** In the order of the results. */
export const SETTINGS_FIELDS: readonly SettingsField[] = [
  { page: "general", id: "language", label: "general.language", help: "general.languageHelp" },
  { page: "general", id: "close", label: "general.close", help: "general.closeHelp", absentOn: "win32" },
  { page: "general", id: "login", label: "general.login", help: "general.loginHelp" },
  { page: "general", id: "notifications", label: "general.notifications", help: "general.notificationsHelp" },
  { page: "general", id: "default-folder", label: "general.defaultFolder", help: "general.defaultFolderHelp" },
  { page: "general", id: "detail", label: "general.detail", help: "general.detailHelp" },
  { page: "general", id: "send", label: "general.sendWhileRunning", help: "general.sendWhileRunningHelp" },
  { page: "general", id: "queue", label: "general.queue", help: "general.queueHelp" },
  { page: "general", id: "enter", label: "general.enter" },
  { page: "general", id: "questions", label: "general.questions", help: "general.questionsHelp" },
  { page: "general", id: "escape", label: "general.escape", help: "general.escapeHelp" },
  { page: "general", id: "editor", label: "general.editor", help: "general.editorHelp" },
  { page: "general", id: "tools", label: "general.defaultTools", help: "general.defaultToolsHelp" },
  { page: "general", id: "codemode", label: "general.codemode", help: "general.codemodeHelp" },
  { page: "general", id: "fast-model", label: "general.fastModel", help: "general.fastModelHelp" },
  { page: "general", id: "web-search", label: "general.webSearchTool", help: "general.webSearchToolHelp" },
  { page: "general", id: "search-model", label: "general.searchModel", help: "general.searchModelHelp" },
  { page: "general", id: "open-pages", label: "general.openPages", help: "general.openPagesHelp" },
  { page: "general", id: "search-limits", label: "general.limits", help: "general.limitsHelp" },
  { page: "general", id: "session-dir", label: "general.sessionDir", help: "general.sessionDirHelp" },
  { page: "general", id: "compact", label: "general.compact", help: "general.compactHelp" },
  { page: "general", id: "branch-summary", label: "general.branchSummary" },
  { page: "general", id: "resize", label: "general.resize" },
  { page: "general", id: "block-images", label: "general.blockImages" },
  { page: "general", id: "mermaid", label: "general.mermaid", help: "general.mermaidHelp" },
  { page: "general", id: "cost-notices", label: "general.costNotices" },
  { page: "general", id: "transport", label: "general.transport" },
  { page: "general", id: "proxy", label: "general.proxy" },
  { page: "general", id: "retry", label: "general.retry", help: "general.retryHelp" },
  { page: "general", id: "shell", label: "general.shell", help: "general.shellHelp" },
  { page: "general", id: "analytics", label: "general.analytics" },
  { page: "appearance", id: "mode", label: "appearance.mode", help: "appearance.modeHelp" },
  { page: "appearance", id: "theme", label: "appearance.theme", help: "appearance.themeHelp" },
  { page: "appearance", id: "accent", label: "appearance.accent" },
  { page: "appearance", id: "ui-font", label: "appearance.uiFont" },
  { page: "appearance", id: "code-font", label: "appearance.codeFont" },
  { page: "appearance", id: "density", label: "appearance.density", help: "appearance.densityHelp" },
  { page: "appearance", id: "theme-files", label: "appearance.files" },
  { page: "models", id: "default-model", label: "defaults.model", help: "defaults.modelHelp" },
  { page: "models", id: "default-thinking", label: "defaults.thinking", help: "defaults.thinkingHelp" },
  { page: "models", id: "model-thinking", label: "defaults.perModel", help: "defaults.perModelHelp" },
  { page: "models", id: "cache-warming", label: "defaults.warming", help: "defaults.warmingHelp" },
  { page: "permissions", id: "approval-mode", label: "permissions.defaultMode" },
  { page: "permissions", id: "auto-rules", label: "permissions.autoRules" },
  { page: "permissions", id: "classify-all", label: "permissions.classifyAll", help: "permissions.classifyAllHelp" },
  { page: "permissions", id: "sandbox", label: "permissions.sandbox", help: "permissions.sandboxModeHelp" },
  { page: "permissions", id: "network", label: "permissions.network" },
  { page: "permissions", id: "writable", label: "permissions.writable", help: "permissions.writableHelp" },
  { page: "permissions", id: "sites", label: "permissions.sites", help: "permissions.sitesHelp" },
  { page: "trust", id: "default-trust", label: "trust.defaultLabel", help: "trust.defaultHelp" },
  { page: "trust", id: "saved-trust", label: "trust.saved" },
  { page: "subagents", id: "agents-background", label: "subagents.background" },
  { page: "subagents", id: "agents-depth", label: "subagents.depth" },
  { page: "subagents", id: "agents-parallel", label: "subagents.parallel" },
  { page: "memory", id: "memory-auto", label: "memory.auto", help: "memory.autoHelp" },
  { page: "memory", id: "memory-dream", label: "memory.dream", help: "memory.dreamHelp" },
  { page: "memory", id: "memory-limits", label: "memory.limits", help: "memory.limitsHelp" },
  { page: "worktrees", id: "worktree-links", label: "worktrees.links", help: "worktrees.linksHelp" },
  { page: "worktrees", id: "worktree-indicator", label: "worktrees.indicator" },
  { page: "worktrees", id: "lsp", label: "worktrees.lsp", help: "worktrees.lspNote" },
  { page: "instructions", id: "instruction-files", label: "instructions.order", help: "instructions.intro" },
  { page: "hooks", id: "hooks-list", label: "settings.hooks", help: "hooks.intro" },
  { page: "hooks", id: "run-hooks", label: "hooks.run", help: "hooks.runLabel" },
  { page: "about", id: "auto-update", label: "about.autoCheck", help: "about.autoCheckHelp" },
  { page: "about", id: "environment", label: "about.environment" },
  { page: "report", id: "report-logs", label: "report.logs" },
];

/**
 * Results keep the table's order and are not ranked: a match in a help text stands before a later
 * entry's match in its label. To move a result, move its entry in the table.
 */
export function searchFields(query: string, t: Translate): SettingsField[] {
  // Both sides of the comparison are lowered the same way, so " Proxy " becomes "proxy" and finds
  // a text with "Proxy" in it. Only the ends are trimmed; blanks between words must match the text
  // exactly.
  const wanted = query.trim().toLocaleLowerCase();
  // Every text includes the empty string, so without this an empty or blank query would return the
  // whole table.
  if (wanted === "") return [];
  // The check for undefined comes first because `t` takes only real keys and `help` may be absent.
  // The match is a plain substring, so "rox" finds "proxy" too, and a query of several words must
  // occur as one run.
  const holds = (key: StringKey | undefined) => key !== undefined && t(key).toLocaleLowerCase().includes(wanted);
  // The help text is looked up only when the label does not match, and an entry that matches in
  // both still comes out once.
  return SETTINGS_FIELDS.filter(({ label, help }) => holds(label) || holds(help));
}
