// Popup menus and the menu bar.

import { afterThePage } from "../dom-events";
import type { Point } from "../types";
import { MENU_BAR_HEIGHT, type MenuEntry, type MenuPath, type WorldState } from "../world-messages";
import { element, icon } from "./elements";
import { layer, showModal } from "./layer";
import { tell } from "./main-process";

/** The bar, or one open menu. */
interface Level {
  readonly box: HTMLElement;
  /**
   * Indexes that lead from the root entries to this level: empty for the root, [2] for the submenu
   * of its third entry, whose own first entry then has [2, 0].
   */
  readonly path: MenuPath;
  readonly items: readonly Item[];
}

interface Item {
  readonly node: HTMLButtonElement;
  readonly path: MenuPath;
  readonly label: string;
  readonly submenu: readonly MenuEntry[] | null;
}

const EDGE = 4;
const LIST_HEIGHT = "min(400px, 100vh - 8px)";

function drawLevel(role: "menu" | "menubar", entries: readonly MenuEntry[], path: MenuPath): Level {
  const items: Item[] = [];
  const nodes = entries.map((entry, index) => {
    if (entry.kind === "separator") return element("hr");
    const { label, keys, submenu, enabled, checked } = entry;
    const node = element(
      "button",
      { role: "menuitem", tabIndex: -1, disabled: !enabled, ariaLabel: label, ariaHasPopup: submenu && "menu" },
      element("span", { className: "label" }, label),
      role === "menu" && (submenu || checked ? icon(checked ? "check" : "more") : element("kbd", {}, keys)),
    );
    if (checked !== undefined) Object.assign(node, { role: "menuitemradio", ariaChecked: String(checked) });
    // Disabled entries are drawn but cannot be reached. The index still counts them and the
    // separators: of an item, a separator and an item, the last has the path [2] but is items[1].
    if (enabled) items.push({ node, path: [...path, index], label, submenu });
    return node;
  });
  return { box: element("div", { role, tabIndex: -1 }, ...nodes), path, items };
}

/** `instead`: where its right edge goes when there is no room to the right. */
function place(box: HTMLElement, { x, y }: Point, instead = innerWidth - EDGE): void {
  // In a window 1000 wide, a box of 200 at x = 900 would end at 1100, beyond 996, so its left edge
  // goes to 796. A submenu passes its parent item's left edge as `instead` and so flips to the
  // other side.
  const left = x + box.offsetWidth > innerWidth - EDGE ? instead - box.offsetWidth : x;
  box.style.left = `${Math.max(EDGE, left)}px`;
  box.style.top = `${Math.max(EDGE, Math.min(y, innerHeight - EDGE - box.offsetHeight))}px`;
}

function isAt(node: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = node.getBoundingClientRect();
  return x >= left && x < right && y >= top && y < bottom;
}

let open: OpenMenus | undefined;

/** From a menu's opening until something is chosen or it is left. */
class OpenMenus {
  private readonly sheet = element("dialog", { className: "menus" });
  private readonly levels: Level[] = [];
  private readonly closeSheet: () => void;
  private readonly listening = new AbortController();

  constructor(
    private readonly first: Level,
    private readonly done: (path: MenuPath | null) => void,
  ) {
    // Must come before the assignment: `close` does nothing for a menu that is not the open one,
    // so the former menu's `done` would not be called.
    open?.close();
    open = this;
    // Comes before the boxes are focused or placed, since an element outside the document takes no
    // focus and has no size.
    this.closeSheet = showModal(this.sheet, (event) => this.onKey(event));
    this.add(first);
    this.sheet.onclick = this.sheet.oncontextmenu = (event) => {
      event.preventDefault();
      if (event.target === this.sheet || (this.isBar(first) && event.target === first.box)) this.close();
    };
    this.sheet.onmousedown = (event) => event.preventDefault(); // keeps the page's selection, which Copy needs
    for (const type of ["blur", "resize"])
      addEventListener(type, () => this.close(), { signal: this.listening.signal });
    first.box.focus();
  }

  close(path: MenuPath | null = null): void {
    // Keeps `done` to one call, however many ways of closing coincide.
    if (open !== this) return;
    open = undefined;
    this.listening.abort();
    this.closeSheet();
    this.done(path);
  }

