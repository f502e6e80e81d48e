// One query's matches in a conversation of which only some rows are drawn.
import { type BlockList, blockAt, sameBlock, type TranscriptBlock } from "../../blocks";
import type { Scroller } from "../../scroller";
import { findRanges, MATCH_LIMIT, patternOf } from "./ranges";
import { type Showing, shownText } from "./shown-text";

/** A match counts as in view between these distances from the box's edges; the bar covers the top. */
const TOP_MARGIN = 64;
const BOTTOM_MARGIN = 24;
const SLICE_MS = 25;

/** The `nth` match in the block at `index`. A range of the page would not outlive its row. */
interface Match {
  readonly index: number;
  readonly nth: number;
}

export interface Searched extends Showing {
  readonly blocks: BlockList;
  readonly scroller: Scroller;
  readonly box: HTMLElement;
}

export class Search {
  matches: readonly Match[] = [];
  current = 0;
  /** What rows held when they were drawn, so that the count does not change back when they go. */
  private readonly seen = new Map<string, { readonly block: TranscriptBlock; readonly count: number }>();

  private readonly pattern: RegExp;

  constructor(readonly query: string) {
    this.pattern = patternOf(query);
  }

  /** Has the Markdown parsed that `run` will need, in slices between which the page answers. */
  async prepare(where: Showing & Pick<Searched, "blocks">, signal: AbortSignal): Promise<void> {
    let [count, since] = [0, performance.now()];
    for (let index = 0; this.query && count < MATCH_LIMIT && !signal.aborted; index++) {
      const block = blockAt(where.blocks, index);
      if (!block) return;
      count += this.promised(block, where);
      if (performance.now() - since < SLICE_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      since = performance.now();
    }
  }

  /** Keeps the current match's number. */
  run(where: Searched): void {
    const { blocks } = where;
    const rows = where.scroller.rows();
    const matches: Match[] = [];
    for (let index = 0; this.query && index < blocks.length && matches.length < MATCH_LIMIT; index++) {
      const [block, row] = [blockAt(blocks, index), rows.get(index)];
      if (!block) break;
      if (row) this.seen.set(block.id, { block, count: findRanges(row, this.query).length });
      const seen = this.seen.get(block.id);
      const count = seen && sameBlock(seen.block, block) ? seen.count : this.promised(block, where);
      for (let nth = 0; nth < count && matches.length < MATCH_LIMIT; nth++) matches.push({ index, nth });
    }
    this.matches = matches;
    this.current = Math.max(0, Math.min(this.current, matches.length - 1));
  }

  /** Shows the first match in view or after it. */
  start(where: Searched): void {
    this.run(where);
    const { scroller, box } = where;
    const row = scroller.rows().get(scroller.topIndex);
    const edge = box.getBoundingClientRect().top;
    const above = (row ? findRanges(row, this.query) : []).filter((range) => range.getBoundingClientRect().top < edge);
    const isAhead = ({ index, nth }: Match) =>
      index === scroller.topIndex ? nth >= above.length : index > scroller.topIndex;
    this.current = Math.max(0, this.matches.findIndex(isAhead));
    this.show(where, 1);
  }

  move(where: Searched, step: 1 | -1): void {
    if (this.matches.length === 0) return;
    this.current = (this.current + step + this.matches.length) % this.matches.length;
    this.show(where, step);
  }

  /** The matches in the rows that are drawn. */
  ranges(scroller: Scroller): { all: Range[]; current: Range | undefined } {
    const rows = scroller.rows();
    const found = new Map<number, Range[]>();
    const rangeOf = ({ index, nth }: Match) => {
      const row = rows.get(index);
      if (row && !found.has(index)) found.set(index, findRanges(row, this.query));
      return found.get(index)?.[nth];
    };
    const ranges = this.matches.map(rangeOf);
    return { all: ranges.filter((range) => range !== undefined), current: ranges[this.current] };
  }

  /** How many matches the block's text holds. */
  private promised(block: TranscriptBlock, showing: Showing): number {
    return shownText(block, showing, this.query).match(this.pattern)?.length ?? 0;
  }

  /** A row may turn out to hold fewer matches than its text promised; then the next in that direction is shown. */
  private show(where: Searched, step: 1 | -1): void {
    const { scroller, box } = where;
    for (let match = this.matches[this.current]; match; match = this.matches[this.current]) {
      const { index, nth } = match;
      const drawn = scroller.rows().get(index);
      const row = drawn ?? scroller.reveal(index);
      if (!row) return;
      const ranges = findRanges(row, this.query);
      const range = ranges[nth];
      const promised = this.matches.filter((other) => other.index === index).length;
      if (!range || (ranges.length !== promised && this.matches.length < MATCH_LIMIT)) {
        this.run(where);
        this.current = nearest(this.matches, match, step);
      }
      if (!range) continue;
      bringIntoView(range, box);
      scroller.settle();
      return;
    }
  }
}

function nearest(matches: readonly Match[], to: Match, step: 1 | -1): number {
  const order = ({ index, nth }: Match) => index - to.index || nth - to.nth;
  if (step === 1)
    return Math.max(
      0,
      matches.findIndex((match) => order(match) >= 0),
    );
  const found = matches.findLastIndex((match) => order(match) <= 0);
  return found < 0 ? Math.max(0, matches.length - 1) : found;
}

function bringIntoView(range: Range, box: HTMLElement): void {
  // An output, a diff and a long group scroll by themselves.
  for (let inner = range.startContainer.parentElement; inner && inner !== box; inner = inner.parentElement) {
    if (!getComputedStyle(inner).overflow.includes("auto")) continue;
    const [match, edges] = [range.getBoundingClientRect(), inner.getBoundingClientRect()];
    if (match.top < edges.top || match.bottom > edges.bottom)
      inner.scrollTop += match.top - edges.top - edges.height / 3;
    if (match.left < edges.left || match.right > edges.right)
      inner.scrollLeft += match.left - edges.left - edges.width / 3;
  }
  const [match, edges] = [range.getBoundingClientRect(), box.getBoundingClientRect()];
  if (match.top - edges.top >= TOP_MARGIN && edges.bottom - match.bottom >= BOTTOM_MARGIN) return;
  box.scrollTop += match.top - edges.top - edges.height / 3;
}
