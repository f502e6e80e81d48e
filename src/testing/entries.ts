// Messages and branches of a session, as short as a test needs to write them.
import type { AssistantMessage, ToolCallPart, ToolResultMessage, Usage, UserMessage } from "@tolvan-ai/ai";
import type { EntryContent, SessionEntry, SessionMessage } from "@tolvan-ai/cli";

export function used(counts: Partial<Omit<Usage, "cost">> = {}, cost: Partial<Usage["cost"]> = {}): Usage {
  const none = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  return { ...none, totalTokens: 0, ...counts, cost: { ...none, total: 0, ...cost } };
}

export function asked(content: UserMessage["content"], timestamp = 1000): UserMessage {
  return { role: "user", content, timestamp };
}

export function call(id: string, name: string, args: Record<string, unknown> = {}): ToolCallPart {
  return { type: "toolCall", id, name, arguments: args };
}

export function answered(
  content: string | AssistantMessage["content"],
  other: Partial<AssistantMessage> = {},
): AssistantMessage {
  return {
    role: "assistant",
    content: typeof content === "string" ? [{ type: "text", text: content }] : content,
    api: "openai-completions",
    provider: "acme",
    model: "large",
    usage: used({ input: 10, output: 5, totalTokens: 15 }),
    stopReason: "stop",
    timestamp: 2000,
    ...other,
  };
}

export function returned(toolCallId: string, text = "", other: Partial<ToolResultMessage> = {}): ToolResultMessage {
  const content = [{ type: "text" as const, text }];
  return { role: "toolResult", toolCallId, toolName: "tool", content, isError: false, timestamp: 3000, ...other };
}

export function customEntry(customType: string, data?: unknown): EntryContent {
  return { type: "custom", customType, data };
}

export function entryContent(step: SessionMessage | EntryContent): EntryContent {
  return "role" in step ? { type: "message", message: step } : step;
}

/** A chain of entries with the ids "e0", "e1" and so on, written one second after the other from the epoch. */
export function branchOf(...steps: (SessionMessage | EntryContent)[]): SessionEntry[] {
  return steps.map((step, index) => ({
    ...entryContent(step),
    id: `e${index}`,
    parentId: index === 0 ? null : `e${index - 1}`,
    timestamp: new Date(index * 1000).toISOString(),
  }));
}
