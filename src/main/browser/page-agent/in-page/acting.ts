// What the agent does to one element. Each action tells how it went; a refusal changes nothing on the page.
import { UPLOAD_MARKER } from "../methods";
import {
  ACTIONABLE,
  clean,
  FRAMES,
  focused,
  isControl,
  isEditable,
  isSecret,
  isVisible,
  short,
  takesText,
  targetOf,
} from "./elements";
import { bringIntoView, markElement } from "./mark";

const NO_TYPING = /^(checkbox|radio|submit|button|reset|file|image|range|color)$/;
const LISTED_OPTIONS = 30;
const DRAWN_END = 40;
/** For the inputs that take text of one form only, and lose what they hold to any other. */
const EXAMPLES = new Map([
  ["date", "2024-05-31"],
  ["time", "14:30"],
  ["datetime-local", "2024-05-31T14:30"],
  ["month", "2024-05"],
  ["week", "2024-W22"],
  ["number", "12.5"],
]);

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** By script, for which some pages do not listen, only where the real pointer cannot come or would meet something else. */
export function click(element: Element, mark: string) {
  if (element.matches(':disabled, [aria-disabled="true"]')) return { kind: "disabled" } as const;
  const middle = middleOf(element);
  const hit = middle && hitAt(middle);
  if (hit && isCovered(element, hit)) return { kind: "covered", by: targetOf(hit) } as const;
  markElement(element, mark);
  const met = hit && isPartOf(element, hit) ? hit : undefined;
  if (middle && met && !met.matches(FRAMES)) return { kind: "awaits-press", ...middle } as const;
  const inner = met ?? element;
  // Many menus and lists open as the button goes down, and never listen for the click.
  if (mouse(inner, "down", middle)) takeFocus(inner);
  mouse(inner, "up", middle);
  inner.dispatchEvent(new PointerEvent("click", pointerAt(middle)));
  return { kind: "clicked" } as const;
}

/** An input has the text at once. Anything else may be an editor, which hears only of real keys. */
export function type(element: Element, text: string, mark: string) {
  if (isSecret(element)) return { kind: "secret" } as const;
  if (!takesTyping(element)) return { kind: "not-editable" } as const;
  bringIntoView(element);
  element.focus({ preventScroll: true });
  if (focused() !== element) return { kind: "not-editable" } as const;
  // The page has heard of the focus, and may have changed the field.
  if (isSecret(element)) return { kind: "secret" } as const;
  const example = neededForm(element, text);
  if (example) return { kind: "other-form", example } as const;
  markElement(element, mark);
  if (!(element instanceof HTMLInputElement)) return { kind: "awaits-keys" } as const;
  element.select();
  // Frameworks take this for the user's typing. Fields for dates and times do not run it.
  if (!document.execCommand("insertText", false, text)) {
    element.value = text;
    fire(element, "input");
  }
  return { kind: "typed" } as const;
}

/** Gives what the element shows in place of the text: a mask or a limit may have changed that. */
export function endTyping(element: Element, text: string): string | null {
  if (isSecret(element)) return null;
  const wanted = clean(text);
  if (takesText(element)) {
    fire(element, "change");
    dropRepeatedChange(element);
    return clean(element.value) === wanted || isHelper(element) ? null : short(element.value);
  }
  if (!(element instanceof HTMLElement && element.isContentEditable)) return null;
  // biome-ignore lint/performance/useDomNodeTextContent: the lines of an editor have no blanks between them
  const shown = clean(element.innerText);
  // Of a long text, editors draw only what is near its end.
  return shown.includes(wanted.slice(-DRAWN_END)) ? null : short(shown);
}

/** Code editors take the keys with a text area that nobody sees, and empty it at once. */
function isHelper(field: Element): boolean {
  const middle = middleOf(field);
  return field instanceof HTMLTextAreaElement && (!middle || hitAt(middle) !== field);
}

/** `form`: what Enter is to send. */
export function beforeEnter(element: Element) {
  if (isSecret(element)) return { kind: "secret" } as const;
  if (isEditable(element) || takesText(element)) element.focus({ preventScroll: true });
  return { kind: "awaits-keys", form: element instanceof HTMLInputElement ? element.form : null } as const;
}

export function point(element: Element, mark: string) {
  bringIntoView(element, "center");
  const middle = middleOf(element);
  if (!middle) return { kind: "hidden" } as const;
  const hit = hitAt(middle);
  if (hit && isCovered(element, hit)) return { kind: "covered", by: targetOf(hit) } as const;
  markElement(element, mark);
  return { kind: "point", ...middle } as const;
}

export function select(element: Element, values: readonly string[], mark: string | null) {
  if (!(element instanceof HTMLSelectElement)) return { kind: "not-select" } as const;
  if (element.matches(":disabled")) return { kind: "disabled" } as const;
  if (values.length > 1 && !element.multiple) return { kind: "one-option" } as const;
  const options = [...element.options];
  const labelOf = (option: HTMLOptionElement) => clean(option.label || option.text);
  const labels = (some: HTMLOptionElement[]) => some.map((option) => short(labelOf(option)));
  const enabled = options.filter((option) => !option.matches(":disabled"));
  const matched: HTMLOptionElement[] = [];
  for (const value of values) {
    const option = options.find((one) => one.value === value) ?? options.find((one) => labelOf(one) === clean(value));
    if (!option || !enabled.includes(option))
      return { kind: "no-option", value, options: labels(enabled.slice(0, LISTED_OPTIONS)) } as const;
    matched.push(option);
  }
  if (mark === null) return { kind: "selected", chosen: labels(matched) } as const;
  for (const option of options) option.selected = matched.includes(option);
  fire(element, "input");
  fire(element, "change");
  markElement(element, mark);
  return { kind: "selected", chosen: labels(matched) } as const;
}

