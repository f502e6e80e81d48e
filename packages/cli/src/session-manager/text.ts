// The user's messages, apart from what was sent with them.

import { isRecord } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import { parseSkillBlock } from "../api/skill-block";
import { type AttachedFile, withoutFiles } from "../shared/attached-files";
import type { SessionEntry } from "./entries";

/** The messages with which a goal and the runs of a loop begin. */
const OF_COMMANDS = ["goal", "loop-prompt"];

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
  if (entry.type !== "custom_message" || !entry.display || !OF_COMMANDS.includes(entry.customType)) return "";
  return commandLabel(entry) ?? textOf(entry.content);
}

/** What the user reads in place of such a message, whose content is worded for the model. */
export function commandLabel({ customType, details }: { customType: string; details?: unknown }): string | undefined {
  const label = OF_COMMANDS.includes(customType) && isRecord(details) && details["label"];
  return typeof label === "string" ? label : undefined;
}
