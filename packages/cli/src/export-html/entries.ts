// How each entry of a session shows in the exported page.
import type { AssistantMessage, ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import { isRecord, readableJson, type SentenceKey } from "@tolvan-ai/base";
import type { MessageContent, SessionMessage } from "../api/messages";
import type { SessionEntry } from "../session-manager";
import { escapeHtml, type Markdown } from "./markup";

/**
 * One entry as the page shows it. `title` is plain text, which is escaped where the page is put
 * together; `html` goes into the page unchanged, so whatever fills it must have escaped the
 * session's text already.
 */
export interface EntryView {
  /** What the page's filters go by; a "note" shows only among all entries. */
  readonly kind: "user" | "reply" | "tool" | "note";
  readonly title: string;
  readonly html: string;
}

/** The page's own words. */
export type Words = (key: SentenceKey, values?: Readonly<Record<string, string | number>>) => string;

/** What the entries' text is put into. */
export interface Wording {
  readonly markdown: Markdown;
  readonly words: Words;
}

const plain = (text: string) => `<div class="plain">${escapeHtml(text)}</div>`;
const code = (text: string) => `<pre>${escapeHtml(text)}</pre>`;
const note = (title: string, html = ""): EntryView => ({ kind: "note", title, html });

/**
 * Makes a block that opens on a click, with the first line of `summary` as its heading: "ls\npwd"
 * shows as "ls …". Trimming comes first, or a leading line break would leave only the dots. The
 * cut to 200 characters comes before the escaping, which could else be cut in the middle of a
 * character reference. `html` must be markup already.
 */
function folded(summary: string, html: string, className = ""): string {
  const line = summary.trim().replace(/\n.*/s, " …").slice(0, 200);
  return `<details class="${className}"><summary>${escapeHtml(line)}</summary>${html}</details>`;
}

/**
 * The caller chooses through `text` how words are shown: plain for the user, preformatted for a
 * tool's result, Markdown for a custom message. What `text` returns is not escaped again. An image
 * is embedded as a data address, the one source of images that the page's policy admits.
 */
function contentHtml(content: MessageContent, text: (text: string) => string, words: Words): string {
  if (typeof content === "string") return text(content);
  const parts = content.map((part) =>
    part.type === "image"
      ? `<img alt="${escapeHtml(words("exported.image"))}" src="${escapeHtml(`data:${part.mimeType};base64,${part.data}`)}">`
      : text(part.text ?? ""),
  );
  return parts.join("");
}

function callHtml({ name, arguments: args }: ToolCallPart): string {
  // The first argument that is a string stands for the call in its heading: a tool "read" with {
  // limit: 5, path: "a.ts" } gives "read a.ts". Without one, only the name is left, since `folded`
  // trims the space.
  const subject = Object.values(args).find((value) => typeof value === "string") ?? "";
  // Strings are written as they are, so that their line breaks stay line breaks instead of turning
  // into "\n" within JSON.
  const lines = Object.entries(args).map(
    ([key, value]) => `${key}: ${typeof value === "string" ? value : readableJson(value)}`,
  );
  return folded(`${name} ${subject}`, code(lines.join("\n")), "call");
}

function replyView({ content, model, errorMessage }: AssistantMessage, { markdown, words }: Wording): EntryView {
  const parts = content.map((part) => {
    if (part.type === "toolCall") return callHtml(part);
    return part.type === "thinking"
      ? folded(words("exported.thinking"), markdown(part.thinking))
      : markdown(part.text ?? "");
  });
  // The error comes last, after whatever had arrived before the request failed.
  if (errorMessage) parts.push(`<p class="failed">${escapeHtml(errorMessage)}</p>`);
  // A message of only thinking and tool calls is filed under "tool". Text or an error makes it a
  // reply, so that a failure is filed with the replies even when nothing was said.
  const speaks = errorMessage || content.some((part) => part.type === "text");
  return { kind: speaks ? "reply" : "tool", title: model, html: parts.join("") };
}

/**
 * The first character of a line decides its class: "+a" is added, "-a" is removed, and the rest,
 * empty lines included, get an empty class.
 */
function patchHtml(patch: string): string {
  const classes: Record<string, string> = { "+": "added", "-": "removed" };
  const lines = patch
    .split("\n")
    .map((line) => `<span class="${classes[line.charAt(0)] ?? ""}">${escapeHtml(line)}</span>`);
  return `<pre>${lines.join("\n")}</pre>`;
}

function resultView({ toolName, content, details, isError }: ToolResultMessage, words: Words): EntryView {
  // The details have no fixed shape here, so a patch is shown only where there is one and it is a
  // string.
  const patch = isRecord(details) && typeof details["patch"] === "string" ? patchHtml(details["patch"]) : "";
  // An empty text falls back to the general word too, which `??` would not do; the fold would else
  // have no heading to click.
  const summary = content.find((part) => part.type === "text")?.text || words("exported.result");
  const title = isError ? words("exported.failed", { tool: toolName }) : toolName;
  return { kind: "tool", title, html: folded(summary, contentHtml(content, code, words) + patch) };
}

function messageView(message: SessionMessage, wording: Wording): EntryView {
  const { markdown, words } = wording;
  switch (message.role) {
    case "user":
      return { kind: "user", title: words("exported.user"), html: contentHtml(message.content, plain, words) };
    case "assistant":
      return replyView(message, wording);
    case "toolResult":
      return resultView(message, words);
    case "custom":
      return {
        kind: message.display ? "reply" : "note",
        title: message.customType,
        html: contentHtml(message.content, markdown, words),
      };
    case "bashExecution":
      return { kind: "tool", title: words("exported.command"), html: folded(message.command, code(message.output)) };
    default:
      // Other roles show that they are there, but not what they say.
      return note(words("exported.system"));
  }
}

/**
 * Every case returns and there is no default, so under strict null checks the compiler reports a
 * new type of entry that has no case here.
 */
export function entryView(entry: SessionEntry, wording: Wording): EntryView {
  const { markdown, words } = wording;
  const summary = (title: SentenceKey, text: string): EntryView => ({
    kind: "reply",
    title: words(title),
    html: folded(words("exported.summary"), markdown(text)),
  });
  switch (entry.type) {
    case "message":
      return messageView(entry.message, wording);
    case "custom_message":
      // The entry itself carries the message's fields. `role` and `timestamp` follow the spread so
      // that they replace its own; the zero is never seen, because the page takes the time from
      // the entry.
      return messageView({ ...entry, role: "custom", timestamp: 0 }, wording);
    case "compaction":
      return summary("exported.compacted", entry.summary);
    case "branch_summary":
      return summary("exported.branchLeft", entry.summary);
    case "custom":
      // JSON has no undefined, so an entry without data is shown as null.
      return note(entry.customType, folded(words("exported.data"), code(readableJson(entry.data ?? null))));
    case "model_change":
      return note(words("exported.model", { model: `${entry.provider}/${entry.modelId}` }));
    case "thinking_level_change":
      return note(words("exported.thinkingLevel", { level: entry.thinkingLevel }));
    case "context_edit":
      return note(words("exported.contextEdited"));
    case "label":
      return note(entry.label ? words("exported.label", { label: entry.label }) : words("exported.labelRemoved"));
    case "session_info":
      return note(words("exported.named", { name: entry.name }));
    case "usage":
      return note(words("exported.request", { model: `${entry.provider}/${entry.model}` }));
  }
}