export function markFileInput(
  element: Element,
  files: number,
  nonce: string,
  mark: string,
): "not-file" | "disabled" | "one-file" | "marked" {
  const input = fileInputOf(element);
  if (!input) return "not-file";
  if (input.matches(":disabled")) return "disabled";
  if (files > 1 && !input.multiple) return "one-file";
  input.setAttribute(UPLOAD_MARKER, nonce);
  markElement(element, mark);
  return "marked";
}

/** Most pages hide theirs behind a button. It is the only one in the closest surroundings that have any. */
function fileInputOf(element: Element): HTMLInputElement | undefined {
  const selector = 'input[type="file" i]';
  if (element instanceof HTMLInputElement) return element.matches(selector) ? element : undefined;
  for (let node: Node | null = element; node; node = drawnParent(node)) {
    if (!(node instanceof Element || node instanceof ShadowRoot)) continue;
    const [input, another] = node.querySelectorAll<HTMLInputElement>(selector);
    if (input) return another || isVisible(input) ? undefined : input;
  }
  return undefined;
}

function pointerAt(point: Point | null) {
  const at = point && { clientX: point.x, clientY: point.y };
  const pointer = { pointerId: 1, pointerType: "mouse", isPrimary: true, detail: 1 };
  return { ...at, ...pointer, bubbles: true, cancelable: true, composed: true, view: window };
}

/** The main button. False when the page has cancelled it, and so sees to the focus itself. */
function mouse(element: Element, way: "down" | "up", point: Point | null): boolean {
  const event = { ...pointerAt(point), buttons: way === "down" ? 1 : 0 };
  return (
    element.dispatchEvent(new PointerEvent(`pointer${way}`, { ...event, detail: 0 })) &&
    element.dispatchEvent(new MouseEvent(`mouse${way}`, event))
  );
}

/** As the button does that goes down there: the nearest that takes the focus has it, or nothing. */
function takeFocus(element: Element): void {
  for (let node: Node | null = element; node; node = drawnParent(node)) {
    if (!(node instanceof HTMLElement)) continue;
    node.focus({ preventScroll: true });
    if (node.matches(":focus")) return;
  }
  const held = focused();
  if (held instanceof HTMLElement) held.blur();
}

function fire(element: Element, type: "input" | "change"): void {
  element.dispatchEvent(new Event(type, { bubbles: true, composed: type === "input" }));
}

function takesTyping(element: Element): element is HTMLElement {
  if (!takesText(element)) return isEditable(element);
  return !NO_TYPING.test(element.type) && !element.readOnly && !element.disabled;
}

/** An example of the one form that the field takes, unless the text has it. */
function neededForm(element: Element, text: string): string | undefined {
  if (!(element instanceof HTMLInputElement) || text === "") return undefined;
  const probe = document.createElement("input");
  probe.type = element.type;
  probe.value = text;
  return probe.value === "" ? EXAMPLES.get(element.type) : undefined;
}

/** The engine tells of it once more when the field loses the focus, and a page may send its form each time. */
function dropRepeatedChange(field: Element): void {
  const over = new AbortController();
  const options = { capture: true, signal: over.signal };
  const hear = (event: Event) => {
    if (event.target !== field || !event.isTrusted) return;
    over.abort();
    event.stopImmediatePropagation();
  };
  field.getRootNode().addEventListener("change", hear, options);
  // What is typed next is news.
  field.addEventListener("input", () => over.abort(), options);
}

/** The middle of its largest piece: other links may stand between the lines of one that breaks. */
export function middleOf(element: Element): Point | null {
  const [largest] = [...element.getClientRects()].sort((a, b) => b.width * b.height - a.width * a.height);
  if (!largest?.width || !largest.height) return null;
  return { x: largest.left + largest.width / 2, y: largest.top + largest.height / 2 };
}

export function hitAt({ x, y }: Point): Element | null {
  let hit = document.elementFromPoint(x, y);
  while (hit?.shadowRoot) {
    const inner = hit.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === hit) break;
    hit = inner;
  }
  return hit;
}

/** Whether the pointer would meet something else there. What lies around an element lets the pointer through to it. */
function isCovered(element: Element, hit: Element): boolean {
  if (reaches(hit, element) || reaches(element, hit)) return false;
  if (!isControl(element)) return true;
  // What a library draws over a control stands for it, unless that lies over the whole page.
  for (let node: Node | null = hit; node && !reaches(element, node); node = drawnParent(node))
    if (node instanceof Element && getComputedStyle(node).position === "fixed") return true;
  return false;
}

/** Whether a press there is one on the element. Not so on a control inside it with another name, as in a list's row. */
export function isPartOf(element: Element, hit: Element): boolean {
  for (let node: Node | null = hit; node !== element; node = drawnParent(node)) {
    if (!node) return false;
    if (node instanceof Element && node.matches(ACTIONABLE) && targetOf(node).name !== targetOf(element).name)
      return false;
  }
  return true;
}

/** Whether an event at `hit` passes the node on its way up, through slots and shadow roots. */
function reaches(hit: Element, element: Node): boolean {
  // A hit on a slot's bare text names the component, not the element around the slot.
  if (element instanceof Element && hit.shadowRoot?.contains(element) && element.querySelector("slot")) return true;
  for (let node: Node | null = hit; node; node = drawnParent(node)) if (node === element) return true;
  return false;
}

function drawnParent(node: Node): Node | null {
  if (node instanceof ShadowRoot) return node.host;
  return (node instanceof Element && node.assignedSlot) || node.parentNode;
}
