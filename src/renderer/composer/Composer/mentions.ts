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

/** Chinese and Japanese set no blanks: an "@" stands right behind a word, and the sentence right behind a path. */
const UNSPACED = String.raw`\p{Script=Han}\u3000-\u30ff\uff00-\uffef`;
const QUOTED = new RegExp(`(?<=^|[\\s${UNSPACED}])@"([^"\\n]*)$`, "u");
const SENTENCE_BEFORE = new RegExp(`^(?!@).*[${UNSPACED}](?=@)`, "u");

export function findTrigger({ text, caret }: TextEdit): CompletionTrigger | null {
  // A path with blanks stands in quotes, and goes on to the caret while those are open.
  const quoted = QUOTED.exec(text.slice(0, caret));
  if (quoted) return { kind: "file", query: quoted[1] ?? "", start: quoted.index };
  let start = Math.min(caret, text.length);
  while (/\S/.test(text.charAt(start - 1))) start--;
  const word = text.slice(start, caret);
  if (start === 0 && word.startsWith("/")) return { kind: "command", query: word.slice(1), start };
  const at = SENTENCE_BEFORE.exec(word)?.[0].length ?? 0;
  return word.charAt(at) === "@" ? { kind: "file", query: word.slice(at + 1), start: start + at } : null;
}

const REST_OF_WORD = new RegExp(`^[^\\s${UNSPACED}]*`, "u");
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
