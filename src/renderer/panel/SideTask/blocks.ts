/*
 * Turns the side task's transcript into the rows of its log, in the same order. One pass remembers
 * the latest question and the texts since, so that the closing row can carry both.
 */
import type { NoticeItem, TextItem, ToolItem, TranscriptItem, UserItem } from "../../../shared/transcript";

export type ShownItem = UserItem | TextItem | ToolItem | NoticeItem;

/** Closes a reply, and carries it whole. */
export interface Answer {
  readonly kind: "actions";
  readonly id: string;
  readonly question: string;
  readonly answer: string;
}

export type SideTaskBlock = ShownItem | Answer;

/** The rows of the side task's log. */
export function blocks(items: readonly TranscriptItem[]): SideTaskBlock[] {
  const rows: SideTaskBlock[] = [];
  let question = "";
  let texts: string[] = [];
  for (const item of items) {
    if (item.kind === "user") {
      question = item.text;
      texts = [];
      rows.push(item);
    } else if (item.kind === "text" && item.text.trim() !== "") {
      texts.push(item.text);
      rows.push(item);
    } else if (item.kind === "actions" && texts.length > 0) {
      // Texts "A" and "B" become one answer with a blank line between them. Without any text there
      // is nothing to copy, so no row is added.
      rows.push({ kind: "actions", id: item.id, question, answer: texts.join("\n\n") });
    } else if (item.kind === "tool" || item.kind === "notice") {
      rows.push(item);
    }
  }
  return rows;
}
