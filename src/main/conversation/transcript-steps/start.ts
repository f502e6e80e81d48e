// What a tool call's arguments tell of its step.
import { basename, dirname } from "node:path";
import { formatReadLineRange } from "@tolvan-ai/cli";
import type { DesignAction, StepTask, TranscriptStep } from "../../../shared/transcript";
import { field, listField, numberField, stringField } from "../../base/fields";
import { shortPath } from "../../base/paths";
import { cutText, leadingLine } from "../message-text";
import { browserStep } from "./browser";

const LINE_LIMIT = 200;
const TERMINAL_READ_LINES = 40;
/**
 * The first group is lazy and ends at the earliest double underscore that leaves it at least one
 * character, so "mcp__a__b__c" gives server "a" and tool "b__c". "mcp____x" does not match, as no
 * server name is left.
 */
const MCP_TOOL = /^mcp__(.+?)__(.+)$/s;
/** The arguments that say most about a call, the most telling first. */
const SUMMARY_ARGUMENTS = ["command", "path", "file_path", "pattern", "query", "url", "description"];

export function firstLine(text: string): string {
  // A line of 201 characters comes out as its first 200 and an ellipsis.
  return cutText(leadingLine(text), LINE_LIMIT);
}

/** The step that a tool call shows as when it starts. The arguments are the model's own and may be anything. */
export function startStep(name: string, args: unknown, cwd: string): TranscriptStep {
  const arg = (key: string) => stringField(args, key) ?? "";
  switch (name) {
    case "read":
      return readStep(args, cwd);
    case "write":
      return { kind: "write", path: shortPath(arg("path"), cwd) };
    case "edit":
      return { kind: "edit", path: shortPath(arg("path"), cwd), change: null };
    case "bash":
    case "powershell": {
      const step = { kind: "command", shell: name, command: arg("command"), outcome: null } as const;
      // Only the boolean true counts. Otherwise the property is left out rather than set to false,
      // and endStep may still add it when the result carries an id.
      return field(args, "run_in_background") === true ? { ...step, background: true } : step;
    }
    case "grep":
      return { kind: "search", pattern: arg("pattern") };
    case "find":
      return { kind: "find", pattern: arg("pattern") };
    case "ls":
      // The working directory itself shortens to an empty path, as does a missing one, and both
      // show as ".".
      return { kind: "list", path: shortPath(arg("path"), cwd) || "." };
    case "web_fetch":
      return { kind: "fetch", url: arg("url") };
    case "web_search":
      return { kind: "web-search", query: arg("query") };
    case "codemode":
      return { kind: "script", summary: firstLine(arg("code")) };
    case "todo_write":
      return tasksStep(listField(args, "todos"));
    case "lsp": {
      // A query wins over the file path, even when it is an empty string.
      const subject = stringField(args, "query") ?? shortPath(arg("filePath"), cwd);
      return { kind: "code", operation: arg("operation"), subject };
    }
    case "enter_worktree":
      return { kind: "other", name, summary: firstLine(arg("name")) };
    case "terminal_read": {
      // The number must really be a number: "5" as text falls back to 40.
      const lines = numberField(args, "lines") ?? TERMINAL_READ_LINES;
      return { kind: "terminal-read", tab: stringField(args, "tab") ?? null, lines };
    }
    case "terminal_run":
      return { kind: "terminal-run", tab: stringField(args, "tab") ?? null, command: arg("command") };
    case "design_write":
      return designStep("write", args);
    case "design_edit":
      return designStep("edit", args);
    case "design_read":
      return designStep("read", args);
    case "design_screenshot":
      return designStep("screenshot", args);
    default:
      // Each of the first two gives undefined for a name it does not know, and otherStep takes
      // whatever is left, so a call gets a step under any name.
      return browserStep(name, args) ?? mcpStep(name, args) ?? otherStep(name, args);
  }
}

/** What a call that the model is still writing works on, as far as its arguments tell by now. */
export function callTarget(args: unknown, cwd: string): string {
  const found = summaryArgument(args);
  if (!found) return "";
  // Only the two path arguments are shortened against the working directory. Other values, such as
  // a long command, are cut to one line.
  return found.name === "path" || found.name === "file_path" ? shortPath(found.value, cwd) : firstLine(found.value);
}

function summaryArgument(args: unknown): { name: string; value: string } | undefined {
  for (const name of SUMMARY_ARGUMENTS) {
    const value = stringField(args, name);
    // A blank value is passed over, so { command: " ", url: "\n first" } is summed up by its url.
    // The value goes back untrimmed; firstLine does the tidying.
    if (value?.trim()) return { name, value };
  }
  return undefined;
}

function readStep(args: unknown, cwd: string): TranscriptStep {
  const path = stringField(args, "path") ?? "";
  // Reading a skill file shows as the skill, named after its folder: "/skills/review/Skill.MD"
  // gives "review". The case of the file name does not matter.
  if (basename(path).toLowerCase() === "skill.md") return { kind: "skill", name: basename(dirname(path)) };
  const range = formatReadLineRange(field(args, "offset"), field(args, "limit"));
  // The range comes with one leading character that the row does not need. Offset 10 and limit 20
  // leave "10-29", and an empty range means that no lines are named.
  return { kind: "read", path: shortPath(path, cwd), lines: range === "" ? null : range.slice(1) };
}

function tasksStep(todos: readonly unknown[]): TranscriptStep {
  const tasks = todos.map(toTask);
  const count = (status: StepTask["status"]) => tasks.filter((task) => task.status === status).length;
  return { kind: "tasks", inProgress: count("in-progress"), pending: count("pending"), done: count("done"), tasks };
}

function toTask(todo: unknown): StepTask {
  const text = firstLine(stringField(todo, "content") ?? "");
  const status = field(todo, "status");
  if (status === "in_progress") return { text, status: "in-progress" };
  // An unknown or missing status counts as pending. Even an entry that is no object, such as 7,
  // stays in the list as a pending task with empty text.
  return { text, status: status === "completed" ? "done" : "pending" };
}

function designStep(action: DesignAction, args: unknown): TranscriptStep {
  // Only a read keeps its resource; a write that passes one still gets null.
  const resource = action === "read" ? (stringField(args, "resource") ?? null) : null;
  return { kind: "design", action, name: stringField(args, "name") ?? "", resource };
}

function mcpStep(name: string, args: unknown): TranscriptStep | undefined {
  // A name that does not match makes exec return null, and the empty array then leaves both parts
  // undefined.
  const [, server, tool] = MCP_TOOL.exec(name) ?? [];
  if (!server || !tool) return undefined;
  // Arrays are shut out because Object.entries would list their indexes as argument names. { n: 1,
  // s: "x" } reads n=1 s="x".
  const given = typeof args === "object" && args !== null && !Array.isArray(args) ? Object.entries(args) : [];
  const input = firstLine(given.map(([key, value]) => `${key}=${JSON.stringify(value)}`).join(" "));
  return { kind: "mcp", server, tool, input };
}

function otherStep(name: string, args: unknown): TranscriptStep {
  // The summary is empty when none of the listed arguments holds text.
  return { kind: "other", name, summary: firstLine(summaryArgument(args)?.value ?? "") };
}
