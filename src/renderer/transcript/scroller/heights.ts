// Where each block of a transcript lies: by its measured height once it was drawn, until then by a guess.
import { type BlockList, blockAt, type TranscriptBlock } from "../blocks";

/** Blocks from `from` up to, and without, `to`. */
export interface Span {
  readonly from: number;
  readonly to: number;
}

const LINE = 22;
const LINE_LENGTH = 60;
const ONE_LINE_ROW = 38;

function guess(block: TranscriptBlock): number {
  if (block.kind === "group") return ONE_LINE_ROW;
  if (block.kind === "actions") return 30;
  const { item } = block;
  if (item.kind === "user") return 62 + LINE * Math.ceil(item.text.length / LINE_LENGTH);
  if (item.kind === "text") return item.text ? 14 + LINE * Math.ceil(item.text.length / LINE_LENGTH) : 0;
  if (item.kind === "visual") return 214;
  return item.kind === "notice" || item.kind === "summary" || item.kind === "agent" ? ONE_LINE_ROW : 100;
}

export class Heights {
  private readonly measured = new Map<string, number>();
  /** The top of every block, and the end of the last. */
  private readonly tops = [0];
  /** The first block whose bottom has to be added up again. */
  private stale = 0;

  constructor(private list: BlockList) {}

  get total(): number {
    return this.top(this.list.length);
  }

  update(list: BlockList): void {
    if (list === this.list) return;
    this.stale = Math.min(this.stale, list.older === this.list.older ? list.older.length : 0);
    this.list = list;
  }

  measure(index: number, height: number): void {
    const block = blockAt(this.list, index);
    if (!block || this.measured.get(block.id) === height) return;
    this.measured.set(block.id, height);
    this.stale = Math.min(this.stale, index);
  }

  top(index: number): number {
    for (; this.stale < index; this.stale++) {
      const block = blockAt(this.list, this.stale);
      const height = block ? (this.measured.get(block.id) ?? guess(block)) : 0;
      this.tops[this.stale + 1] = (this.tops[this.stale] ?? 0) + height;
    }
    return this.tops[index] ?? 0;
  }

  /** The block at this distance from the top; the first or the last one beyond the ends. */
  indexAt(y: number): number {
    return lastWhere(this.list.length, (index) => this.top(index) <= y);
  }

  between(top: number, bottom: number): Span {
    return { from: this.indexAt(top), to: Math.min(this.list.length, this.indexAt(bottom) + 1) };
  }
}

/** The last index below `count` that passes a test which all indices before it pass too; 0 when none does. */
export function lastWhere(count: number, passes: (index: number) => boolean): number {
  let [low, high] = [0, count - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (passes(middle)) low = middle;
    else high = middle - 1;
  }
  return low;
}
