/*
 * Works out which lines are marked after a click, and writes a path with its marked lines as a
 * mention.
 */
import { fileMention, type LineRange } from "../../../shared/files";

export function markLine(marked: LineRange | null, line: number, extend: boolean): LineRange {
  if (!extend || !marked) return { start: line, end: line };
  return { start: Math.min(marked.start, line), end: Math.max(marked.end, line) };
}

export function mentionText(path: string, marked: LineRange | null): string {
  const file = fileMention(path);
  if (!marked) return file;
  return marked.start === marked.end ? `${file}:${marked.start}` : `${file}:${marked.start}-${marked.end}`;
}
