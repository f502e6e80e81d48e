// From a branch of entries to what the model reads, and how many tokens that is.
import type { Message, Usage } from "@tolvan-ai/ai";
import { isRecord } from "@tolvan-ai/base";
import type { CustomMessage, MessageContent, SessionMessage } from "../api/messages";
import type { EntryOf, SessionEntry } from "../session-manager";

export interface ContextItem {
  readonly entryId: string;
  readonly message: Message;
}

export interface BranchContext {
  /** The last compaction's summary; it stands for everything before the items. */
  readonly summary: string | undefined;
  readonly items: readonly ContextItem[];
}

const CHARACTERS_PER_TOKEN = 4;
const IMAGE_TOKENS = 1_500;

export function customMessageOf(entry: EntryOf<"custom_message">): CustomMessage {
  const { customType, content, display, details } = entry;
  const timestamp = Date.parse(entry.timestamp);
  return { role: "custom", customType, content, display, ...(details === undefined ? {} : { details }), timestamp };
}

export function sessionMessageOf(entry: SessionEntry): SessionMessage | undefined {
  if (entry.type === "message") return entry.message;
  return entry.type === "custom_message" ? customMessageOf(entry) : undefined;
}

export function userMessage(content: MessageContent, timestamp = 0): Message {
  return { role: "user", content, timestamp };
}

/** The user's own goal or loop comes as a message of the application. */
export function carriesWords({ details }: { details?: unknown }): boolean {
  return isRecord(details) && typeof details["userWords"] === "string";
}

/** What the application says in the user's role. Models are told so in its text, readers of a transcript by its label. */
function note(content: MessageContent, timestamp?: number, isAboutTools = false): Message {
  const marked = { ...userMessage(content, timestamp), isNote: true, isAboutTools };
  return marked;
}

export function isNote(message: Message): boolean {
  return "isNote" in message;
}

/** What tools there are says nothing of the work, and the model that does it is told again after a compaction. */
export function isAboutTools(message: Message): boolean {
  return "isAboutTools" in message && message.isAboutTools === true;
}

function forModel(message: SessionMessage | null | undefined): Message | undefined {
  switch (message?.role) {
    case "user":
    case "toolResult":
      return message;
    case "assistant":
      return message.stopReason === "error" ? undefined : message;
    case "custom": {
      const { content, timestamp, details } = message;
      if (carriesWords(message)) return userMessage(content, timestamp);
      return note(content, timestamp, isRecord(details) && "keys" in details);
    }
    case "bashExecution": {
      const { command, output, exitCode, timestamp } = message;
      return userMessage(`I ran \`${command}\` (exit code ${exitCode ?? "unknown"}):\n${output}`, timestamp);
    }
    default:
      return undefined;
  }
}

export function contextItems(entries: readonly SessionEntry[]): ContextItem[] {
  const edits = new Map<string, SessionMessage | null>();
  for (const entry of entries) if (entry.type === "context_edit") edits.set(entry.targetId, entry.replacement);
  const read = (entry: SessionEntry) => {
    if (edits.has(entry.id)) return forModel(edits.get(entry.id));
    if (entry.type !== "branch_summary") return forModel(sessionMessageOf(entry));
    return note(`We tried another direction and came back here. Its summary:\n\n${entry.summary}`);
  };
  return entries.flatMap((entry) => {
    const message = read(entry);
    return message ? [{ entryId: entry.id, message }] : [];
  });
}

export function branchContext(branch: readonly SessionEntry[]): BranchContext {
  const at = branch.findLastIndex((entry) => entry.type === "compaction");
  const compaction = branch[at];
  if (compaction?.type !== "compaction") return { summary: undefined, items: contextItems(branch) };
  const kept = branch.findLastIndex((entry) => entry.id === compaction.firstKeptEntryId);
  return { summary: compaction.summary, items: contextItems(branch.slice(kept === -1 ? at : kept)) };
}

export function modelMessages({ summary, items }: BranchContext): Message[] {
  const messages = items.map((item) => item.message);
  if (summary === undefined) return messages;
  const lead = "The earlier part of our conversation was replaced by this summary. Go on from where it leaves off.";
  return [note(`${lead}\n\n<summary>\n${summary}\n</summary>`), ...messages];
}

export function estimateTokens({ content }: Message): number {
  if (typeof content === "string") return Math.ceil(content.length / CHARACTERS_PER_TOKEN);
  let characters = 0;
  for (const part of content) {
    if (part.type === "text") characters += part.text.length;
    else if (part.type === "thinking") characters += part.thinking.length;
    else if (part.type === "toolCall") characters += part.name.length + JSON.stringify(part.arguments).length;
    else characters += IMAGE_TOKENS * CHARACTERS_PER_TOKEN;
  }
  return Math.ceil(characters / CHARACTERS_PER_TOKEN);
}

export function estimateAll(messages: readonly Message[]): number {
  return messages.reduce((sum, message) => sum + estimateTokens(message), 0);
}

function reportedTokens(entry: SessionEntry): number {
  if (entry.type !== "message" || entry.message.role !== "assistant") return 0;
  const { stopReason, usage } = entry.message;
  return stopReason === "error" || stopReason === "aborted" ? 0 : usage.totalTokens;
}

/** The last reply's total and an estimate of what follows it. Unknown between a compaction and the next reply. */
export function contextTokens(branch: readonly SessionEntry[]): number | undefined {
  const at = branch.findLastIndex((entry) => entry.type === "compaction" || reportedTokens(entry) > 0);
  const known = branch[at];
  const following = contextItems(branch.slice(at + 1)).map((item) => item.message);
  if (known?.type !== "compaction") return (known ? reportedTokens(known) : 0) + estimateAll(following);
  // Some endpoints never report tokens; there an estimate has to do.
  const replied = following.some((message) => message.role === "assistant");
  return replied ? estimateAll(modelMessages(branchContext(branch))) : undefined;
}

/** As `contextTokens`, but only where a provider has counted: then the system prompt and the tools are in it too. */
export function measuredTokens(branch: readonly SessionEntry[]): number | undefined {
  const known = branch.findLast((entry) => entry.type === "compaction" || reportedTokens(entry) > 0);
  return known?.type === "message" ? contextTokens(branch) : undefined;
}

/** Whether the user has stopped the last run, and nothing has run since. */
export function wasStopped(branch: readonly SessionEntry[]): boolean {
  const last = branch.findLast((entry) => entry.type === "message" && entry.message.role !== "toolResult");
  return last?.type === "message" && last.message.role === "assistant" && last.message.stopReason === "aborted";
}

export function usageOf(entry: SessionEntry): Usage | undefined {
  const holder = entry.type === "message" ? entry.message : entry;
  return "usage" in holder ? holder.usage : undefined;
}
