// What a tool is called where only its name is known.
import type { StringKey, Translate } from "../../../shared/strings";

/**
 * Each word is the part of a tool's name after "browser_"; the list is split at single spaces, so
 * a double one would add an empty name.
 */
const BROWSER_TOOLS =
  "open read click type screenshot console network navigate hover press_key select wait evaluate upload drag resize";

/**
 * Each row has the string key first and then the tools that share it, so one label can serve
 * several names.
 */
const LABELLED: readonly (readonly [key: StringKey, ...names: string[]])[] = [
  ["step.read", "read"],
  ["step.write", "write"],
  ["step.edit", "edit"],
  ["step.command", "bash", "terminal_run"],
  ["step.powershell", "powershell"],
  ["step.search", "grep"],
  ["step.find", "find"],
  ["step.list", "ls"],
  ["step.fetch", "web_fetch"],
  ["step.webSearch", "web_search"],
  ["step.script", "codemode"],
  ["step.tasks", "todo_write"],
  ["step.code", "lsp"],
  ["step.readTerminal", "terminal_read"],
  ["step.browser", ...BROWSER_TOOLS.split(" ").map((action) => `browser_${action}`)],
  ["step.design", "design_write", "design_edit", "design_read", "design_screenshot"],
  ["step.commandOutput", "bash_output"],
  ["step.stopTask", "task_stop"],
  ["step.goal", "get_goal", "update_goal"],
  ["step.schedule", "cron_create", "cron_list", "cron_delete"],
  ["step.loop", "loop_wakeup"],
  ["step.worktree", "enter_worktree", "exit_worktree"],
  ["step.toolSearch", "tool_search"],
  ["step.questions", "ask_user_question"],
  ["step.plan", "exit_plan_mode"],
  ["step.showPane", "show_pane"],
  ["step.visual", "show_visual"],
];

/**
 * Turns the rows around, from name to key, once at load. A name listed twice would take the key of
 * its later row.
 */
const TOOL_LABELS = new Map(LABELLED.flatMap(([key, ...names]) => names.map((name) => [name, key] as const)));

/**
 * The prefix is tested first because the names behind "mcp__" are open-ended and cannot be listed.
 * An unknown tool keeps its raw name, so the result is a label even for tools added later.
 */
export function toolLabel(name: string, t: Translate): string {
  const key = name.startsWith("mcp__") ? "step.mcp" : TOOL_LABELS.get(name);
  return key ? t(key) : name;
}