  /** Marks an item, and shows its submenu in place of whatever was open below its level. */
  unfold(level: Level, item: Item): Level | undefined {
    this.foldTo(level);
    item.node.focus();
    if (!item.submenu) return undefined;
    const below = drawLevel("menu", item.submenu, item.path);
    below.box.ariaLabel = item.label;
    item.node.ariaExpanded = "true";
    this.add(below);
    // Placed only after `add` has put the box into the document, because `place` needs its width
    // and height.
    const { left, right, top, bottom } = item.node.getBoundingClientRect();
    if (this.isBar(level)) place(below.box, { x: left, y: bottom + 2 });
    else place(below.box, { x: right, y: top - EDGE }, left);
    return below;
  }

  private isBar(level: Level): boolean {
    return level.box.role === "menubar";
  }

  private add(level: Level): void {
    this.levels.push(level);
    this.sheet.append(level.box);
    for (const item of level.items) {
      const { node } = item;
      // Without these conditions, each small movement over an item would tear down its submenu and
      // draw it anew.
      node.onpointermove = () => node.ariaExpanded !== "true" && !node.matches(":focus") && this.unfold(level, item);
      node.onclick = () => {
        if (!item.submenu) this.close(item.path);
        else if (this.isBar(level) && node.ariaExpanded === "true") this.close();
        else this.unfold(level, item);
      };
    }
  }

  private foldTo(level: Level): void {
    // With a bar, a menu and its submenu open, folding to the bar takes out the other two; the
    // given level stays.
    for (const deeper of this.levels.splice(this.levels.indexOf(level) + 1)) deeper.box.remove();
    for (const { node } of level.items) if (node.ariaExpanded) node.ariaExpanded = "false";
  }

  private enter(level: Level, item: Item | undefined): void {
    // By keyboard the focus goes on to the submenu's first enabled item, while `unfold` alone
    // leaves it on the parent.
    if (item?.submenu) this.unfold(level, item)?.items[0]?.node.focus();
    else if (item) this.close(item.path);
  }

  private leave(level: Level): void {
    const above = this.levels[this.levels.indexOf(level) - 1];
    if (!above) return void this.close();
    this.foldTo(above);
    // Compares arrays by identity, which works because `unfold` hands the item's own path to
    // `drawLevel`; a copy would match nothing.
    above.items.find(({ path }) => path === level.path)?.node.focus();
  }

  private walkBar(by: number): void {
    const { items } = this.first;
    const at = items.findIndex(({ node }) => node.ariaExpanded === "true" || node === layer().activeElement);
    // The remainder keeps its sign and `at` counts negative indexes from the end: of three items,
    // 0 - 1 gives -1, the last, and 2 + 1 gives 0.
    const next = items.at((at + by) % items.length);
    if (this.levels.length > 1) this.enter(this.first, next);
    else next?.node.focus();
  }

  private onKey(event: KeyboardEvent): void {
    // Otherwise Enter would also click the focused button by itself.
    event.preventDefault();
    const { key } = event;
    const focused = layer().activeElement;
    const level = this.levels.find(({ box }) => box.contains(focused)) ?? this.first;
    // Undefined while the box itself has the focus, as in a popup just opened: Enter then does
    // nothing and ArrowDown takes the first item.
    const item = level.items.find(({ node }) => node === focused);
    const above = this.levels[this.levels.indexOf(level) - 1];
    const onBar = this.isBar(level);

    // The order of the cases matters. ArrowRight unfolds a submenu where there is one and walks
    // the bar only otherwise; ArrowLeft leaves a nested menu, but directly below the bar it goes
    // to the neighbour. Escape goes back one level, except on the bar or directly below it, where
    // it closes everything.
    if (["Tab", "Alt", "F10"].includes(key)) this.close();
    else if (key === "Escape") onBar || (above && this.isBar(above)) ? this.close() : this.leave(level);
    else if (key === "Enter" || key === " " || (onBar && key === "ArrowDown")) this.enter(level, item);
    else if (key === "ArrowRight" && !onBar && item?.submenu) this.enter(level, item);
    else if (key === "ArrowLeft" && above && !this.isBar(above)) this.leave(level);
    else if (key === "ArrowRight" || key === "ArrowLeft")
      this.isBar(this.first) && this.walkBar(key === "ArrowRight" ? 1 : -1);
    else this.walk(level, itemForKey(level.items, item, key));
  }

  private walk(level: Level, to: Item | undefined): void {
    if (!to) return;
    this.foldTo(level);
    to.node.focus();
  }
}

