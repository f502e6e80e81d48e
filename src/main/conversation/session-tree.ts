// Reads the tree of a session's entries into the rows of the tree view.
import type { ToolCallPart } from "@tolvan-ai/ai";
import {
  commandLabel,
  formatReadLineRange,
  type SessionEntry,
  type SessionManager,
  type SessionMessage,
  type TreeNode,
} from "@tolvan-ai/cli";
import type { ReplyEnding, SessionTree, TreeEntry, TreeEntryContent, TreeFilter } from "../../shared/session-tree";
import { unreachable } from "../../shared/unreachable";
import { field, stringField } from "../base/fields";
import { shortPath } from "../base/paths";
import { collapseSpace, cutText, messageText, userWords } from "./message-text";

/**
 * Limits in characters. An ellipsis marks the cut only for commands and arguments, and comes on
 * top of the limit.
 */
const ROW_TEXT = 300;
const ERROR_TEXT = 80;
const COMMAND_TEXT = 50;
const ARGUMENTS_TEXT = 40;

type Calls = ReadonlyMap<string, Pick<ToolCallPart, "name" | "arguments">>;

/**
 * Lists all entries depth first, a parent before its children and siblings in their order. The
 * filter is handed on with the result and leaves no entry out here.
 */
export function readTree(
  manager: Pick<SessionManager, "getCwd" | "getTree" | "getLeafId" | "getCurrentId">,
  { filter, skipSummaryQuestion }: Pick<SessionTree, "filter" | "skipSummaryQuestion">,
): SessionTree {
  const cwd = manager.getCwd();
  // Calls by id, gathered along the walk, because a tool result names its call only by id while
  // its row shows the arguments.
  const calls = new Map<string, ToolCallPart>();
  const entries: TreeEntry[] = [];
  // No recursion: a history is one chain, thousands of entries deep.
  const stack = manager.getTree().toReversed();
  for (let node = stack.pop(); node; node = stack.pop()) {
    const { entry } = node;
    // Must come before the children are visited: a result stands below the reply that made the
    // call, so its call is known by then.
    for (const call of callsOf(entry)) calls.set(call.id, call);
    const content = describe(entry, calls, cwd);
    entries.push({
      ...content,
      id: entry.id,
      parentId: entry.parentId,
      label: node.label ?? null,
      labelAt: labelTime(node),
    });
    // The last one pushed is popped first, so the children go on in reverse to come off in their
    // own order.
    for (const child of node.children.toReversed()) stack.push(child);
  }
  return { entries, leafId: manager.getLeafId(), currentId: manager.getCurrentId(), filter, skipSummaryQuestion };
}

function callsOf(entry: SessionEntry): ToolCallPart[] {
  if (entry.type !== "message" || entry.message.role !== "assistant") return [];
  return entry.message.content.filter((block) => block.type === "toolCall");
}

/**
 * Two modes have other names in the view; the remaining three are the same in both and pass
 * through.
 */
export function treeFilter(mode: "default" | "no-tools" | "user-only" | "labeled-only" | "all"): TreeFilter {
  if (mode === "user-only") return "user";
  return mode === "labeled-only" ? "labeled" : mode;
}

/**
 * Picks what a row shows by the entry's type. A new type of entry needs a case of its own here, as
 * the default is meant never to be reached.
 */
function describe(entry: SessionEntry, calls: Calls, cwd: string): TreeEntryContent {
  switch (entry.type) {
    case "message":
      return describeMessage(entry.message, calls, cwd);
    case "custom_message":
      return {
        kind: "custom-message",
        customType: entry.customType,
        text: rowText(commandLabel(entry) ?? messageText(entry.content)),
      };
    case "compaction":
      return { kind: "compaction", tokensBefore: entry.tokensBefore };
    case "branch_summary":
      return { kind: "branch-summary", text: rowText(entry.summary) };
    case "model_change":
      return { kind: "model", model: entry.modelId };
    case "thinking_level_change":
      return { kind: "thinking", level: entry.thinkingLevel };
    case "custom":
      return { kind: "custom", customType: entry.customType };
    case "context_edit":
      return { kind: "context-edit", omitted: entry.replacement === null, target: entry.targetId };
    case "label":
      return { kind: "label", value: entry.label ?? null };
    case "session_info":
      return { kind: "title", name: entry.name || null };
    case "usage":
      return { kind: "usage" };
    default:
      return unreachable(entry);
  }
}

