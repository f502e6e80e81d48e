// Where the parser has no option to make it stop, a character is put into the source and taken out of the tree again.

/** White space, so it ends an address; but no blank, so it ends the marks at a line's start. Nobody writes it. */
export const STOP = "\u1680";

const BLOCK_MARK = String.raw`>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])|\[\^[^\s\]]{1,999}\]:`;
/** Every line pays for each list and quote that is open. A rule of many dashes opens none. */
const TOO_DEEP = String.raw`^(?![-* \t]*$)(?:[ \t]|${BLOCK_MARK}){64}[ \t]*(?=${BLOCK_MARK})|^(?=[-* \t]{200})[ \t]*[-*]`;
/** The rule under a table's head, which says how many cells each row has. */
const TOO_WIDE = String.raw`^[ \t>|]*(?::?-+:?[ \t]*\|[ \t]*){64}`;
/** At each mark in an address, the parser looks whether only marks follow. */
const MANY_MARKS = String.raw`(?:[!"')*,.:;?_~\]]|&[a-z]{1,32};){16}`;
/** Chinese has no blank between an address and the rest of its sentence. A path may hold Chinese words, a host seldom. */
const SENTENCE = String.raw`[，。．、；：！？（）【】《》〈〉「」『』“”‘’…—～]|[\u4e00-\u9fff](?<=(?:[*,;!]|(?://|www\.)[\w.:-]{0,255}\w).)`;
/** An address in code or in a link is stopped inside: behind the marks that follow, a stop would keep them from opening. */
const CLOSING = String.raw`\x60|\]\(|\)(?<=\]\([^\s()]{1,999}(?:\([^\s()]{0,99})?\))`;
const ADDRESS = String.raw`(?:https?://|www\.)(?:(?!${MANY_MARKS}|${SENTENCE}|${CLOSING})\S)*`;
const DOLLARS_AND_WORDS = String.raw`(?:[ \t]|${BLOCK_MARK})*(?=\$\$+[ \t]*[^\s$][^$\n]*$)`;
/** Dollars with words behind them would open a formula that loses these words and takes in the rest of the text. */
const FORMULA_WITH_WORDS = `^${DOLLARS_AND_WORDS}`;
/** So would those that end it on a line of their own. */
const FORMULA_END = String.raw`^[ \t>]*(?=\$\$+[ \t]*$)(?<=^${DOLLARS_AND_WORDS}\$+[^$\n]+(?:\n(?![ \t>]*$)^[^$\n]*)+)`;
const STOPPED = new RegExp(`${TOO_DEEP}|${TOO_WIDE}|${FORMULA_WITH_WORDS}|${FORMULA_END}|(${ADDRESS})`, "gim");

export interface Stopped {
  readonly text: string;
  /** Where an offset of `text` lies in the source. */
  readonly inSource: (offset: number) => number;
}

export function withStops(source: string): Stopped {
  const stops: number[] = [];
  const text = source.replace(STOPPED, (match, address: string | undefined, at: number) => {
    if (address && !/\S/.test(source.charAt(at + match.length))) return match;
    stops.push(at + match.length + stops.length);
    return match + STOP;
  });
  function inSource(offset: number): number {
    let [low, high] = [0, stops.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((stops[middle] ?? offset) < offset) low = middle + 1;
      else high = middle;
    }
    return offset - low;
  }
  return { text, inSource };
}
