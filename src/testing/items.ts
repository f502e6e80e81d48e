// Items of a transcript, as short as a test needs to write them. A text is its own id.
import type { ActionsItem, TextItem, ThinkingItem, ToolItem, TranscriptStep, UserItem } from "../shared/transcript";

export function userItem(text: string): UserItem {
  return { kind: "user", id: text, text, images: [], files: [], skill: null, at: 0 };
}

export function textItem(text: string): TextItem {
  return { kind: "text", id: text, text };
}

export function thinkingItem(text: string): ThinkingItem {
  return { kind: "thinking", id: text, text, durationMs: null };
}

export function actionsItem(id: string): ActionsItem {
  const usage = { wallMs: null, models: [], tokens: null, modelMs: null, toolMs: 0, firstTokenMs: null };
  return { kind: "actions", id, entryId: id, at: 0, usage };
}

let tools = 0;

export function toolItem(step: TranscriptStep, other: Partial<ToolItem> = {}): ToolItem {
  const ended = { status: "done", output: "", cut: null, images: [], approval: null, durationMs: null } as const;
  return { kind: "tool", id: `tool${++tools}`, step, startedAt: 0, ...ended, ...other };
}

export function readItem(path: string, other: Partial<ToolItem> = {}): ToolItem {
  return toolItem({ kind: "read", path, lines: null }, { id: path, ...other });
}

export function editItem(path: string, added: number, removed: number, other: Partial<ToolItem> = {}): ToolItem {
  return toolItem({ kind: "edit", path, change: { added, removed, diff: { lines: [], hidden: 0 } } }, other);
}
