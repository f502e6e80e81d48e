// A folder's contents in a file dialog. Only the rows that show are drawn.

import type { FolderEntry } from "../world-messages";
import { element, icon } from "./elements";

/**
 * The total height, the place of each row and the scrolling are all computed from this, so a row
 * must really be this high.
 */
const ROW_HEIGHT = 26;
/**
 * Ten of these lie above the visible part, which leaves 50 rows, or 1300 pixels, from its top
 * downwards. A higher box would show a gap.
 */
const ROWS_DRAWN = 60;
const PAGE_ROWS = 10;
const TYPING_PAUSE_MS = 800;

interface FileListOptions {
  readonly label: string;
  readonly emptyText: string;
  /** Ctrl and Shift select more than one. */
  readonly several: boolean;
  canSelect(entry: FolderEntry): boolean;
  onSelect(entry: FolderEntry | undefined): void;
  onOpen(entry: FolderEntry): void;
}

export class FileList {
  readonly box = element("div", { className: "list", role: "listbox", tabIndex: 0 });
  /** The one that was selected last, from which the arrows go on. */
  current: FolderEntry | undefined;
  private selection = new Set<FolderEntry>();
  /** Where a range begins. */
  private anchor: FolderEntry | undefined;
  private readonly rows = element("div", { role: "presentation" });
  private entries: readonly FolderEntry[] = [];
  private drawn = new Map<FolderEntry, HTMLElement>();
  private typed = { text: "", at: 0 };

  constructor(private readonly options: FileListOptions) {
    this.box.ariaLabel = options.label;
    this.box.ariaMultiSelectable = String(options.several);
    this.box.append(this.rows);
    this.box.onscroll = () => this.draw();
    // Clicks on rows bubble up to here as well; only one on the empty space clears the selection.
    this.box.onclick = ({ target }) => (target === this.box || target === this.rows) && this.select(undefined);
  }

  show(entries: readonly FolderEntry[]): void {
    this.entries = entries;
    this.current = this.anchor = undefined;
    this.selection.clear();
    this.typed.text = "";
    // The full height is set although few rows exist, so the scroll bar is right: 1000 entries
    // make 26000 pixels.
    this.rows.style.height = `${entries.length * ROW_HEIGHT}px`;
    this.box.scrollTop = 0;
    this.box.dataset["empty"] = entries.length === 0 ? this.options.emptyText : "";
    this.draw();
  }

  /** In the list's order. */
  selected(): FolderEntry[] {
    return this.entries.filter((entry) => this.selection.has(entry));
  }

  /** False for a key that means nothing here. */
  onKey(event: KeyboardEvent): boolean {
    const { key, timeStamp } = event;
    const choices = this.entries.filter(this.options.canSelect);
    // With nothing selected this is -1, so ArrowDown leads to the first entry; ArrowUp gives -2,
    // which is clamped to the first as well.
    const at = this.current ? choices.indexOf(this.current) : -1;
    const moves: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + PAGE_ROWS,
      PageUp: at - PAGE_ROWS,
      Home: 0,
      End: choices.length,
    };
    const to = moves[key];
    if (to !== undefined) {
      // Clamping keeps PageDown and End on the last entry. With no choices the index is 0 and the
      // entry undefined, which clears the selection.
      this.select(choices[Math.max(0, Math.min(to, choices.length - 1))], event);
      return true;
    }
    if (key.length !== 1) return false;
    // Keys in quick succession build one beginning: "r" and then "e" within 800 ms looks for "re",
    // while after a pause "e" starts anew. If nothing matches, the current entry stays.
    const text = (timeStamp - this.typed.at < TYPING_PAUSE_MS ? this.typed.text : "") + key.toLowerCase();
    this.typed = { text, at: timeStamp };
    this.select(choices.find(({ name }) => name.toLowerCase().startsWith(text)) ?? this.current);
    return true;
  }

  private select(entry: FolderEntry | undefined, event?: KeyboardEvent | MouseEvent): void {
    // Where only one entry may be selected, the event is dropped and with it the effect of Shift,
    // Ctrl and Meta.
    const held = this.options.several ? event : undefined;
    this.current = entry;
    if (entry && this.anchor && held?.shiftKey) {
      // The anchor stays put, so further Shift steps grow or shrink the same range. It may lie
      // after the entry: 5 and 2 give the slice from 2 to 6, both ends included.
      const ends = [this.anchor, entry].map((end) => this.entries.indexOf(end));
      this.selection = new Set(this.entries.slice(Math.min(...ends), Math.max(...ends) + 1));
    } else {
      this.anchor = entry;
      if (!held?.ctrlKey && !held?.metaKey) this.selection.clear();
      // `delete` tells whether the entry was selected, so with Ctrl or Meta this toggles it.
      // Without them the set has just been cleared, and the entry is always added.
      if (entry && !this.selection.delete(entry)) this.selection.add(entry);
    }
    if (entry) {
      const top = this.entries.indexOf(entry) * ROW_HEIGHT;
      // The smallest scroll position that shows the row's lower edge, with `offsetTop` counted for
      // the space above and below. For row 20 in a box of 260 pixels with an offset of 4, that is
      // 520 + 26 + 8 - 260 = 294. A row already in view causes no scrolling.
      const least = top + ROW_HEIGHT + 2 * this.rows.offsetTop - this.box.clientHeight;
      this.box.scrollTop = Math.min(top, Math.max(this.box.scrollTop, least));
    }
    this.draw();
    this.options.onSelect(entry);
  }

  /** Rows that stay are kept: a double click needs the same element twice. */
  private draw(): void {
    // Drawing starts ten rows above the visible part, so that short scrolls find rows ready. At a
    // scroll position of 1000 the top row is 38, and rows 28 to 87 are drawn.
    const first = Math.max(0, Math.floor(this.box.scrollTop / ROW_HEIGHT) - PAGE_ROWS);
    const wanted = this.entries.slice(first, first + ROWS_DRAWN);
    const before = this.drawn;
    this.drawn = new Map(wanted.map((entry) => [entry, before.get(entry) ?? this.row(entry)] as const));
    for (const [entry, row] of before) if (!this.drawn.has(entry)) row.remove();
    for (const [offset, [entry, row]] of [...this.drawn].entries()) {
      row.style.top = `${(first + offset) * ROW_HEIGHT}px`;
      // Only some rows exist in the document, so assistive technology has to be told the true
      // position and total.
      row.ariaPosInSet = String(first + offset + 1);
      row.ariaSetSize = String(this.entries.length);
      row.ariaSelected = String(this.selection.has(entry));
      if (this.rows.children[offset] !== row) this.rows.insertBefore(row, this.rows.children[offset] ?? null);
    }
    // The focus stays on the box, and this names the active row for screen readers. It is null
    // while that row is scrolled out of the drawn part.
    this.box.ariaActiveDescendantElement = (this.current && this.drawn.get(this.current)) ?? null;
  }

  private row(entry: FolderEntry): HTMLElement {
    const row = element(
      "div",
      { role: "option" },
      icon(entry.folder ? "folder" : "file"),
      element("span", {}, entry.name),
    );
    // A row that cannot be selected gets no handlers, and the click handler of the box ignores it
    // too, so clicking it keeps the selection.
    if (!this.options.canSelect(entry)) return Object.assign(row, { ariaDisabled: "true" });
    row.onclick = (event) => this.select(entry, event);
    row.ondblclick = () => this.options.onOpen(entry);
    return row;
  }
}