/**
 * Unlike entry types, roles are not all listed: any other role gives a row that shows only its
 * name.
 */
function describeMessage(message: SessionMessage, calls: Calls, cwd: string): TreeEntryContent {
  switch (message.role) {
    case "user":
      return { kind: "user", text: rowText(askedText(message.content)) };
    case "assistant":
      // A reply made only of tool calls has no text and gives null. An error is collapsed to one
      // line before it is cut to its own, shorter limit.
      return {
        kind: "assistant",
        text: rowText(messageText(message.content)) || null,
        ending: replyEnding(message.stopReason),
        error: message.errorMessage ? rowText(message.errorMessage).slice(0, ERROR_TEXT) : null,
      };
    case "toolResult": {
      const call = calls.get(message.toolCallId);
      // A result whose call was not found still shows which tool it came from.
      return { kind: "tool", call: call ? callText(call.name, call.arguments, cwd) : message.toolName };
    }
    case "bashExecution":
      return { kind: "command", command: rowText(message.command) };
    default:
      return { kind: "message", role: message.role };
  }
}

/**
 * Sums up a call in one line, with the arguments that matter for the tools known here and the
 * start of the JSON for others. The arguments are read as unknown data, so one that is missing or
 * not a string counts as empty.
 */
export function callText(name: string, args: unknown, cwd: string): string {
  const arg = (key: string) => stringField(args, key) ?? "";
  const path = shortPath(arg("path"), cwd);
  switch (name) {
    case "read":
      // An offset of 3 without a limit gives "read: a.ts:3".
      return `read: ${path}${formatReadLineRange(field(args, "offset"), field(args, "limit"))}`;
    case "write":
    case "edit":
      return `${name}: ${path}`;
    case "bash":
    case "powershell":
      return `${name}: ${cutText(rowText(arg("command")), COMMAND_TEXT)}`;
    case "grep":
      // A search without a path is shown as one in the working folder.
      return `grep: /${arg("pattern")}/ in ${path || "."}`;
    case "find":
      return `find: ${arg("pattern")} in ${path || "."}`;
    case "ls":
      return `ls: ${path || "."}`;
    default:
      // JSON.stringify returns undefined for undefined arguments, which leaves nothing after the
      // colon.
      return `${name}: ${cutText(JSON.stringify(args) ?? "", ARGUMENTS_TEXT)}`;
  }
}

/** The entry's whole text as it is stored; null when there is nothing to copy. */
export function entryCopyText(entry: SessionEntry): string | null {
  const text = wholeText(entry);
  // Trimming only tests for blank text; what is returned keeps its spaces and line breaks.
  return text?.trim() ? text : null;
}

/**
 * Undefined for entries that hold no text of their own, such as labels and model changes.
 */
function wholeText(entry: SessionEntry): string | undefined {
  if (entry.type === "custom_message") return messageText(entry.content);
  if (entry.type === "compaction" || entry.type === "branch_summary") return entry.summary;
  if (entry.type !== "message") return undefined;
  const { message } = entry;
  if (message.role === "bashExecution") return message.command;
  // A failed reply often has no text, and then its error is copied; where there is text, the error
  // is left out.
  return messageText(message.content) || (message.role === "assistant" ? message.errorMessage : undefined);
}

/** The user's own words, between the skill that was called and the names of what was attached. */
function askedText(content: unknown): string {
  const { skill, text, files } = userWords(content);
  // Parts that are null or empty drop out with their separator: a skill "review", the words "Fix
  // it" and a file a.ts give "/skill:review · Fix it · a.ts".
  return [skill && `/skill:${skill}`, text, ...files].filter(Boolean).join(" · ");
}

function rowText(text: string): string {
  // White space is collapsed first, so that line breaks and indents do not use up the limit.
  return collapseSpace(text).slice(0, ROW_TEXT);
}

/**
 * Null means a normal end, which includes stopping to call tools and replies without a reason. Any
 * reason not named here, such as "length", counts as failed.
 */
function replyEnding(reason: string | undefined): ReplyEnding {
  if (reason === "aborted") return "stopped";
  return reason === undefined || reason === "stop" || reason === "toolUse" ? null : "failed";
}

function labelTime({ labelTimestamp }: TreeNode): number | null {
  // A missing or unreadable timestamp parses to NaN, which becomes null below.
  const time = Date.parse(labelTimestamp ?? "");
  return Number.isNaN(time) ? null : time;
}
