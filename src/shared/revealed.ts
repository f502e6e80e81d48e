// Shows what the user is about to allow as the computer will read it.

const HIDDEN =
  /(?![\t\n]|\r\n|(?<=\P{ASCII})(?:\p{Join_C}|\ufe0e|\ufe0f))[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}\p{Default_Ignorable_Code_Point}\u2800\ufff9-\ufffb]/gu;
/** In a path, enough blanks would push its end out of sight, and a line break would make two of it. */
const BLANKS_OF_PATH = /[\t\n\r]|(?<=^|\s)\s|\s$/g;

/**
 * Marks that turn the direction of text make it read otherwise than it runs, and control characters and others do not
 * show at all. Some scripts and emoji need a few of them; after a plain letter these only make another name of it.
 */
export function revealed(text: string): string {
  return text.replace(HIDDEN, codeOf);
}

export function revealedPath(path: string): string {
  return revealed(path).replace(BLANKS_OF_PATH, codeOf);
}

function codeOf(sign: string): string {
  return `\\u${(sign.codePointAt(0) ?? 0).toString(16).padStart(4, "0")}`;
}
