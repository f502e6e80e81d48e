// Terminal output as text that can be read without a terminal.

// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences are made of control characters
const ESCAPES = /\x1b\[[0-9;:?]*[ -/]*[@-~]|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)/g;

export function plainText(text: string): string {
  return text.replace(ESCAPES, "");
}

/**
 * A program's output without escape sequences. Of each line only what was written last over it stays, so a progress bar
 * leaves its final state.
 */
export function plainOutput(text: string): string {
  return plainText(text)
    .split(/\r?\n/)
    .map((line) => line.slice(line.lastIndexOf("\r") + 1))
    .join("\n");
}
