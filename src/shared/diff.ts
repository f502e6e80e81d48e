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
  let added = 0;
  let removed = 0;
  let next: { old: number; new: number } | undefined;

  const keep = (kind: "add" | "del" | "ctx", number: number, line: string) => {
    lines.push({ kind, number, text: line.slice(1) });
  };

  for (const line of patch.split("\n")) {
    const header = line[0] === "@" ? HUNK_HEADER.exec(line) : null;
    if (header) {
      if (next) lines.push({ kind: "gap" });
      next = { old: Number(header[1]), new: Number(header[2]) };
    } else if (next && line[0] === "+") {
      keep("add", next.new++, line);
      added += 1;
    } else if (next && line[0] === "-") {
      keep("del", next.old++, line);
      removed += 1;
    } else if (next && line[0] === " ") {
      keep("ctx", next.new++, line);
      next.old += 1;
    }
  }
  const left = lines.splice(MAX_LINES - END_LINES, Math.max(0, lines.length - MAX_LINES));
  return { added, removed, diff: { lines, hidden: left.filter(({ kind }) => kind !== "gap").length } };
}
