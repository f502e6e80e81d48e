// Scrolls a conversation: follows its end, and decides which of its blocks are drawn.
// Drawn rows stand in the flow between empty spaces, so it is the engine's scroll anchoring that keeps the reader's
// place when a guess above gives way to a real height. Setting the position ourselves would cut a smooth scroll short.
import { flushSync } from "react-dom";
import { type BlockList, blockAt, type TranscriptBlock, turnAt, turnCount } from "../blocks";
import { Heights, lastWhere, type Span } from "./heights";
import { type Passage, passageAt, shiftOf } from "./passage";
import { drawnRows, indices, keepSelectionInside, rowOf, selectedRows, selectedSpan } from "./rows";

const FOLLOW_DISTANCE = 80;
const END_SLACK = 2;
/** A message is the current one once its top has passed this share of the visible height. */
const AT_SHARE = 0.4;

/** Rows are drawn this far beyond both edges, and anew when less than the margin is left. */
const DRAWN_BEYOND = 900;
const DRAWN_MARGIN = 500;

/** Longer than a fold takes to open, and than a smooth scroll takes to get going. */
const PAUSE_MS = 250;
const UPWARD_KEYS = ["ArrowUp", "PageUp", "Tab"];

interface DrawnRow {
  readonly index: number;
  readonly block: TranscriptBlock;
  /** The height of the blocks that are left out directly above. */
  readonly space: number;
}

export interface Plan {
  readonly rows: readonly DrawnRow[];
  /** The height of the blocks that are left out at the end. */
  readonly space: number;
}

/** What the view shows of the reader's place. */
interface Place {
  readonly height: number;
  /** The end is more than a screen further down. */
  readonly away: boolean;
  /** How many content blocks there were when following stopped; null while it goes on. */
  readonly left: number | null;
  readonly turn: number;
}

/** Where a reader was who had left the end. It holds while `last` is there: a move in the tree leads elsewhere. */
export interface Bookmark {
  readonly id: string;
  readonly above: number;
  /** The conversation's last block at that time. */
  readonly last: string;
}

export class Scroller {
  place: Place = { height: 0, away: false, left: null, turn: 0 };

  private readonly heights: Heights;
  private page: { readonly box: HTMLElement; readonly list: HTMLElement } | undefined;
  private following = true;
  private last = { top: 0, end: 0 };
  private pressed = false;
  private pause: ReturnType<typeof setTimeout> | undefined;

  /** The block at the top edge, and how much of it lies above. `lost` until the page is scrolled there. */
  private anchor = { index: 0, above: 0, lost: false };
  /** The engine gives up its anchoring when the width changes, and a long row then wraps anew. */
  private passage: Passage | undefined;
  private span: Span = { from: 0, to: 0 };
  /** Drawn wherever they lie. The row that had the focus last stays, for a dialog that it opened belongs to it. */
  private focused: number | undefined;
  private selected: readonly number[] = [];

  constructor(
    private blocks: BlockList,
    private readonly redraw: () => void,
    bookmark: Bookmark | null,
  ) {
    this.heights = new Heights(blocks);
    const index = bookmark && indexOf(blocks, bookmark.last) >= 0 ? indexOf(blocks, bookmark.id) : -1;
    if (!bookmark || index < 0) return;
    this.following = false;
    this.anchor = { index, above: bookmark.above, lost: true };
  }

  /** For the next scroller of the same conversation; null at its end. */
  bookmark(): Bookmark | null {
    const [block, last] = [blockAt(this.blocks, this.anchor.index), blockAt(this.blocks, this.blocks.length - 1)];
    if (this.following || !block || !last) return null;
    return { id: lastId(block), above: this.anchor.above, last: lastId(last) };
  }

  /** Gives the function that lets go of the page. */
  attach(box: HTMLElement, list: HTMLElement): () => void {
    this.page = { box, list };
    box.toggleAttribute("data-reading", !this.following);
    const observer = new ResizeObserver(() => this.settle());
    for (const element of [box, ...box.children]) observer.observe(element);
    const listening = new AbortController();
    this.listen(box, list, { signal: listening.signal, passive: true });
    box.addEventListener("keydown", (event) => this.onKey(event, box), { signal: listening.signal });
    return () => {
      observer.disconnect();
      listening.abort();
      this.page = undefined;
    };
  }

