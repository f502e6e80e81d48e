// What the user typed, for a session's title.
import { type MessageContent, textOf } from "../api/messages";
import { parseSkillBlock } from "../resources/skill-block";

/** Without the text of a skill and without attached files. */
export function ownWords(content: MessageContent): string {
  const text = textOf(content);
  const skill = parseSkillBlock(text);
  const typed = skill ? (skill.userMessage ?? "") : text;
  return typed.replace(/<file name="[^"]*">.*?<\/file>\n?/gs, "").trim();
}
