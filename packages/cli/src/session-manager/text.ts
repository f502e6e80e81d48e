// What the user has said, as the entries of a session hold it.

import { isRecord } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import { parseSkillBlock } from "../api/skill-block";
import { type AttachedFile, withoutFiles } from "../shared/attached-files";
import type { SessionEntry } from "./entries";

/** What the user typed or chose in answer to a question, or said about what they denied. */
export const ANSWER_ENTRY = "tolvan.answer";

export interface UserWords {
  readonly text: string;
  readonly files: AttachedFile[];
  readonly skill: string | null;
}

/** Splits a user's message into what was typed, the files that were attached and the skill that was called. */
export function splitUserMessage(message: string): UserWords {
  const skill = parseSkillBlock(message);
  const { text, files } = withoutFiles(skill ? (skill.userMessage ?? "") : message);
  return { text: text.trim(), files, skill: skill?.name ?? null };
}

/**
 * What the user typed or chose, and nothing that a model wrote. A goal and a loop of theirs name it in their messages.
 * Empty for most entries.
 */
export function saidByUser(entry: SessionEntry): string {
  if (entry.type === "message") return entry.message.role === "user" ? textOf(entry.message.content) : "";
  if (entry.type === "custom") return entry.customType === ANSWER_ENTRY ? String(entry.data) : "";
  const words = entry.type === "custom_message" && isRecord(entry.details) && entry.details["userWords"];
  return typeof words === "string" ? words : "";
}

/**
 * The words by which an entry can title its session: what the user typed, or the goal or loop that a command of theirs
 * began. Empty for any other entry.
 */
export function titleWords(entry: SessionEntry): string {
  if (entry.type === "message") {
    return entry.message.role === "user" ? splitUserMessage(textOf(entry.message.content)).text : "";
  }
  if (entry.type !== "custom_message" || !entry.display) return "";
  if (entry.customType === "goal") return textOf(entry.content);
  const label = entry.customType === "loop-prompt" && isRecord(entry.details) && entry.details["label"];
  return typeof label === "string" ? label : "";
}
