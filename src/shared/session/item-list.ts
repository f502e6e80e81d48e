// The items of a conversation, kept in blocks so that a change copies one block and never the whole history.
import type { TranscriptItem } from "../transcript";
import { unreachable } from "../unreachable";

const BLOCK_SIZE = 64;
/** So many older blocks travel at a time: none holds up either side for longer than a frame. */
const SENT_BLOCKS = 4;

type Block = readonly TranscriptItem[];

/**
 * Plain data, oldest item first. Equal items always lie in equal blocks, and a block that an event did not touch
 * keeps its identity, as does `older` as a whole: a view can keep what it worked out from them.
 * A page that begins to follow a session has the recent items at once. The older blocks, the newest first, come in
 * `OlderItems`, and are empty until then.
 */
export interface ItemList {
  readonly older: readonly Block[];
  /** The last one to two blocks' worth of items, where nearly every event lands. */
  readonly recent: Block;
}

export type ItemEvent =
  | { readonly kind: "item_added"; readonly item: TranscriptItem }
  | { readonly kind: "item_changed"; readonly item: TranscriptItem }
  | { readonly kind: "text_delta"; readonly id: string; readonly delta: string };

/** A few blocks, the first of which is the one at `from`. */
export interface OlderItems {
  readonly from: number;
  readonly blocks: readonly Block[];
}

export function itemList(items: readonly TranscriptItem[]): ItemList {
  const blocks = Math.max(0, Math.floor(items.length / BLOCK_SIZE) - 1);
  return {
    older: Array.from({ length: blocks }, (_, index) => items.slice(index * BLOCK_SIZE, (index + 1) * BLOCK_SIZE)),
    recent: items.slice(blocks * BLOCK_SIZE),
  };
}

export function itemCount(list: ItemList): number {
  return list.older.length * BLOCK_SIZE + list.recent.length;
}

/** Every item in one new array. It copies the whole history: not for code that runs on each event. */
export function allItems(list: ItemList): TranscriptItem[] {
  const items: TranscriptItem[] = [];
  return items.concat(...list.older, list.recent);
}

export function withoutOlder({ older, recent }: ItemList): ItemList {
  return { older: older.map(() => []), recent };
}

/** The last of the blocks before the one at `end`. */
export function olderItems({ older }: ItemList, end: number): OlderItems {
  const from = Math.max(0, Math.min(end, older.length) - SENT_BLOCKS);
  return { from, blocks: older.slice(from, end) };
}

export function withOlder({ older, recent }: ItemList, { from, blocks }: OlderItems): ItemList {
  return { older: older.toSpliced(from, blocks.length, ...blocks), recent };
}

/** The end of the blocks that are still to come; 0 once all are here. */
export function missingEnd({ older }: ItemList): number {
  return older.findLastIndex((block) => block.length === 0) + 1;
}

export function findLastItem(list: ItemList, test: (item: TranscriptItem) => boolean): TranscriptItem | undefined {
  return list.recent.findLast(test) ?? list.older.findLast((block) => block.some(test))?.findLast(test);
}

export function itemById(list: ItemList, id: string): TranscriptItem | undefined {
  return findLastItem(list, (item) => item.id === id);
}

function stepEdits(item: TranscriptItem, path: string): boolean {
  if (item.kind !== "tool" || item.status !== "done") return false;
  return (item.step.kind === "edit" || item.step.kind === "write") && item.step.path === path;
}

function editStands(item: TranscriptItem, path: string): boolean {
  if (item.kind !== "turn_files" || item.undone) return false;
  return item.files.some((file) => file.path === path && file.kind !== "deleted");
}

/** The id of the item by which the latest turn edited the file. Once a turn has its record, that speaks for its steps. */
export function latestEdit(items: ItemList, path: string): string | null {
  const last = findLastItem(
    items,
    (item) => item.kind === "user" || item.kind === "turn_files" || stepEdits(item, path),
  );
  const found =
    last?.kind === "turn_files" ? findLastItem(items, (item) => item.kind === "user" || editStands(item, path)) : last;
  return found && found.kind !== "user" ? found.id : null;
}

export function applyItemEvent(list: ItemList, event: ItemEvent): ItemList {
  switch (event.kind) {
    case "item_added":
      return append(list, event.item);
    case "item_changed":
      return change(list, event.item.id, () => event.item);
    case "text_delta":
      return change(list, event.id, (item) =>
        item.kind === "text" || item.kind === "thinking" ? { ...item, text: item.text + event.delta } : item,
      );
    default:
      return unreachable(event);
  }
}

function append(list: ItemList, item: TranscriptItem): ItemList {
  const recent = [...list.recent, item];
  if (recent.length < 2 * BLOCK_SIZE) return { older: list.older, recent };
  return { older: [...list.older, recent.slice(0, BLOCK_SIZE)], recent: recent.slice(BLOCK_SIZE) };
}

function change(list: ItemList, id: string, next: (item: TranscriptItem) => TranscriptItem): ItemList {
  const changed = (block: Block): Block | undefined => {
    const index = block.findLastIndex((item) => item.id === id);
    const item = block[index];
    return item && block.with(index, next(item));
  };
  const recent = changed(list.recent);
  if (recent) return { older: list.older, recent };
  for (let index = list.older.length - 1; index >= 0; index--) {
    const block = changed(list.older[index] ?? []);
    if (block) return { older: list.older.with(index, block), recent: list.recent };
  }
  return { ...list };
}
