// What the user typed, for a session's title.

import { type MessageContent, textOf } from "../api/messages";
import { parseSkillBlock } from "../api/skill-block";
import { withoutFiles } from "../shared/attached-files";

export interface UserWords {
  readonly text: string;
  /** The names of the attached files. */
  readonly files: string[];
  readonly skill: string | null;
}

/** Splits a user's message into what was typed, the files that were attached and the skill that was called. */
export function splitUserMessage(message: string): UserWords {
  const skill = parseSkillBlock(message);
  const { text, files } = withoutFiles(skill ? (skill.userMessage ?? "") : message);
  return { text: text.trim(), files, skill: skill?.name ?? null };
}

/** What the user typed, without the text of a skill and without attached files. */
export function ownWords(content: MessageContent): string {
  return splitUserMessage(textOf(content)).text;
}