/** Arrows go round; a letter leads to the next item that begins with it. */
function itemForKey(items: readonly Item[], current: Item | undefined, key: string): Item | undefined {
  const at = current ? items.indexOf(current) : -1;
  // From B in A, B, C this gives C, A, B. The current item comes last, so a letter that fits no
  // other finds it again.
  const following = [...items.slice(at + 1), ...items.slice(0, at + 1)];
  if (key === "ArrowDown") return following[0];
  if (key === "ArrowUp") return items.at(Math.max(at, 0) - 1);
  if (key === "Home" || key === "End") return items.at(key === "Home" ? 0 : -1);
  return key.length === 1
    ? following.find(({ label }) => label.toLowerCase().startsWith(key.toLowerCase()))
    : undefined;
}

export function closeMenus(): void {
  open?.close();
}

export function popup(entries: readonly MenuEntry[], at: Point, leastWidth?: number): Promise<MenuPath | null> {
  return new Promise((resolve) => {
    const level = drawLevel("menu", entries, []);
    new OpenMenus(level, resolve);
    // The width is set before `place` measures the box.
    if (leastWidth !== undefined)
      Object.assign(level.box.style, { minWidth: `${leastWidth}px`, maxHeight: LIST_HEIGHT });
    place(level.box, at);
    // Takes the focus over from the box, so that the arrows start at the checked entry.
    level.items.find(({ node }) => node.ariaChecked === "true")?.node.focus();
  });
}

export class MenuBar {
  private state: WorldState | undefined;
  private resting: Level | undefined;

  /** Alt by itself and F10 move the focus into the bar. */
  constructor() {
    // True from the press of Alt to its release, unless something comes between: in Alt+F, the
    // press of F clears it.
    let altAlone = false;
    addEventListener("keydown", (event) => (altAlone = event.key === "Alt" && !event.ctrlKey && !event.shiftKey), true);
    for (const type of ["pointerdown", "wheel", "blur"])
      addEventListener(type, () => (altAlone = false), { capture: true, passive: true });
    afterThePage("keyup", (event) => {
      if (altAlone && event.key === "Alt") this.focus(event);
      altAlone = false;
    });
    afterThePage("keydown", (event) => event.key === "F10" && !event.shiftKey && this.focus(event));
    for (const type of ["mousedown", "click"] as const) addEventListener(type, (event) => this.catchPress(event), true);
  }

  /** A modal dialog of the page makes the bar inert, and its presses go to the page: they are known by their place. */
  private catchPress(event: MouseEvent): void {
    const { resting } = this;
    // Clicks without a pointer have a `detail` of 0, the `node.click()` below among them. Events
    // that reach the layer by themselves need no help. A bar that is not in the document has an
    // empty rectangle, so no place is in it.
    if (!resting || event.detail === 0 || event.target === layer().host || !isAt(resting.box, event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type === "click") resting.items.find(({ node }) => isAt(node, event))?.node.click();
  }

  show(state: WorldState): void {
    // An open menu's paths would lead to other items.
    if (JSON.stringify(state.menuBar) !== JSON.stringify(this.state?.menuBar)) closeMenus();
    this.state = state;
    this.resting?.box.remove();
    this.resting = this.draw();
    // A bar on call stays out of the layer, but is kept: `focus` acts only when there is one.
    if (!this.resting || state.barOnCall) return;
    this.resting.box.onmousedown = (event) => event.preventDefault(); // the focus stays in the page
    for (const [index, { node }] of this.resting.items.entries()) node.onclick = () => this.activate(index, true);
    layer().prepend(this.resting.box);
  }

  private draw(): Level | undefined {
    if (!this.state?.menuBar) return undefined;
    const level = drawLevel("menubar", this.state.menuBar, []);
    level.box.ariaLabel = this.state.texts.menuBar;
    level.box.style.background = this.state.barOnCall ? "var(--ground)" : this.state.background;
    if (this.state.barOnCall) level.box.style.height = `${MENU_BAR_HEIGHT}px`;
    return level;
  }

  private focus(event: KeyboardEvent): void {
    if (!this.resting) return;
    event.preventDefault();
    this.activate(0, false);
  }

  /** What is outside a modal element takes no input, so a second bar is drawn inside it, over the first. */
  private activate(index: number, unfolded: boolean): void {
    const level = this.draw();
    // The index counts enabled items, not entries. It fits the new level because both bars are
    // drawn from the same state.
    const item = level?.items[index];
    if (!level || !item) return;
    const menus = new OpenMenus(level, (path) => path && tell({ kind: "bar-chosen", path }));
    if (unfolded) menus.unfold(level, item);
    else item.node.focus();
  }
}
