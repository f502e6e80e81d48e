// What the user typed, for a session's title.

import { isRecord } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import { parseSkillBlock } from "../api/skill-block";
import { type AttachedFile, withoutFiles } from "../shared/attached-files";
import type { SessionEntry } from "./entries";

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
