// Runs in the page under test: finds what a target describes, as a user would see it.
import type { Point } from "../types";
import type { Need, Query, SentWords, Sighting } from "./target";

/**
 * Both kinds offer the same calls for searching, hit testing and animations. A shadow tree must be
 * passed as a root of its own, because `querySelectorAll` on the document does not enter it.
 */
type Root = Document | ShadowRoot;

/**
 * Elements whose own text serves as their name. Others, such as a plain `div`, need a label or an
 * attribute. `^=menuitem` takes in the checkbox and radio kinds of menu items too.
 */
const NAMED_BY_CONTENT =
  "button, a, summary, option, h1, h2, h3, h4, [role=button], [role=link], [role=tab], [role=option], [role=treeitem], [role^=menuitem], [role=checkbox], [role=radio], [role=switch]";
const DISABLED = ":disabled, [aria-disabled=true]";
const CLICK_EVENTS = "pointerdown mousedown contextmenu pointerup mouseup click auxclick dblclick".split(" ");
const LONGEST_EXCERPT = 700;

/** This script runs anew for every question: what must last until the next one is kept on the window. */
const kept: Window & { endClickWatch?: () => boolean } = window;

const tidy = (text: string | null | undefined) => (text ?? "").replace(/\s+/g, " ").trim();
const excerpt = (text: string) => (text.length > LONGEST_EXCERPT ? `${text.slice(0, LONGEST_EXCERPT)}…` : text);

/**
 * A string must equal the whole text, while a pattern may match any part of it. The pattern is
 * built anew for each test, so a `g` flag carries no position over from the text before.
 */
function fits(words: SentWords, text: string): boolean {
  return typeof words === "string" ? text === tidy(words) : new RegExp(words.source, words.flags).test(text);
}

/**
 * Needs a box with an area, and `visibility: hidden` counts as hidden. An element that is merely
 * transparent still passes.
 */
function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && element.checkVisibility({ visibilityProperty: true });
}

/** With `content-visibility: auto` an element has its box from the start, but its text only from a later frame on. */
function awaitsDrawing(element: Element): boolean {
  if (tidy(element.textContent) === "" || tidy(shownText(element)) !== "") return false;
  return [element, ...element.querySelectorAll("*")].some(
    (one) =>
      one.checkVisibility() &&
      (getComputedStyle(one).contentVisibility === "auto" || !one.checkVisibility({ contentVisibilityAuto: true })),
  );
}

/**
 * For a field this is what was typed; its placeholder does not count.
 */
function shownText(element: Element): string {
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) return element.value;
  return drawnText(element);
}

function drawnText(element: Element): string {
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
  return element instanceof HTMLElement ? element.innerText : (element.textContent ?? "");
}

/** Also the element's own words alone, for a button that holds a word and its keys. */
function textsOf(element: Element): string[] {
  // `<button>Save <kbd>Ctrl+S</kbd></button>` yields both "Save Ctrl+S" and "Save", and a query
  // may match either.
  const own = [...element.childNodes].flatMap((node) => (node instanceof Text ? node.data : [])).join("");
  return [drawnText(element), own].map(tidy).filter(Boolean);
}

/**
 * A name from `aria-labelledby`, or else `aria-label`, stands alone. Only when that is empty do
 * labels, content and attributes count, and then each of them is a name that can match.
 */
function namesOf(element: Element, root: Root): string[] {
  const by = element.getAttribute("aria-labelledby")?.split(" ");
  const given = tidy(by?.map((id) => root.getElementById(id)?.textContent).join(" ") ?? element.ariaLabel);
  if (given) return [given];
  const labels = "labels" in element && element.labels instanceof NodeList ? [...element.labels] : [];
  return [
    ...labels.flatMap((label) => (label instanceof Element ? textsOf(label) : [])),
    ...(element.matches(NAMED_BY_CONTENT) ? textsOf(element) : []),
    ...["alt", "title", "placeholder"].map((name) => tidy(element.getAttribute(name))),
  ].filter(Boolean);
}

/**
 * A shadow root has no body, so its top elements take that place.
 */
function scopesOf(root: Root, { within }: Query): Element[] {
  if (within) return [...root.querySelectorAll(within)];
  return root instanceof Document ? [root.body].filter(Boolean) : [...root.children];
}

function candidates(root: Root, { selector = "*", within }: Query): Element[] {
  const scopes = within ? [...root.querySelectorAll(within)] : [root];
  // Nested scopes find the same element more than once; the set keeps it once, at its first place.
  return [...new Set(scopes.flatMap((scope) => [...scope.querySelectorAll(selector)]))];
}

