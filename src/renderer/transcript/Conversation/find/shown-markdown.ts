// What an item's Markdown shows. Parsing a whole long conversation takes seconds, so only what may match is parsed.
import { plainText } from "../../../content/Markdown";

/** What can stand inside a word and not show. */
const SILENT = /\]\([^()\n]*\)|\]\[[^[\]\n]*\]|[*_~`$\\[\]]/g;
/** It may stand for any letter. */
const ENTITY = /&(?!(?:lt|gt|amp|quot|nbsp);)#?\w+;/;

const parsed = new WeakMap<object, string>();

/** Empty where a look at the source tells that `query` is not there. */
export function shownMarkdown(item: object, source: string, query: string): string {
  const known = parsed.get(item);
  if (known !== undefined) return known;
  if (!mayShow(source, query)) return "";
  const text = plainText(source);
  parsed.set(item, text);
  return text;
}

function mayShow(source: string, query: string): boolean {
  const written = source.toLowerCase();
  const closedUp = written.replace(SILENT, "");
  // Digits apart, for a footnote's mark is a number that the source need not hold.
  const words = query.toLowerCase().match(/\p{L}+|\p{N}{2,}/gu) ?? [];
  return words.every((word) => written.includes(word) || closedUp.includes(word)) || ENTITY.test(source);
}
