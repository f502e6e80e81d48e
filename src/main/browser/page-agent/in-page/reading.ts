// The page as lines of text, in which everything that can be acted on carries a reference.
import { elementText, type PageAgent, type PageCondition, type PageRead } from "../methods";
import {
  ACTIONABLE,
  type Control,
  clean,
  drawnChildren,
  fields,
  isControl,
  isSecret,
  isTickedByLabel,
  isVisible,
  namingMany,
  readTargetOf,
  renderedText,
  short,
} from "./elements";

const SKIPPED = new Set(["script", "style", "noscript", "template", "head", "iframe", "svg", "canvas"]);
/** Fills `references` with every element that can be acted on, also those past the limit. */
export function readPage(references: Map<string, Element>, limit: number): PageRead {
  const lines = namingMany(() => pageLines(references));
  let length = 0;
  const cut = lines.findIndex((line) => {
    length += line.length + 1;
    return length - 1 > limit;
  });
  const kept = cut < 0 ? lines : lines.slice(0, cut);
  const more = lines.length - kept.length;
  return { title: document.title, text: kept.join("\n"), more, fields: fields() };
}

export function check(condition: PageCondition): ReturnType<PageAgent["check"]> {
  if (condition.kind !== "selector") return verdict(showsText(condition.text) === (condition.kind === "text"));
  try {
    const first = document.querySelector(condition.selector);
    return verdict(first !== null && isVisible(first));
  } catch (error) {
    return { kind: "bad-selector", error: error instanceof DOMException ? error.message : String(error) };
  }
}

function verdict(met: boolean) {
  return { kind: met ? "met" : "unmet" } as const;
}

/** As it is drawn, or as the read tells it: capitals and gaps may differ, and only the second sees into components. */
function showsText(text: string): boolean {
  const wanted = clean(text);
  // biome-ignore lint/performance/useDomNodeTextContent: the text must show
  return clean(document.body?.innerText).includes(wanted) || pageLines(new Map(), false).join(" ").includes(wanted);
}

/** Without `marked`, only the words: no references, roles or values. */
function pageLines(references: Map<string, Element>, marked = true): string[] {
  const lines: string[] = [];
  let buffer = "";

  function flush(line?: string): void {
    lines.push(...[clean(buffer), line ?? ""].filter(Boolean));
    buffer = "";
  }

  function visit(node: Node): void {
    if (node instanceof Text) buffer += ` ${node.data}`;
    if (!(node instanceof Element) || SKIPPED.has(node.localName)) return;
    const style = getComputedStyle(node);
    const { display } = style;
    if (display !== "contents" && !isDrawn(node)) return;
    const line = marked ? ownLine(node, style, references) : undefined;
    if (line !== undefined) flush(line);
    else if (node instanceof HTMLImageElement) buffer += marked ? imageText(node) : "";
    else visitChildren(node, !display.startsWith("inline") && !(node instanceof HTMLSlotElement));
  }

  function visitChildren(element: Element, block: boolean): void {
    if (block) flush();
    for (const child of drawnChildren(element)) visit(child);
    if (block) flush();
  }

  const start = document.body ?? document.documentElement;
  if (start) visit(start);
  flush();
  return lines;
}

function isDrawn(element: Element): boolean {
  if (!element.checkVisibility({ visibilityProperty: true })) return isTickedByLabel(element);
  // Some pages write a list's options twice, and those that only a screen reader meets do nothing when clicked.
  if (element.getAttribute("role") !== "option") return true;
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0;
}

/** Many lists and calendars tell only by the pointer's shape that their entries can be clicked. */
function isPlainText(element: Element): boolean {
  const { childElementCount, shadowRoot, textContent } = element;
  const text = clean(textContent);
  return childElementCount === 0 && !shadowRoot && text !== "" && short(text) === text && !element.closest("label");
}

/** The line of an element that stands alone, and of which nothing inside is read. */
function ownLine(
  element: Element,
  { cursor, display }: CSSStyleDeclaration,
  references: Map<string, Element>,
): string | undefined {
  if (element.matches(ACTIONABLE) || (cursor === "pointer" && display !== "inline" && isPlainText(element))) {
    const ref = `e${references.size + 1}`;
    references.set(ref, element);
    return `[${ref}] ${elementText(readTargetOf(element))}${stateOf(element)}`;
  }
  return element instanceof HTMLHeadingElement ? `heading “${short(renderedText(element))}”` : undefined;
}

function imageText({ alt }: HTMLImageElement): string {
  return clean(alt) && ` [image “${short(clean(alt))}”]`;
}

function stateOf(element: Element): string {
  if (isControl(element)) {
    if (isSecret(element)) return " (a password or code field: the user types it, never Tolvan)";
    return `${heldBy(element)}${element.disabled ? " (disabled)" : ""}`;
  }
  if (element instanceof HTMLAnchorElement && element.href) {
    const here = `${location.origin}/`;
    return ` → ${element.href.startsWith(here) ? element.href.slice(here.length - 1) : element.href}`;
  }
  return element instanceof HTMLButtonElement && element.disabled ? " (disabled)" : "";
}

function heldBy(control: Control): string {
  if (control instanceof HTMLSelectElement) return ` = “${short(clean(control.selectedOptions[0]?.text))}”`;
  if (control instanceof HTMLInputElement && /^(checkbox|radio)$/.test(control.type))
    return control.checked ? " (checked)" : " (not checked)";
  return control.value && ` = “${short(control.value)}”`;
}
