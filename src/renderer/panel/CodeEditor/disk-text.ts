// A file's text as the editor's document, such that saving it changes no byte that the user did not change.
import { type ChangeSpec, Text } from "@codemirror/state";
import type { LineBreak } from "../../files/file-drafts";

export interface DiskText {
  readonly doc: Text;
  readonly lineBreak: LineBreak;
}

/** Splits a file into lines. With mixed line breaks the carriage returns stay, and the editor makes them visible. */
export function diskText(text: string): DiskText {
  const lineBreak = text.includes("\r\n") && !/(?<!\r)\n/.test(text) ? "\r\n" : "\n";
  return { doc: Text.of(text.split(lineBreak)), lineBreak };
}

/** One change that spares the lines that both begin and end with, so that the cursor and the view keep their place. */
export function changeTo(from: Text, to: Text): ChangeSpec {
  const shorter = Math.min(from.lines, to.lines);
  let first = 1;
  while (first < shorter && from.line(first).text === to.line(first).text) first++;
  let kept = 0;
  while (first + kept < shorter && from.line(from.lines - kept).text === to.line(to.lines - kept).text) kept++;
  const start = from.line(first).from;
  return { from: start, to: from.line(from.lines - kept).to, insert: to.slice(start, to.line(to.lines - kept).to) };
}
