// What the conversation says about changed files. It is asked on every event of a run, so each block is read once.
import type { ItemList } from "../../shared/session";
import type { TranscriptItem, TurnFilesItem } from "../../shared/transcript";

export interface TurnEdits {
  /** The finished steps that edited or wrote a file. */
  readonly edits: number;
  readonly turns: readonly TurnFilesItem[];
}

const known = new WeakMap<object, TurnEdits>();

function once<Source extends object>(source: Source, read: (source: Source) => TurnEdits): TurnEdits {
  const found = known.get(source) ?? read(source);
  known.set(source, found);
  return found;
}

function isEdit(item: TranscriptItem): boolean {
  return item.kind === "tool" && item.status === "done" && (item.step.kind === "edit" || item.step.kind === "write");
}

function readBlock(block: readonly TranscriptItem[]): TurnEdits {
  return { edits: block.filter(isEdit).length, turns: block.filter((item) => item.kind === "turn_files") };
}

function joined(parts: readonly TurnEdits[]): TurnEdits {
  return { edits: parts.reduce((sum, { edits }) => sum + edits, 0), turns: parts.flatMap(({ turns }) => turns) };
}

export function turnEdits({ older, recent }: ItemList): TurnEdits {
  return joined([once(older, (blocks) => joined(blocks.map((block) => once(block, readBlock)))), readBlock(recent)]);
}

/** The turn of that id, or without one the latest whose changes still stand. */
export function findTurn({ turns }: TurnEdits, turnId: string | null): TurnFilesItem | undefined {
  return turns.findLast((turn) => (turnId === null ? !turn.undone : turn.turnId === turnId));
}
