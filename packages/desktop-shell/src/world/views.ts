// Page views: each is a canvas for the frames of its tab, and an unseen text area that holds the keyboard.

import { isBrowsers, isComposing, isSystems, strokeOf } from "../dom-events";
import type { Chord, Picked, ViewInput, ViewLook, WorldCalls } from "../world-messages";
import { element } from "./elements";
import { FrameCanvas } from "./frame-canvas";
import { layer } from "./layer";
import { tell } from "./main-process";
import { takeMouse, takeText, takeWheel } from "./view-input";
import { ViewPicker } from "./view-picker";

/** The element of the page that a view covers. It is the view's place in the order of the Tab key. */
const PLACEHOLDER = "[data-shell-view]";
const TAB_STOPS = "a[href], button, input, select, textarea, summary, iframe, [contenteditable], [tabindex]";

class View {
  readonly keyboard = element("textarea", { tabIndex: -1, spellcheck: false });
  readonly canvas = new FrameCanvas();
  private readonly notice = element("p", { role: "status" });
  /**
   * Initializers run in order: this one needs the three elements above, and the picker below needs
   * this box.
   */
  private readonly box = element("div", { className: "view" }, this.canvas.element, this.notice, this.keyboard);
  readonly picker = new ViewPicker(this.box, (picked: Picked) => tell({ kind: "picked", view: this.id, picked }));

  constructor(private readonly id: number) {
    takeMouse(this.box, this.keyboard, this.send);
    takeWheel(this.box, this.send);
    takeText(this.keyboard, this.send);
    layer().append(this.box);
  }

  /**
   * An arrow function in a field, because the constructor hands it on without its object.
   */
  readonly send = (input: ViewInput): void => tell({ kind: "view-input", view: this.id, input });

  hasKeyboard(): boolean {
    // The document's own `activeElement` names only the layer's host; which element inside it has
    // the focus is known to the shadow root alone.
    return layer().activeElement === this.keyboard;
  }

  /**
   * A look may hold only what has changed: what is undefined stays as it is, while an empty notice
   * removes the one shown.
   */
  show({ box, label, cursor, tooltip, caret, notice }: ViewLook): void {
    const px = (length: number) => `${length}px`;
    if (box)
      Object.assign(this.box.style, { left: px(box.x), top: px(box.y), width: px(box.width), height: px(box.height) });
    if (caret) Object.assign(this.keyboard.style, { left: px(caret.x), top: px(caret.y) });
    if (label !== undefined) this.keyboard.ariaLabel = label;
    if (cursor !== undefined) this.box.style.cursor = cursor;
    if (tooltip !== undefined) this.box.title = tooltip;
    if (notice !== undefined) this.notice.replaceChildren(...(notice ? [notice] : []));
    // Follows the move, since the placeholder is found by the view's place. If the page had
    // already focused it, no further focusin would come to hand the keyboard over.
    if (box) this.takeKeyboardFrom(document.activeElement);
  }

  takeKeyboardFrom(focused: EventTarget | null): void {
    if (focused && focused === this.placeholder()) this.keyboard.focus({ preventScroll: true });
  }

  leave(backwards: boolean): void {
    if (!this.hasKeyboard()) return;
    const own = this.placeholder();
    // The view's own place stays in the list even if it is hidden or out of the Tab order, as the
    // search starts from it.
    const stops = [...document.querySelectorAll<HTMLElement>(TAB_STOPS)].filter(
      (stop) => stop === own || (stop.tabIndex >= 0 && stop.checkVisibility({ visibilityProperty: true })),
    );
    if (backwards) stops.reverse();
    const at = own ? stops.indexOf(own) : -1;
    // With stops A, V, B, C and the view at V, this tries B, C, A; backwards it tries A, C, B. V
    // itself is left out, as it would hand the focus straight back. An element that refuses the
    // focus leaves it here, and the next one is tried.
    for (const stop of [...stops.slice(at + 1), ...stops.slice(0, Math.max(at, 0))]) {
      stop.focus();
      if (!this.hasKeyboard()) return;
    }
  }

