// Lines too long to read or to lay out whole, such as minified code.
import type { HunkLine } from "../../../shared/changes";

const MOST_LENGTH = 4_000;
/** Of a longer one. */
const SHOWN_LENGTH = 600;
/** The page lays this much out without a noticeable pause. */
const MORE_LENGTH = 100_000;
/** What shows before the change. */
const LEAD = 100;

/** Where the shown part of each such line begins: shortly before it differs from the line that it replaces. */
export function longLines(lines: readonly HunkLine[]): Map<HunkLine, number> {
  const starts = new Map<HunkLine, number>();
  let removed: HunkLine[] = [];
  let added = 0;
  for (const line of lines) {
    if (line.kind === "ctx" || (line.kind === "del" && added > 0)) [removed, added] = [[], 0];
    if (line.kind === "del") removed.push(line);
    const pair = [line, line.kind === "add" ? removed[added++] : undefined].filter((one) => one !== undefined);
    const long = pair.filter(({ text }) => text.length > MOST_LENGTH);
    const difference = long.length > 0 ? firstDifference(pair.map(({ text }) => text)) : 0;
    for (const one of long) starts.set(one, Math.max(0, Math.min(difference - LEAD, one.text.length - SHOWN_LENGTH)));
  }
  return starts;
}

/** What shows of a long text, on both sides of where it is to begin, after the user has asked for more so many times. */
export function shownPart(text: string, start: number, times: number): { start: number; end: number } {
  const more = times * MORE_LENGTH;
  const length = Math.min(text.length, SHOWN_LENGTH + more);
  const from = Math.max(0, Math.min(start - more / 2, text.length - length));
  return { start: from, end: from + length };
}

function firstDifference([text = "", other = ""]: readonly string[]): number {
  let at = 0;
  while (at < other.length && text[at] === other[at]) at++;
  return at;
}