function visibleMatches(root: Root, query: Query): Element[] {
  const { text, label, nth } = query;
  let found = candidates(root, query).filter(isVisible);
  if (label !== undefined) found = found.filter((one) => namesOf(one, root).some((name) => fits(label, name)));
  if (text !== undefined) {
    const having = found.filter((one) => textsOf(one).some((shown) => fits(text, shown)));
    // Keeps the innermost matches. For a button "OK" alone in a `div`, both have that text, and
    // only the button stays.
    found = having.filter((one) => !having.some((inner) => inner !== one && one.contains(inner)));
  }
  // A negative `nth` counts from the end, so -1 is the last match. One past the end gives an empty
  // list, not a list that holds undefined.
  return nth === undefined ? found : found.slice(nth).slice(0, 1);
}

function sketch(element: Element): string {
  const classes = [...element.classList].map((name) => `.${name}`).join("");
  return `<${element.localName}${element.id && `#${element.id}`}${classes}> "${tidy(shownText(element)).slice(0, 60)}"`;
}

function whatShows(root: Root, query: Query): string {
  const scopes = scopesOf(root, query);
  if (scopes.length === 0) return `nothing matches "${query.within ?? "body"}".`;
  if (query.label !== undefined) {
    const names = candidates(root, query).flatMap((one) => (isVisible(one) ? namesOf(one, root).slice(0, 1) : []));
    return `nothing visible has that name. The names there: ${excerpt([...new Set(names)].join(" | "))}`;
  }
  // Being hidden is named as the reason only when nothing but the selector and scope was asked
  // for. With a text or an `nth`, the elements found may simply be the wrong ones.
  const hidden = query.text === undefined && query.nth === undefined && candidates(root, query).length > 0;
  const shown = excerpt(
    scopes
      .filter(isVisible)
      .map(shownText)
      .join("\n")
      .trim()
      .replace(/\s*\n\s*/g, " | "),
  );
  return `${hidden ? "it is there but not visible" : "nothing visible matches"}. What shows: ${shown || "no text"}`;
}

/** A page that is not drawn has no animation frames. */
function nextFrame(): Promise<unknown> {
  return new Promise((resolve) => {
    requestAnimationFrame(resolve);
    setTimeout(resolve, 200);
  });
}

/**
 * A hit counts on the element or inside it, on the label of that control, or on an ancestor when
 * the element itself lets the pointer through.
 */
function meets(element: Element, hit: EventTarget | null): boolean {
  if (!(hit instanceof Element)) return false;
  const letsThrough = getComputedStyle(element).pointerEvents === "none";
  return element.contains(hit) || hit.closest("label")?.control === element || (letsThrough && hit.contains(element));
}

/** The first of a few points of the element at which the pointer would meet it, else what covers it. */
function reach(root: Root, element: Element): Point | Element | null {
  // A link that wraps over two lines has two boxes, and the middle of the area around both may
  // miss the link. So the first box with an area is used.
  const box = [...element.getClientRects()].find(({ width, height }) => width * height > 0);
  if (!box) return null;
  // Cuts the box down to the window. One that spans -100 to 300 becomes 0 to 300, and the points
  // tried across are 150, 45 and 255.
  const [left, right] = [Math.max(box.left, 0), Math.min(box.right, innerWidth)];
  const [top, bottom] = [Math.max(box.top, 0), Math.min(box.bottom, innerHeight)];
  const points = [0.5, 0.15, 0.85].flatMap((across) =>
    [0.5, 0.15, 0.85].map((down) => ({ x: left + (right - left) * across, y: top + (bottom - top) * down })),
  );
  const middle = root.elementFromPoint((left + right) / 2, (top + bottom) / 2);
  return points.find(({ x, y }) => meets(element, root.elementFromPoint(x, y))) ?? middle;
}

function sighting(element: Element, point?: Point): Sighting {
  const { x, y, width, height } = element.getBoundingClientRect();
  const middle = { x: x + width / 2, y: y + height / 2 };
  return { kind: "found", point: point ?? middle, box: { x, y, width, height }, text: shownText(element) };
}

/**
 * Being seen asks for no scrolling and no hit test: an element below the fold or under another one
 * still counts.
 */
function look(element: Element): Sighting {
  if (awaitsDrawing(element)) return { kind: "missing", reason: `the text of ${sketch(element)} is not drawn.` };
  return sighting(element);
}

