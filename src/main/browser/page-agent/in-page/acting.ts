// What the agent does to one element. Each action tells how it went; a refusal changes nothing on the page.
import { elementText, UPLOAD_MARKER } from "../methods";
import { clean, focused, isControl, isEditable, isSecret, short, takesText, targetOf } from "./elements";
import { bringIntoView, markElement } from "./mark";

const NO_TYPING = /^(checkbox|radio|submit|button|reset|file|image|range|color)$/;
const LISTED_OPTIONS = 30;
/** For the inputs that take text of one form only, and lose what they hold to any other. */
const EXAMPLES = new Map([
  ["date", "2024-05-31"],
  ["time", "14:30"],
  ["datetime-local", "2024-05-31T14:30"],
  ["month", "2024-05"],
  ["week", "2024-W22"],
  ["number", "12.5"],
]);

const ENTER = { key: "Enter", code: "Enter", keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true };

export function click(element: Element, mark: string): "disabled" | "clicked" {
  if (element.matches(':disabled, [aria-disabled="true"]')) return "disabled";
  bringIntoView(element);
  markElement(element, mark);
  // Many menus and lists open as the button goes down, and never listen for the click.
  const mayFocus = mouse(element, "down");
  if (element instanceof HTMLElement && mayFocus) element.focus({ preventScroll: true });
  mouse(element, "up");
  if (element instanceof HTMLElement) element.click();
  else element.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, view: window }));
  return "clicked";
}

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
  replaceText(element, text);
  fire(element, "change");
  if (takesText(element)) dropRepeatedChange(element);
  markElement(element, mark);
  return { kind: "typed" } as const;
}

/** What a field holds in place of the text that was typed into it: a mask or a limit may have changed that. */
export function changedText(element: Element, typed: string): string | null {
  const changed = takesText(element) && !isSecret(element) && clean(element.value) !== clean(typed);
  return changed ? short(element.value) : null;
}

export function submit(element: Element) {
  if (isSecret(element)) return { kind: "secret" } as const;
  const press = (type: string) => element.dispatchEvent(new KeyboardEvent(type, ENTER));
  const passed = press("keydown") && press("keypress");
  const form = element instanceof HTMLInputElement ? element.form : null;
  const obstacle = form && (passed ? submitForm(form) : "the page took the Enter key for itself.");
  press("keyup");
  return { kind: "submitted", obstacle } as const;
}

/** As the user's Enter does it: by its first submit button, for whose click alone some pages listen. */
function submitForm(form: HTMLFormElement): string | null {
  const buttons = [...form.elements].filter(
    (one) => one instanceof HTMLButtonElement || one instanceof HTMLInputElement,
  );
  const button = buttons.find(({ type }) => type === "submit");
  if (button?.matches(":disabled")) return `${elementText(targetOf(button))} is disabled.`;
  let obstacle: string | null = null;
  const hear = ({ target }: Event) => {
    if (target instanceof Element && isControl(target))
      obstacle ??= `${elementText(targetOf(target))} says “${short(target.validationMessage)}”`;
  };
  const root = form.getRootNode();
  root.addEventListener("invalid", hear, true);
  if (button) button.click();
  else form.requestSubmit();
  root.removeEventListener("invalid", hear, true);
  return obstacle;
}

export function point(element: Element, mark: string) {
  bringIntoView(element, "center");
  const { left, top, width, height } = element.getBoundingClientRect();
  if (width === 0 || height === 0) return { kind: "hidden" } as const;
  const [x, y] = [left + width / 2, top + height / 2];
  const hit = hitAt(x, y);
  if (hit && !reaches(hit, element)) return { kind: "covered", by: targetOf(hit) } as const;
  markElement(element, mark);
  return { kind: "point", x, y } as const;
}

export function select(element: Element, values: readonly string[], mark: string) {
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
  if (!(element instanceof HTMLInputElement) || element.type !== "file") return "not-file";
  if (element.matches(":disabled")) return "disabled";
  if (files > 1 && !element.multiple) return "one-file";
  element.setAttribute(UPLOAD_MARKER, nonce);
  markElement(element, mark);
  return "marked";
}

/** The main button at the element's middle. False when the page has cancelled it, and so sees to the focus itself. */
function mouse(element: Element, way: "down" | "up"): boolean {
  const { left, top, width, height } = element.getBoundingClientRect();
  const at = { clientX: left + width / 2, clientY: top + height / 2, buttons: way === "down" ? 1 : 0 };
  const event = { ...at, bubbles: true, cancelable: true, composed: true, view: window };
  const pointer = { ...event, pointerId: 1, pointerType: "mouse", isPrimary: true };
  return (
    element.dispatchEvent(new PointerEvent(`pointer${way}`, pointer)) &&
    element.dispatchEvent(new MouseEvent(`mouse${way}`, { ...event, detail: 1 }))
  );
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

function replaceText(element: HTMLElement, text: string): void {
  if (takesText(element)) element.select();
  else getSelection()?.selectAllChildren(element);
  // Editors and frameworks take this for the user's typing. Fields for dates and times do not run it.
  if (document.execCommand("insertText", false, text)) return;
  if (takesText(element)) element.value = text;
  else element.textContent = text;
  fire(element, "input");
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

function hitAt(x: number, y: number): Element | null {
  let hit = document.elementFromPoint(x, y);
  while (hit?.shadowRoot) {
    const inner = hit.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === hit) break;
    hit = inner;
  }
  return hit;
}

/** Whether an event at `hit` passes the element on its way up, through slots and shadow roots. */
function reaches(hit: Element, element: Element): boolean {
  // A hit on a slot's bare text names the component, not the element around the slot.
  if (hit.shadowRoot?.contains(element) && element.querySelector("slot")) return true;
  for (let node: Node | null = hit; node; node = drawnParent(node)) if (node === element) return true;
  return false;
}

function drawnParent(node: Node): Node | null {
  if (node instanceof ShadowRoot) return node.host;
  return (node instanceof Element && node.assignedSlot) || node.parentNode;
}
