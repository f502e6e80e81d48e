// How the files that a user attaches stand in the text of a message.

/** A text block ends only where a whole block can: the file itself may hold "</file>", as XML does. */
const FILE_BLOCK = /<file name="([^"]*)">(?:<\/file>|\n(.*?)\n<\/file>(?=\n\n|\n?$))\n?/gs;

export interface AttachedFile {
  readonly name: string;
  /** Absent for an image. */
  readonly text?: string;
}

/** The block for one attached file. An image has no `text`: it travels beside the message and is only named here. */
export function fileBlock(name: string, text?: string): string {
  // A file that could end its own block would go on in the user's words.
  const body = text === undefined ? "" : `\n${text.replace(/\n<\/file>(?=\n\n|\n$)/g, "\n<\\/file>")}\n`;
  return `<file name="${name.replaceAll('"', "'")}">${body}</file>`;
}

/** Where the first attached file begins in a message; -1 without one. */
export function firstFileAt(message: string): number {
  return message.search(/^<file name="[^"]*">/m);
}

/** Takes the attached files out of a message, and gives them beside what is left. */
export function withoutFiles(message: string): { text: string; files: AttachedFile[] } {
  const files = Array.from(message.matchAll(FILE_BLOCK), ([, name = "", text]) =>
    text === undefined ? { name } : { name, text: text.replace(/\n<\\\/file>(?=\n\n|\n$)/g, "\n</file>") },
  );
  return { text: message.replace(FILE_BLOCK, ""), files };
}