async function approach(root: Root, element: Element, need: Need): Promise<Sighting> {
  const missing = (why: string): Sighting => ({ kind: "missing", reason: `${sketch(element)} ${why}.` });
  // `closest` also catches a word or icon inside a disabled button.
  if (need === "usable" && element.closest(DISABLED)) return missing("is disabled");
  const control = need === "usable" && element.closest("button, input, select, textarea, a");
  if (control && getComputedStyle(control).pointerEvents === "none") return missing("takes no clicks");
  const isPoint = (reached: Point | Element | null): reached is Point =>
    reached !== null && !(reached instanceof Element);
  // Scrolls as little as possible first, and to the centre only if the element is still out of
  // reach, for instance under a fixed header. Instant scrolling keeps the page from still gliding
  // during the check for movement below.
  for (const block of ["nearest", "center"] as const)
    if (!isPoint(reach(root, element))) element.scrollIntoView({ block, inline: "nearest", behavior: "instant" });

  const place = () => JSON.stringify(element.getBoundingClientRect());
  await nextFrame();
  // The first frame lets the scrolling take effect; the place is then compared across a second
  // one. An element in motion is refused, because the click would land where it used to be.
  const before = place();
  await nextFrame();
  if (!element.isConnected) return missing("keeps being replaced");
  if (place() !== before) return missing("keeps moving");
  const reached = reach(root, element);
  if (isPoint(reached)) return sighting(element, reached);
  return missing(reached ? `is covered by ${sketch(reached)}` : "lies outside the window");
}

/**
 * Allows one pixel for rounding. An element that is no longer visible did not slip away: a menu
 * entry may well vanish as soon as it is pressed.
 */
function slippedAway(element: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return isVisible(element) && (x < left - 1 || x > right + 1 || y < top - 1 || y > bottom + 1);
}

/** The page may shift between the last look and the click. A press beside its target is kept from the page. */
function watchClick(root: Root, query: Query): void {
  // The targets are settled before the press, so an element that appears afterwards is not taken
  // for one.
  const targets = visibleMatches(root, query);
  const watch = new AbortController();
  const options = { capture: true, signal: watch.signal };
  let pressed: Element | undefined;
  let missed = false;
  function onPress({ target }: Event): void {
    pressed = targets.find((one) => meets(one, target) && !one.closest(DISABLED));
    missed = !pressed;
  }
  function onRelease(event: PointerEvent): void {
    if (pressed) missed = slippedAway(pressed, event);
  }
  // Holds events back only when the press met no target. If a target was pressed and then slipped
  // away, the events reach the page and only the verdict says "missed".
  function withhold(event: Event): void {
    if (pressed || !missed) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  // Added before `withhold`, since listeners on the window run in the order they were added: by
  // the time `withhold` sees the pointerdown, `missed` is already decided.
  addEventListener("pointerdown", onPress, { ...options, once: true });
  addEventListener("pointerup", onRelease, { ...options, once: true });
  for (const type of CLICK_EVENTS) addEventListener(type, withhold, options);
  kept.endClickWatch = () => {
    watch.abort();
    return missed;
  };
}

const finder = {
  watchClick,

  // Ends the watch and gives its verdict. If the click has loaded another document, its window
  // holds no watch, and the click counts as not missed.
  clickMissed: (_root: Root): boolean => kept.endClickWatch?.() ?? false,

  async find(root: Root, query: Query, need: Need): Promise<Sighting> {
    // Remembers the first failure while the other matches are tried, so the reason given concerns
    // the first match. `whatShows` speaks only when nothing matched at all.
    let first: Sighting | undefined;
    for (const element of visibleMatches(root, query)) {
      const seen = need === "visible" ? look(element) : await approach(root, element, need);
      if (seen.kind === "found") return seen;
      first ??= seen;
    }
    return first ?? { kind: "missing", reason: whatShows(root, query) };
  },

  texts: (root: Root, query: Query): string[] => visibleMatches(root, query).map(shownText),

  whatShows: (root: Root): string => excerpt(tidy(scopesOf(root, {}).map(shownText).join(" "))),

  /** Fonts are in, and what fades or slides has arrived. */
  async settle(root: Root): Promise<void> {
    await nextFrame();
    await document.fonts.ready;
    // An animation that repeats for ever has an end time of Infinity and is left out, or the wait
    // would never end. One without an effect gives NaN, which fails the comparison too.
    const ending = root.getAnimations().filter((one) => Number(one.effect?.getComputedTiming().endTime) <= 1000);
    // A cancelled animation rejects its `finished`, so `allSettled` is needed here; a paused one
    // would never finish and is filtered out.
    await Promise.allSettled(ending.filter(({ playState }) => playState === "running").map(({ finished }) => finished));
    await nextFrame();
  },
};

export type Finder = typeof finder;

/** Given by the function that this script is wrapped into. */
declare const offerFinder: (finder: Finder) => void;
offerFinder(finder);
