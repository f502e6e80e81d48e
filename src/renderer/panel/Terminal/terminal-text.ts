// What goes into a terminal's view and what comes out of it, as plain text.

export const HIDE_CURSOR = "\x1b[?25l";
const RESET = "\x1bc";
const MAX_INPUT_CHARS = 1_000_000;

/** What a view that shows `shown` must be given to show `output`. */
export function outputStep(shown: string, output: string): string {
  return output.startsWith(shown) ? output.slice(shown.length) : RESET + HIDE_CURSOR + output;
}

/** A terminal's selection without the blanks that fill its lines. */
export function selectionText(selection: string): string {
  return selection
    .split(/\r?\n/)
    .map((line) => line.trimEnd())
    .join("\n")
    .trim();
}

/**
 * Text for the terminal without what acts there as a key. A web page may have copied the one that ends a paste, or
 * Ctrl+C, and the shell would run the lines behind it.
 */
export function withoutKeys(pasted: string): string {
  return pasted.replace(/[^\P{Cc}\t\r\n]/gu, "");
}

/** Input in pieces that one request may carry. A character of two units stays whole. */
export function inputPieces(data: string): string[] {
  const pieces: string[] = [];
  for (let start = 0; start < data.length; ) {
    let end = start + MAX_INPUT_CHARS;
    if (/[\ud800-\udbff]/.test(data.charAt(end - 1))) end--;
    pieces.push(data.slice(start, end));
    start = end;
  }
  return pieces;
}

type Key = Pick<KeyboardEvent, "type" | "key" | "ctrlKey" | "shiftKey" | "altKey" | "metaKey">;

/** Where Ctrl is also the clipboard's key: Ctrl+C interrupts only while there is nothing to copy. */
export function clipboardKey(event: Key, selected: boolean): "copy" | "paste" | null {
  if (event.type !== "keydown" || !event.ctrlKey || event.altKey || event.metaKey) return null;
  const key = event.key.toLowerCase();
  if (key === "c" && (event.shiftKey || selected)) return "copy";
  return key === "v" ? "paste" : null;
}
