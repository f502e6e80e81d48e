// How the files that a user attaches stand in the text of a message.

const IMAGE_BLOCK = /<file name="([^"]*)"><\/file>\n?/g;
const OPENING = /<file name="([^"]*)">\n/;
/** Earlier versions let a file hold "</file>" wherever no whole block could end. */
const CLOSING = /\n<\/file>(?:\n(?=\n)|\n?$)/;

export interface AttachedFile {
  readonly name: string;
  /** Absent for an image. */
  readonly text?: string;
}

/** The block for one attached file. An image has no `text`: it travels beside the message and is only named here. */
export function fileBlock(name: string, text?: string): string {
  // Behind its block's end, a file would go on in the user's words: to a model, any "</file>" looks like that end.
  const body = text === undefined ? "" : `\n${text.replace(/<(\\*\/\s*file\b)/gi, "<\\$1")}\n`;
  return `<file name="${name.replaceAll('"', "'").replace(/[\r\n]+/g, " ")}">${body}</file>`;
}

/** Where the first attached file begins in a message; -1 without one. */
export function firstFileAt(message: string): number {
  return message.search(/^<file name="[^"]*">/m);
}

/** Takes the attached files out of a message, and gives them beside what is left. */
export function withoutFiles(message: string): { text: string; files: AttachedFile[] } {
  const files: AttachedFile[] = [];
  const withoutImages = (text: string) =>
    text.replace(IMAGE_BLOCK, (_block, name: string) => {
      files.push({ name });
      return "";
    });
  // Cut at the ends first: a search for the end of each block would read a message of unclosed ones again for each.
  const parts = message.split(CLOSING);
  const last = parts.pop() ?? "";
  const kept = parts.map((part) => {
    const opening = OPENING.exec(part);
    if (!opening) return `${withoutImages(part)}\n</file>\n`;
    const before = withoutImages(part.slice(0, opening.index));
    const text = part.slice(opening.index + opening[0].length).replace(/<\\(\\*\/\s*file\b)/gi, "<$1");
    files.push({ name: opening[1] ?? "", text });
    return before;
  });
  return { text: kept.join("") + withoutImages(last), files };
}
