// Shows what the user is about to allow as the computer will read it.

/**
 * Marks that turn the direction of text make it read otherwise than it runs, and control characters and others do not
 * show at all. Some scripts and emoji need a few of them; after a plain letter these only make another name of it.
 */
const HIDDEN =
  /(?:(?![\t\n]|\r\n|(?<=\P{ASCII})(?:\p{Join_C}|\ufe0e|\ufe0f))[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}\p{Default_Ignorable_Code_Point}\u2800\ufff9-\ufffb])+/gu;
/** Unlike common ones alone, these fill lines, and push what follows out of sight. A Chinese paragraph begins with two. */
const WIDE_GAP = /(?:[^\S \t\n\r][ \t]*){5,}/g;
/** One of these can be as wide as twenty letters, so that a few hundred do the same. */
const BROAD = /[\u2e3a\u2e3b\ufdfd\u{12000}-\u{1254f}]+/gu;
const EMPTY_LINES = /(?:\n[^\S\n]*){7,}/g;
const BLANKS_OF_PATH = /(?:[\t\n\r]|(?<=^|\s)\s|\s$)+/g;
/** Hebrew, Arabic and the like. The numbers and signs after such a word would stand before it: "mv א 1" as "mv 1 א". */
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]+/gu;
const LEFT_TO_RIGHT_MARK = "\u200e";

export function revealed(text: string): string {
  return text.replace(HIDDEN, codes).replace(WIDE_GAP, codes).replace(BROAD, codes);
}

/**
 * Of a command, also the empty lines that would push its end out of sight. A diff numbers them. Its words stand in the
 * order in which it has them.
 */
export function revealedCommand(command: string): string {
  return inOrder(revealed(command).replace(EMPTY_LINES, codes));
}

/** Of a path or a name, also the blanks that would push its end out of sight, or make two lines of it. */
export function revealedPath(path: string): string {
  return inOrder(revealed(path).replace(BLANKS_OF_PATH, codes));
}

function inOrder(text: string): string {
  return text.replace(FROM_THE_RIGHT, (word) => word + LEFT_TO_RIGHT_MARK);
}

function codes(signs: string): string {
  return signs.replace(/(.)\1*/gsu, (same, sign: string) => {
    const count = same.length / sign.length;
    return `\\u${(sign.codePointAt(0) ?? 0).toString(16).padStart(4, "0")}${count > 1 ? `{${count}}` : ""}`;
  });
}