  /** The rows to draw. It reads nothing from the page, so it may run while rendering. */
  plan(blocks: BlockList): Plan {
    if (blocks !== this.blocks) this.take(blocks);
    if (!this.covers(DRAWN_MARGIN) || this.exceeds(2 * DRAWN_BEYOND)) this.span = this.around(DRAWN_BEYOND);
    const kept = this.focused === undefined ? this.selected : [...this.selected, this.focused];
    const rows: DrawnRow[] = [];
    let next = 0;
    for (const index of [...new Set([...indices(this.span), ...kept])].sort((a, b) => a - b)) {
      const block = blockAt(blocks, index);
      if (!block) break;
      rows.push({ index, block, space: this.heights.top(index) - this.heights.top(next) });
      next = index + 1;
    }
    return { rows, space: this.heights.total - this.heights.top(next) };
  }

  /** After anything changed on the page: measures it, keeps the end in view, and asks for the rows that are missing. */
  settle(): void {
    if (this.measure()) this.redraw();
  }

  follow(): void {
    clearTimeout(this.pause);
    this.pause = undefined;
    this.pressed = false;
    this.last.top = 0;
    this.anchor.lost = false;
    this.setFollowing(true);
    this.settle();
  }

  /** Scrolls a block to the top edge, and gives its row. */
  reveal(index: number): HTMLElement | undefined {
    this.setFollowing(false);
    this.anchor = { index, above: 0, lost: true };
    flushSync(this.redraw);
    return this.rows().get(index);
  }

  rows(): Map<number, HTMLElement> {
    return this.page ? drawnRows(this.page.list) : new Map();
  }

  /** The blocks that the selection reaches over. */
  selectedSpan(): Span | undefined {
    return this.page && selectedSpan(this.page.list, this.blocks.length);
  }

  /** The block at the top edge. */
  get topIndex(): number {
    return this.anchor.index;
  }

  private listen(box: HTMLElement, list: HTMLElement, options: AddEventListenerOptions): void {
    box.addEventListener("scroll", () => this.onScroll(box), options);
    box.addEventListener("wheel", ({ deltaY }) => deltaY < 0 && this.rest(), options);
    const onFocus = () => this.noteFocus(list);
    let pointer = new MouseEvent("mousemove");
    const onMove = (event: PointerEvent) => {
      pointer = event;
    };
    const onSelection = () => {
      const known = this.selected.length;
      if (this.pressed) keepSelectionInside(box, list, pointer);
      this.selected = selectedRows(list, this.blocks.length);
      if (this.selected.length > Math.max(1, known)) this.redraw();
    };
    // Nothing moves between a press and its release; what is opened or selected then stays where it is.
    const onPress = ({ button }: PointerEvent) => {
      this.pressed = button === 0;
    };
    const onRelease = () => {
      if (!this.pressed) return;
      this.pressed = false;
      keepSelectionInside(box, list, pointer);
      if (getSelection()?.type === "Range" && this.selected.length > 0) this.setFollowing(false);
      this.rest();
    };
    const onClick = ({ target }: Event) => {
      if (!(target instanceof Element && target.closest('[aria-expanded="false"]'))) return;
      this.setFollowing(false);
      this.rest();
    };
    list.addEventListener("focusin", onFocus, options);
    // All that is heard when a visual takes the focus; when it had been in another visual, there is nothing to hear.
    window.addEventListener("blur", onFocus, options);
    list.addEventListener("pointerdown", onPress, options);
    list.addEventListener("click", onClick, options);
    document.addEventListener("pointermove", onMove, options);
    document.addEventListener("pointerup", onRelease, options);
    document.addEventListener("pointercancel", onRelease, options);
    document.addEventListener("selectionchange", onSelection, options);
  }

  private noteFocus(list: Element): void {
    this.focused = rowOf(list, document.activeElement) ?? this.focused;
  }

  private onKey(event: KeyboardEvent, box: HTMLElement): void {
    if (UPWARD_KEYS.includes(event.key)) this.rest();
    // A smooth scroll would aim at a guess. An output that scrolls by itself keeps the keys.
    if (event.shiftKey || (event.key !== "Home" && event.key !== "End")) return;
    if (event.target !== box && event.target instanceof Element && endOf(event.target) > END_SLACK) return;
    event.preventDefault();
    if (event.key === "End") this.follow();
    else box.scrollTop = 0;
  }

  private onScroll(box: HTMLElement): void {
    if (box.scrollTop > this.last.top && distanceToEnd(box) < FOLLOW_DISTANCE) this.setFollowing(true);
    // A scroll alone never pulls the view to the end.
    if (!this.measure({ pull: false })) return;
    // After a leap nothing is drawn here, and a later draw would show an empty frame first.
    if (this.covers(0)) this.redraw();
    else flushSync(this.redraw);
  }

