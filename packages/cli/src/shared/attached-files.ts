// How the files that a user attaches stand in the text of a message.

const FILE_BLOCK = /<file name="([^"]*)">.*?<\/file>\n?/gs;

/** The block for one attached file. An image has no `text`: it travels beside the message and is only named here. */
export function fileBlock(name: string, text?: string): string {
  return `<file name="${name.replaceAll('"', "'")}">${text === undefined ? "" : `\n${text}\n`}</file>`;
}

/** Where the first attached file begins in a message; -1 without one. */
export function firstFileAt(message: string): number {
  return message.search(/^<file name="[^"]*">/m);
}

/** Takes the attached files out of a message, and gives their names. */
export function withoutFiles(message: string): { text: string; files: string[] } {
  const files = Array.from(message.matchAll(FILE_BLOCK), ([, name = ""]) => name);
  return { text: message.replace(FILE_BLOCK, ""), files };
}
