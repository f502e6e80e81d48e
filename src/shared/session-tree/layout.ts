// The columns before each row of the tree, three characters to a level. No recursion: a history can be very deep.
import type { TreeEntry } from "./entries";

export type ListedEntry = Exclude<TreeEntry, { kind: "usage" }>;

export interface TreeViewRow {
  readonly entry: ListedEntry;
  readonly prefix: string;
  /** The nearest ancestor that is a row too. */
  readonly parentId: string | null;
  /** The entry is the leaf or one of its ancestors. */
  readonly onPath: boolean;
  readonly foldable: boolean;
  readonly folded: boolean;
}

export type UnplacedRow = Omit<TreeViewRow, "prefix" | "foldable">;

const BLANK = "   ";

/** The rows by their parent's id, in the order of `rows`. */
export function groupByParent<Row>(rows: readonly Row[], parentOf: (row: Row) => string | null) {
  const groups = new Map<string | null, Row[]>();
  for (const row of rows) {
    const group = groups.get(parentOf(row));
    if (group) group.push(row);
    else groups.set(parentOf(row), [row]);
  }
  return groups;
}

/** Gives each row the columns that draw its place in the tree. Parents come before their children in `rows`. */
export function layOut(rows: readonly UnplacedRow[]): TreeViewRow[] {
  const children = groupByParent(rows, (row) => row.parentId);
  /** The columns that a row hands down, and whether it begins a branch: a single child then steps in once more. */
  const handedDown = new Map<string | null, { columns: string; branched: boolean }>();
  return rows.map((row) => {
    const siblings = children.get(row.parentId) ?? [];
    const branched = siblings.length > 1;
    const connected = branched && row.parentId !== null;
    const last = siblings.at(-1) === row;
    const foldable = children.has(row.entry.id) && (branched || row.parentId === null);
    const above = handedDown.get(row.parentId);
    const columns = (above?.columns ?? "") + (above?.branched && !connected ? BLANK : "");
    const gutter = last ? BLANK : "│  ";
    handedDown.set(row.entry.id, { columns: connected ? columns + gutter : columns, branched });
    return { ...row, foldable, prefix: columns + ownColumn({ connected, last, foldable, folded: row.folded }) };
  });
}

/** What stands right before a row's text: its connector to the parent, and whether it is folded. */
function ownColumn({
  connected,
  last,
  foldable,
  folded,
}: Record<"connected" | "last" | "foldable" | "folded", boolean>): string {
  const corner = last ? "└" : "├";
  if (folded) return connected ? `${corner}⊞ ` : "⊞ ";
  if (!connected) return "";
  return corner + (foldable ? "⊟ " : "─ ");
}