  /** Whether the view has to be drawn again. */
  private measure({ pull } = { pull: true }): boolean {
    if (!this.page) return false;
    const { box, list } = this.page;
    this.noteFocus(list);
    if (box.clientHeight === 0) {
      // The panel covers the conversation.
      this.anchor.lost = !this.following;
      return false;
    }
    for (const [index, row] of drawnRows(list)) this.heights.measure(index, row.getBoundingClientRect().height);
    const viewTop = () => box.getBoundingClientRect().top - list.getBoundingClientRect().top;

    const resting = this.pressed || this.pause !== undefined;
    // Content that shrinks pushes the position up as well, and may have grown again before we look.
    const byReader = resting || endOf(box) === this.last.end;
    const shift = this.following ? undefined : shiftOf(this.passage, box, list);
    if (shift !== undefined) box.scrollTop += shift;
    else if (this.anchor.lost) box.scrollTop += this.heights.top(this.anchor.index) + this.anchor.above - viewTop();
    else if (byReader && box.scrollTop < this.last.top && distanceToEnd(box) > END_SLACK) this.setFollowing(false);
    if (!resting && distanceToEnd(box) <= END_SLACK) this.setFollowing(true);
    if (pull && this.following && !resting) box.scrollTop = box.scrollHeight;
    this.last = { top: box.scrollTop, end: endOf(box) };

    const top = viewTop();
    const index = this.heights.indexAt(top);
    this.anchor = { index, above: top - this.heights.top(index), lost: false };
    this.passage = this.following ? undefined : passageAt(drawnRows(list).get(index), box, list);
    return this.locate(box, top) || !this.covers(DRAWN_MARGIN);
  }

  /** Whether the place has changed. */
  private locate(box: HTMLElement, top: number): boolean {
    const { blocks, heights, place: before } = this;
    const [height, distance] = [box.clientHeight, this.following ? 0 : distanceToEnd(box)];
    const edge = distance < FOLLOW_DISTANCE ? Number.POSITIVE_INFINITY : top + height * AT_SHARE;
    const turn = lastWhere(turnCount(blocks), (at) => heights.top(turnAt(blocks, at)?.index ?? 0) <= edge);
    const left = this.following ? null : (before.left ?? blocks.content);
    const away = distance > height;
    this.place = { height, away, left, turn };
    return height !== before.height || away !== before.away || left !== before.left || turn !== before.turn;
  }

  private take(blocks: BlockList): void {
    const anchored = blockAt(this.blocks, this.anchor.index);
    const added = blocks.content - this.blocks.content;
    this.blocks = blocks;
    this.heights.update(blocks);
    if (this.following || !anchored || blockAt(blocks, this.anchor.index)?.id === anchored.id) return;
    // Another detail level has other blocks, and a rebuilt transcript other ids: the engine's anchor is gone.
    const found = indexOf(blocks, lastId(anchored));
    const index = found < 0 ? Math.min(this.anchor.index, blocks.length) : found;
    this.anchor = { index, above: this.anchor.above, lost: true };
    if (this.place.left !== null) this.place = { ...this.place, left: this.place.left + added };
  }

  private around(margin: number): Span {
    const { heights, anchor } = this;
    const height = this.place.height || innerHeight;
    const top = this.following ? heights.total - height : heights.top(anchor.index) + anchor.above;
    return heights.between(top - margin, top + height + margin);
  }

  private covers(margin: number): boolean {
    const { from, to } = this.around(margin);
    return this.span.from <= from && this.span.to >= to;
  }

  private exceeds(margin: number): boolean {
    const { from, to } = this.around(margin);
    return this.span.from < from || this.span.to > to;
  }

  private setFollowing(following: boolean): void {
    if (following === this.following) return;
    this.following = following;
    this.page?.box.toggleAttribute("data-reading", !following);
  }

  /** Leaves the position alone for a moment: pulling at the end would undo the first pixels of a scroll upward. */
  private rest(): void {
    clearTimeout(this.pause);
    this.pause = setTimeout(() => {
      this.pause = undefined;
      this.settle();
    }, PAUSE_MS);
  }
}

function endOf(box: Element): number {
  return box.scrollHeight - box.clientHeight;
}

function distanceToEnd(box: HTMLElement): number {
  return endOf(box) - box.scrollTop;
}

/** A group's calls are in some group at every detail level; its thoughts are not. */
function lastId(block: TranscriptBlock): string {
  return (block.kind === "group" && block.steps.findLast((step) => step.kind === "tool")?.id) || block.id;
}

/** -1 when no block holds the id. */
function indexOf({ older, recent }: BlockList, id: string): number {
  return [...older.blocks, ...recent.blocks].findIndex((block) => holds(block, id));
}

function holds(block: TranscriptBlock, id: string): boolean {
  return block.kind === "group" ? block.steps.some((step) => step.id === id) : block.id === id;
}
