// Which entries of a session's tree are rows, in which order, and the ways from row to row.
import { unreachable } from "../unreachable";
import type { SessionTree, TreeEntry, TreeFilter } from "./entries";
import { groupByParent, type ListedEntry, layOut, type TreeViewRow, type UnplacedRow } from "./layout";

export const TREE_FILTERS: readonly TreeFilter[] = ["default", "no-tools", "user", "labeled", "all"];

const BOOKKEEPING = new Set<TreeEntry["kind"]>(["label", "context-edit", "custom", "model", "thinking", "title"]);

export interface TreeViewSettings {
  readonly filter: TreeFilter;
  readonly search: string;
  readonly folded: ReadonlySet<string>;
}

export function treeRows(tree: SessionTree, { filter, search, folded }: TreeViewSettings): TreeViewRow[] {
  const path = pathTo(tree, tree.leafId);
  const words = search.toLowerCase().split(/\s+/).filter(Boolean);
  const rows: UnplacedRow[] = [];
  /** For each entry, the row that its children hang from. */
  const nearest = new Map<string | null, string | null>();
  for (const entry of preOrder(tree.entries, path, folded)) {
    const parentId = nearest.get(entry.parentId) ?? null;
    const shown = isListed(entry, tree.currentId) && passes(entry, filter) && matches(entry, words);
    nearest.set(entry.id, shown ? entry.id : parentId);
    if (shown) rows.push({ entry, parentId, onPath: path.has(entry.id), folded: folded.has(entry.id) });
  }
  return layOut(rows);
}

/** The entry and its ancestors, nearest first. */
function pathTo({ entries }: SessionTree, from: string | null): Set<string> {
  const parents = new Map(entries.map((entry) => [entry.id, entry.parentId]));
  const path = new Set<string>();
  for (let id = from; id !== null && !path.has(id); id = parents.get(id) ?? null) path.add(id);
  return path;
}

/** Depth first, the active path before its siblings, and nothing below a folded entry. */
function* preOrder(entries: readonly TreeEntry[], path: ReadonlySet<string>, folded: ReadonlySet<string>) {
  const ids = new Set<string | null>(entries.map((entry) => entry.id));
  const children = groupByParent(entries, ({ parentId }) => (ids.has(parentId) ? parentId : null));
  const stack: TreeEntry[] = [];
  function pushChildren(id: string | null): void {
    const activeFirst = children.get(id)?.sort((a, b) => Number(path.has(b.id)) - Number(path.has(a.id))) ?? [];
    for (const child of activeFirst.reverse()) stack.push(child);
    children.delete(id);
  }
  pushChildren(null);
  for (let entry = stack.pop(); entry; entry = stack.pop()) {
    yield entry;
    if (!folded.has(entry.id)) pushChildren(entry.id);
  }
}

/** A reply that only called tools is told by the rows of their results. */
function isListed(entry: TreeEntry, currentId: string | null): entry is ListedEntry {
  if (entry.kind === "assistant") return entry.id === currentId || entry.text !== null || entry.ending !== null;
  return entry.kind !== "usage";
}

function passes({ kind, label }: ListedEntry, filter: TreeFilter): boolean {
  switch (filter) {
    case "default":
      return !BOOKKEEPING.has(kind);
    case "no-tools":
      return !BOOKKEEPING.has(kind) && kind !== "tool";
    case "user":
      return kind === "user";
    case "labeled":
      return label !== null;
    case "all":
      return true;
    default:
      return unreachable(filter);
  }
}

function matches(entry: ListedEntry, words: readonly string[]): boolean {
  if (words.length === 0) return true;
  const text = `${entry.label ?? ""} ${entry.kind} ${entryText(entry)}`.toLowerCase();
  return words.every((word) => text.includes(word));
}

function entryText(entry: ListedEntry): string {
  switch (entry.kind) {
    case "user":
    case "branch-summary":
      return entry.text;
    case "assistant":
      return entry.text ?? entry.error ?? "";
    case "tool":
      return entry.call;
    case "command":
      return entry.command;
    case "message":
      return entry.role;
    case "custom-message":
      return `${entry.customType} ${entry.text}`;
    case "compaction":
      return String(entry.tokensBefore);
    case "model":
      return entry.model;
    case "thinking":
      return entry.level;
    case "custom":
      return entry.customType;
    case "context-edit":
      return entry.target;
    case "label":
      return entry.value ?? "";
    case "title":
      return entry.name ?? "";
    default:
      return unreachable(entry);
  }
}

/** The index of the entry's row, else of its nearest ancestor's, else of the last row; -1 without rows. */
export function nearestRow(tree: SessionTree, rows: readonly TreeViewRow[], id: string | null): number {
  const own = rows.findIndex((row) => row.entry.id === id);
  if (own >= 0) return own;
  const path = pathTo(tree, id);
  const ancestor = rows.findLastIndex((row) => path.has(row.entry.id));
  return ancestor >= 0 ? ancestor : rows.length - 1;
}

/**
 * The row that a jump between branches lands on. Down: the first row of the next branch, or the end of this one. Up:
 * the first row of the branch above, or the root.
 */
export function branchStart(rows: readonly TreeViewRow[], id: string, direction: "up" | "down"): string {
  const children = groupByParent(rows, (row) => row.parentId);
  const parents = new Map(rows.map((row) => [row.entry.id, row.parentId]));
  const step = (from: string) => (direction === "up" ? parents.get(from) : children.get(from)?.[0]?.entry.id);
  let reached = id;
  for (let next = step(id); next; next = step(next)) {
    reached = next;
    if ((children.get(parents.get(next) ?? null)?.length ?? 0) > 1) break;
  }
  return reached;
}

/** When a label was set: "09:07" today, "3/5 09:07" this year, "24/3/5 09:07" before. */
export function labelTime(at: number, now: number): string {
  const [date, today] = [new Date(at), new Date(now)];
  const time = `${pad(date.getHours())}:${pad(date.getMinutes())}`;
  if (date.toDateString() === today.toDateString()) return time;
  const year = date.getFullYear() === today.getFullYear() ? "" : `${pad(date.getFullYear() % 100)}/`;
  return `${year}${date.getMonth() + 1}/${date.getDate()} ${time}`;
}

function pad(number: number): string {
  return String(number).padStart(2, "0");
}
