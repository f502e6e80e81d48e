// How each entry of a session shows in the exported page.
import type { AssistantMessage, ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import { isRecord } from "@tolvan-ai/base";
import type { MessageContent, SessionMessage } from "../api/messages";
import type { SessionEntry } from "../session-manager";
import { escapeHtml, type Markdown } from "./markup";

export interface EntryView {
  /** What the page's filters go by; a "note" shows only among all entries. */
  readonly kind: "user" | "reply" | "tool" | "note";
  readonly title: string;
  readonly html: string;
}

const plain = (text: string) => `<div class="plain">${escapeHtml(text)}</div>`;
const code = (text: string) => `<pre>${escapeHtml(text)}</pre>`;
const note = (title: string, html = ""): EntryView => ({ kind: "note", title, html });

function folded(summary: string, html: string, className = ""): string {
  const line = summary.trim().replace(/\n.*/s, " …").slice(0, 200);
  return `<details class="${className}"><summary>${escapeHtml(line)}</summary>${html}</details>`;
}

function contentHtml(content: MessageContent, text: (text: string) => string): string {
  if (typeof content === "string") return text(content);
  const parts = content.map((part) =>
    part.type === "image"
      ? `<img alt="Image" src="${escapeHtml(`data:${part.mimeType};base64,${part.data}`)}">`
      : text(part.text ?? ""),
  );
  return parts.join("");
}

function callHtml({ name, arguments: args }: ToolCallPart): string {
  const subject = Object.values(args).find((value) => typeof value === "string") ?? "";
  const lines = Object.entries(args).map(
    ([key, value]) => `${key}: ${typeof value === "string" ? value : JSON.stringify(value, null, 2)}`,
  );
  return folded(`${name} ${subject}`, code(lines.join("\n")), "call");
}

function replyView({ content, model, errorMessage }: AssistantMessage, markdown: Markdown): EntryView {
  const parts = content.map((part) => {
    if (part.type === "toolCall") return callHtml(part);
    return part.type === "thinking" ? folded("Thinking", markdown(part.thinking)) : markdown(part.text ?? "");
  });
  if (errorMessage) parts.push(`<p class="failed">${escapeHtml(errorMessage)}</p>`);
  const speaks = errorMessage || content.some((part) => part.type === "text");
  return { kind: speaks ? "reply" : "tool", title: model, html: parts.join("") };
}

function patchHtml(patch: string): string {
  const classes: Record<string, string> = { "+": "added", "-": "removed" };
  const lines = patch
    .split("\n")
    .map((line) => `<span class="${classes[line.charAt(0)] ?? ""}">${escapeHtml(line)}</span>`);
  return `<pre>${lines.join("\n")}</pre>`;
}

function resultView({ toolName, content, details, isError }: ToolResultMessage): EntryView {
  const patch = isRecord(details) && typeof details["patch"] === "string" ? patchHtml(details["patch"]) : "";
  const summary = content.find((part) => part.type === "text")?.text || "Result";
  const title = isError ? `${toolName} failed` : toolName;
  return { kind: "tool", title, html: folded(summary, contentHtml(content, code) + patch) };
}

function messageView(message: SessionMessage, markdown: Markdown): EntryView {
  switch (message.role) {
    case "user":
      return { kind: "user", title: "You", html: contentHtml(message.content, plain) };
    case "assistant":
      return replyView(message, markdown);
    case "toolResult":
      return resultView(message);
    case "custom":
      return {
        kind: message.display ? "reply" : "note",
        title: message.customType,
        html: contentHtml(message.content, markdown),
      };
    case "bashExecution":
      return { kind: "tool", title: "Command", html: folded(message.command, code(message.output)) };
    default:
      return note("System message");
  }
}

export function entryView(entry: SessionEntry, markdown: Markdown): EntryView {
  switch (entry.type) {
    case "message":
      return messageView(entry.message, markdown);
    case "custom_message":
      return messageView({ ...entry, role: "custom", timestamp: 0 }, markdown);
    case "compaction":
      return { kind: "reply", title: "Context compacted", html: folded("Summary", markdown(entry.summary)) };
    case "branch_summary":
      return { kind: "reply", title: "Branch left", html: folded("Summary", markdown(entry.summary)) };
    case "custom":
      return note(entry.customType, folded("Data", code(JSON.stringify(entry.data ?? null, null, 2))));
    case "model_change":
      return note(`Model: ${entry.provider}/${entry.modelId}`);
    case "thinking_level_change":
      return note(`Thinking: ${entry.thinkingLevel}`);
    case "context_edit":
      return note("Context edited");
    case "label":
      return note(entry.label ? `Label: ${entry.label}` : "Label removed");
    case "session_info":
      return note(`Named: ${entry.name}`);
    case "usage":
      return note(`Other request to ${entry.provider}/${entry.model}`);
  }
}
