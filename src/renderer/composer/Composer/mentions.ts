// What stands before the caret and can be completed, and the edit that a picked suggestion makes.
import { type CompletionHit, fileMention } from "../../../shared/files";
import { optionName, type RankedCommand } from "../commands";

export interface TextEdit {
  readonly text: string;
  readonly caret: number;
}

export interface CompletionTrigger {
  readonly kind: "command" | "file";
  readonly query: string;
  /** Where its "/" or "@" stands. */
  readonly start: number;
}

export type CompletionOption = RankedCommand | { readonly kind: "file"; readonly hit: CompletionHit };

export function findTrigger({ text, caret }: TextEdit): CompletionTrigger | null {
  // A path with blanks stands in quotes, and goes on to the caret while those are open.
  const quoted = /(?<=^|\s)@"([^"\n]*)$/.exec(text.slice(0, caret));
  if (quoted) return { kind: "file", query: quoted[1] ?? "", start: quoted.index };
  let start = Math.min(caret, text.length);
  while (/\S/.test(text.charAt(start - 1))) start--;
  const word = text.slice(start, caret);
  if (start === 0 && word.startsWith("/")) return { kind: "command", query: word.slice(1), start };
  return word.startsWith("@") ? { kind: "file", query: word.slice(1), start } : null;
}

/** Chinese and Japanese set no blanks between words: what follows the caret there is the sentence, and stays. */
const REST_OF_WORD = /^[^\s\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\u3000-\u303f\uff00-\uffef]*/u;
const BLANKS = /^[^\S\n]+/;

/** Replaces the whole word under the caret. */
export function apply({ text, caret }: TextEdit, trigger: CompletionTrigger, option: CompletionOption): TextEdit {
  const before = text.slice(0, trigger.start) + completed(option);
  const rest = text.slice(caret).replace(REST_OF_WORD, "");
  // A folder gets no blank of its own, so the one before the next word must stay.
  const whole = before + (before.endsWith(" ") ? rest.replace(BLANKS, "") : rest);
  // Inside a folder's quotes, the completion goes on with its entries.
  return { text: whole, caret: before.length - (before.endsWith('"') ? 1 : 0) };
}

function completed(option: CompletionOption): string {
  if (option.kind === "command") return `/${optionName(option.option)} `;
  const { path, folder } = option.hit;
  return `${fileMention(path)}${folder ? "" : " "}`;
}
