// The transcript's items as the blocks that are drawn: calls that follow each other become one group.
import { type ItemList, missingEnd } from "../../shared/session";
import type { TranscriptDetail } from "../../shared/settings";
import type { ActionsItem, ToolItem, TranscriptItem, UserItem } from "../../shared/transcript";
import { type Step, sameSteps } from "./steps";

/** A group's `id` is that of its first step, so it stays while the group grows. */
export type TranscriptBlock =
  | { readonly kind: "group"; readonly id: string; readonly steps: readonly Step[] }
  | { readonly kind: "item"; readonly id: string; readonly item: Exclude<TranscriptItem, ToolItem | ActionsItem> }
  | { readonly kind: "actions"; readonly id: string; readonly item: ActionsItem; readonly reply: string };

/** A message of the user, and which block it is. */
export interface Turn {
  readonly index: number;
  readonly item: UserItem;
}

/** What a stretch of items hands on to the next. */
interface Carry {
  /** How many blocks there are up to here, and how many of them end a run. */
  readonly length: number;
  readonly runEnds: number;
  readonly runStart: number;
  /** The group that is still open, which is in no list of blocks yet. */
  readonly steps: readonly Step[];
  readonly replies: readonly string[];
}

interface Stretch extends Carry {
  readonly blocks: readonly TranscriptBlock[];
  readonly turns: readonly Turn[];
}

/** In two parts, so that an event costs the same in a session of any length: only `recent` is worked out anew. */
export interface BlockList {
  readonly older: Stretch;
  readonly recent: Stretch;
  readonly length: number;
  /** The blocks without the rows under replies. */
  readonly content: number;
  /** The first block of the run that goes on. */
  readonly runStart: number;
}

const NOT_HERE: ItemList["older"] = [];
const START: Carry = { length: 0, runEnds: 0, runStart: 0, steps: [], replies: [] };

const known = new WeakMap<ItemList["older"], { readonly detail: TranscriptDetail; readonly stretch: Stretch }>();

/** While older items are still on their way, the conversation begins with the recent ones. */
export function toBlocks(items: ItemList, detail: TranscriptDetail): BlockList {
  const here = missingEnd(items) === 0 ? items.older : NOT_HERE;
  const kept = known.get(here);
  const older = kept?.detail === detail ? kept.stretch : stretchOf(here.flat(), START, detail);
  known.set(here, { detail, stretch: older });
  const open = stretchOf(items.recent, older, detail);
  const last = groupOf(open.steps);
  const recent = { ...open, blocks: [...open.blocks, ...last], length: open.length + last.length };
  return { older, recent, length: recent.length, content: recent.length - recent.runEnds, runStart: recent.runStart };
}

function stretchOf(items: readonly TranscriptItem[], before: Carry, detail: TranscriptDetail): Stretch {
  const blocks: TranscriptBlock[] = [];
  const turns: Turn[] = [];
  let { runEnds, runStart } = before;
  let steps = [...before.steps];
  let replies = [...before.replies];
  for (const item of items) {
    if (item.kind === "tool" || (item.kind === "thinking" && detail === "normal")) {
      steps.push(item);
      continue;
    }
    blocks.push(...groupOf(steps));
    steps = [];
    if (item.kind === "user") {
      turns.push({ index: before.length + blocks.length, item });
      replies = [];
    }
    if (item.kind === "text") replies.push(item.text);
    if (item.kind === "actions") {
      runStart = before.length + blocks.push({ kind: "actions", id: item.id, item, reply: replies.join("\n\n") });
      runEnds += 1;
      // A run that a subagent's end, a goal or a loop began has no message of the user before it.
      replies = [];
    } else blocks.push({ kind: "item", id: item.id, item });
  }
  return { blocks, turns, length: before.length + blocks.length, runEnds, runStart, steps, replies };
}

/** Thinking alone makes no group. */
function groupOf(steps: readonly Step[]): TranscriptBlock[] {
  const [first] = steps;
  return first && steps.some((step) => step.kind === "tool") ? [{ kind: "group", id: first.id, steps }] : [];
}

export function blockAt({ older, recent }: BlockList, index: number): TranscriptBlock | undefined {
  return index < older.length ? older.blocks[index] : recent.blocks[index - older.length];
}

export function turnCount({ older, recent }: BlockList): number {
  return older.turns.length + recent.turns.length;
}

export function turnAt({ older, recent }: BlockList, index: number): Turn | undefined {
  return index < older.turns.length ? older.turns[index] : recent.turns[index - older.turns.length];
}

export function kindOf(block: TranscriptBlock): TranscriptItem["kind"] | "group" {
  return block.kind === "group" ? "group" : block.item.kind;
}

/** Blocks are made anew all the time; their items stay the same until they change. */
export function sameBlock(a: TranscriptBlock, b: TranscriptBlock): boolean {
  if (a.kind === "group" && b.kind === "group") return sameSteps(a.steps, b.steps);
  if (a.kind === "actions" && b.kind === "actions") return a.item === b.item && a.reply === b.reply;
  return a.kind === "item" && b.kind === "item" && a.item === b.item;
}
