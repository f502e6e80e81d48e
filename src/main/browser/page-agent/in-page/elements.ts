// What the agent says of an element: its role, its name, and whether it takes a secret.
import { type ElementTarget, REVEALED_MARKER } from "../methods";
import { type FieldFacts, isSecretField } from "../secret-field";
import { noteCount, withoutCountdown } from "./countdowns";

const LONG = 80;
const FIELDS = 'input:not([type="hidden" i]), textarea, [contenteditable]';
/** Each may hold a document of its own, where no listener of this one hears of keys and clicks. */
export const FRAMES = "iframe, frame, object, embed";
const TAG_ROLES = new Map([
  ["a", "link"],
  ["button", "button"],
  ["summary", "button"],
  ["select", "combobox"],
  ...["iframe", "frame", "object", "embed"].map((tag) => [tag, "frame"] as const),
]);

const ROLES = ["button", "link", "checkbox", "radio", "switch", "tab", "menuitem", "option", "textbox"];
export const ACTIONABLE = [
  'a[href], button, input:not([type="hidden" i]), select, textarea, summary',
  '[contenteditable=""], [contenteditable="true"]',
  ...ROLES.map((role) => `[role="${role}"]`),
  // Some libraries give the role to the box around the field.
  '[role="combobox"]:not(:has(input))',
].join(", ");

export type Control = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** While many controls are named, the labels of each. */
let labels: Map<Element, HTMLLabelElement[]> | undefined;

export function clean(text: string | null | undefined): string {
  return (text ?? "").replace(/\s+/g, " ").trim();
}

export function short(text: string): string {
  // Half of a surrogate pair would not survive the way to the model.
  return text.length > LONG ? `${text.slice(0, LONG - 1).replace(/[\ud800-\udbff]$/, "")}…` : text;
}

export function takesText(element: unknown): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

export function isControl(element: Element): element is Control {
  return takesText(element) || element instanceof HTMLSelectElement;
}

export function isEditable(element: unknown): element is HTMLElement {
  // Some code editors take their text from the system themselves.
  const listens = (one: HTMLElement) => "editContext" in one && one.editContext !== null;
  return element instanceof HTMLElement && (element.isContentEditable || listens(element));
}

export function isVisible(element: Element): boolean {
  return element.checkVisibility({ visibilityProperty: true }) && element.getClientRects().length > 0;
}

/** Many pages hide the box itself, and draw their own beside its label. */
export function isTickedByLabel(element: Element): boolean {
  return /^(checkbox|radio)$/.test(inputType(element)) && isControl(element) && labelsOf(element).some(isVisible);
}

/** What is drawn inside a node: its open shadow root's children, and for a slot what was put into it. */
export function drawnChildren(node: Element): Iterable<Node> {
  const slotted = node instanceof HTMLSlotElement ? node.assignedNodes() : [];
  return slotted.length > 0 ? slotted : (node.shadowRoot ?? node).childNodes;
}

/** The document and every open shadow root in it. */
export function* roots(root: Document | ShadowRoot = document): Generator<Document | ShadowRoot> {
  yield root;
  for (const { shadowRoot } of root.querySelectorAll("*")) if (shadowRoot) yield* roots(shadowRoot);
}

export function focused(): Element | null {
  let element = document.activeElement;
  while (element?.shadowRoot?.activeElement) element = element.shadowRoot.activeElement;
  return element;
}

export function targetOf(element: Element): ElementTarget {
  return { role: roleOf(element), name: withoutCountdown(element, nameOf(element)) };
}

/** The same as a read tells it. */
export function readTargetOf(element: Element): ElementTarget {
  const name = nameOf(element);
  noteCount(element, name);
  return { role: roleOf(element), name };
}

export function isSecret(element: Element): boolean {
  return isSecretField(factsOf(element, nameOf(element)));
}

/** For work that changes nothing on the page: the engine searches the whole of it for the labels of a single control. */
export function namingMany<Value>(work: () => Value): Value {
  labels = new Map();
  for (const root of roots())
    for (const label of root.querySelectorAll("label"))
      if (label.control) labels.set(label.control, [...(labels.get(label.control) ?? []), label]);
  try {
    return work();
  } finally {
    labels = undefined;
  }
}

export function fields(): FieldFacts[] {
  const all = [...roots()].flatMap((root) => [...root.querySelectorAll(FIELDS)]);
  return namingMany(() => all.map((one) => factsOf(one, nameOf(one))));
}

export function renderedText(element: Element): string {
  // biome-ignore lint/performance/useDomNodeTextContent: hidden text is no part of a name
  return clean(element instanceof HTMLElement && !hasSlot(element) ? element.innerText : wholeText(element));
}

function hasSlot(element: Element): boolean {
  return element.matches("slot, :has(slot)");
}

/** A component's button or label holds only a slot; its words are the component's own children. */
function wholeText(node: Node | null): string {
  if (!(node instanceof Element && hasSlot(node))) return node instanceof Comment ? "" : (node?.textContent ?? "");
  return [...drawnChildren(node)].map(wholeText).join(" ");
}

function factsOf(element: Element, label: string): FieldFacts {
  // Some libraries ask for a new password in the search field of a list, to keep the browser's own suggestions away.
  const inList = element.getAttribute("role") === "combobox";
  return {
    tag: element.localName,
    type: element.hasAttribute(REVEALED_MARKER) ? "password" : inputType(element),
    autocomplete: (!inList && element.getAttribute("autocomplete")) || "",
    name: element.getAttribute("name") ?? "",
    id: element.getAttribute("id") ?? "",
    label,
    visible: isVisible(element),
  };
}

function inputType(element: Element): string {
  // Not `instanceof`: the element may be a frame's.
  return element.localName === "input" && "type" in element ? String(element.type) : "";
}

function roleOf(element: Element): string {
  const role = element.getAttribute("role") || TAG_ROLES.get(element.localName);
  if (role) return role;
  if (!takesText(element) && !isEditable(element)) return "element";
  const type = inputType(element);
  if (/^(submit|button|reset|image)$/.test(type)) return "button";
  return /^(checkbox|radio|range|file|color|password)$/.test(type) ? type : "textbox";
}

function nameOf(element: Element): string {
  return short(clean(element.getAttribute("aria-label")) || labelledBy(element) || ownName(element));
}

function labelledBy(element: Element): string {
  const ids = element.getAttribute("aria-labelledby")?.split(/\s+/) ?? [];
  const root = element.getRootNode();
  const scope = root instanceof ShadowRoot ? root : document;
  return clean(ids.map((id) => wholeText(scope.getElementById(id))).join(" "));
}

function ownName(element: Element): string {
  if (element instanceof HTMLImageElement) return clean(element.alt);
  const given = isControl(element) ? controlName(element) : undefined;
  if (given !== undefined) return given;
  // The text of an editable element is what the user typed into it.
  const typed = isEditable(element) && isSecretField(factsOf(element, ""));
  return (typed ? "" : renderedText(element)) || clean(element.getAttribute("title"));
}

function labelsOf(control: Control): HTMLLabelElement[] {
  return [...((labels ? labels.get(control) : control.labels) ?? [])];
}

function controlName(control: Control): string | undefined {
  const label = clean(labelsOf(control).map(wholeText).join(" "));
  if (label) return label;
  if (/^(submit|button|reset)$/.test(control.type)) return clean(control.value);
  return clean(control.getAttribute("placeholder")) || undefined;
}
