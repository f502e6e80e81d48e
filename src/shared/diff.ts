// Reads the unified patch of one file into numbered lines.

/** Added and unchanged lines are numbered in the new file, removed ones in the old. A gap stands between two hunks. */
export type DiffLine =
  { readonly kind: "add" | "del" | "ctx"; readonly number: number; readonly text: string } | { readonly kind: "gap" };

export interface ParsedDiff {
  readonly lines: readonly DiffLine[];
  /** How many lines were left out before the last `END_LINES`. */
  readonly hidden: number;
}

export interface CountedDiff {
  readonly added: number;
  readonly removed: number;
  readonly diff: ParsedDiff;
}

const MAX_LINES = 400;
/** A long change keeps its end too: what stands there is done as well. */
export const END_LINES = 100;
const HUNK_HEADER = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

export function parseUnifiedDiff(patch: string): ParsedDiff {
  return countUnifiedDiff(patch).diff;
}

/** The parsed patch with the counts of all its changed lines, the hidden ones too. */
export function countUnifiedDiff(patch: string): CountedDiff {
  const lines: DiffLine[] = [];
  let hidden = 0;
  let added = 0;
  let removed = 0;
  let next: { old: number; new: number } | undefined;

  const keep = (line: DiffLine) => {
    lines.push(line);
    if (lines.length <= MAX_LINES) return;
    const [left] = lines.splice(MAX_LINES - END_LINES, 1);
    if (left?.kind !== "gap") hidden += 1;
  };

  for (const line of patch.split("\n")) {
    const header = line[0] === "@" ? HUNK_HEADER.exec(line) : null;
    if (header) {
      if (next) keep({ kind: "gap" });
      next = { old: Number(header[1]), new: Number(header[2]) };
    } else if (next && line[0] === "+") {
      keep({ kind: "add", number: next.new++, text: line.slice(1) });
      added += 1;
    } else if (next && line[0] === "-") {
      keep({ kind: "del", number: next.old++, text: line.slice(1) });
      removed += 1;
    } else if (next && line[0] === " ") {
      keep({ kind: "ctx", number: next.new++, text: line.slice(1) });
      next.old += 1;
    }
  }
  return { added, removed, diff: { lines, hidden } };
}