  pass(chord: Chord): void {
    const { key, code, control, shift, alt, meta } = chord;
    const held = { ctrlKey: control, shiftKey: shift, altKey: alt, metaKey: meta };
    const event = new KeyboardEvent("keydown", { key, code, ...held, bubbles: true, cancelable: true });
    // False if the page called `preventDefault`. A made event sets off nothing in the browser, so
    // a chord that the page left alone is reported to the main process instead.
    const isLeftAlone = (this.placeholder() ?? document.body).dispatchEvent(event);
    if (isLeftAlone && isBrowsers(event)) tell({ kind: "chord", chord });
  }

  /** The keyboard goes back to the page; the view that shows there next takes it from there. */
  remove(): void {
    // Looked up before the box goes, because a removed box has no place to search under.
    const heir = this.hasKeyboard() ? this.placeholder() : undefined;
    this.box.remove();
    heir?.focus({ preventScroll: true });
  }

  private placeholder(): HTMLElement | undefined {
    // The middle of the box decides. The list holds all elements at that point, from the top down,
    // so it reaches through the layer to the page.
    const { x, y, width, height } = this.box.getBoundingClientRect();
    const under = document.elementsFromPoint(x + width / 2, y + height / 2);
    return under.find((one): one is HTMLElement => one.matches(PLACEHOLDER));
  }
}

type ViewCalls = Pick<
  WorldCalls,
  "showView" | "removeView" | "drawView" | "leaveView" | "passChord" | "pickInView" | "editInView"
>;

function tellScreen(): void {
  tell({ kind: "screen", pixelRatio: devicePixelRatio, visible: document.visibilityState === "visible" });
}

/** Of a change of zoom, or a move to a screen of another scale. */
function followPixelRatio(): void {
  const changed = () => {
    tellScreen();
    followPixelRatio();
  };
  // The query names the current ratio, so it can only tell that this one ends. Going from 1.5 to 2
  // fires it once, and `changed` then sets up a new query for 2.
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener("change", changed, { once: true });
}

/** Call before the page's scripts run: none of them may hear what is typed into a site. */
export function serveViews(): ViewCalls {
  const views = new Map<number, View>();
  const focused = () => [...views.values()].find((view) => view.hasKeyboard());
  const hearKey = (event: KeyboardEvent) => {
    // Made events pass through to the page, among them those that `View.pass` dispatches while the
    // view has the keyboard.
    const view = event.isTrusted ? focused() : undefined;
    if (!view) return;
    // Stopped before the test for composing: the page hears none of these keys, yet those of an
    // input method keep their default and reach the text area.
    event.stopImmediatePropagation();
    if (isComposing(event) || isSystems(event)) return;
    // Keeps the key from also typing into the text area, which would send its text a second time.
    event.preventDefault();
    view.send({ kind: "key", stroke: strokeOf(event) });
  };
  for (const type of ["keydown", "keyup"] as const) addEventListener(type, hearKey, true);
  addEventListener("focusin", ({ target }) => {
    if (!(target instanceof Element && target.matches(PLACEHOLDER))) return;
    for (const view of views.values()) view.takeKeyboardFrom(target);
  });
  let following = false;

  function open(id: number): View {
    if (!following) {
      document.addEventListener("visibilitychange", tellScreen);
      followPixelRatio();
    }
    following = true;
    const view = new View(id);
    views.set(id, view);
    tellScreen();
    return view;
  }

  return {
    showView: (id, look) => (views.get(id) ?? open(id)).show(look),
    removeView(id) {
      const view = views.get(id);
      // Leaves the map first: `remove` focuses the placeholder, and the focusin listener offers
      // that to the views still in it.
      views.delete(id);
      view?.remove();
    },
    drawView: async (id, ...frame) => views.get(id)?.canvas.draw(...frame),
    leaveView: (id, backwards) => views.get(id)?.leave(backwards),
    passChord: (id, chord) => views.get(id)?.pass(chord),
    pickInView: (id, ...wish) => views.get(id)?.picker.open(...wish),
    editInView(command) {
      // Without a focused view nothing is sent, and the result false tells the caller so.
      const view = focused();
      view?.send({ kind: "edit", command });
      return view !== undefined;
    },
  };
}
