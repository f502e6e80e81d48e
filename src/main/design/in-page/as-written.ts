// What our scripts changed in a design's page, taken back in a quote of it: the agent looks for that text in the design.

interface Altered {
  readonly written: string | null;
  readonly shown: string | null;
}

const altered = new WeakMap<Element, Map<string, Altered>>();
const added = new WeakSet<Element>();

export function alter(element: Element, attribute: string, change: () => void): void {
  const found = element.getAttribute(attribute);
  change();
  const shown = element.getAttribute(attribute);
  if (shown === found) return;
  const changes = altered.get(element) ?? new Map<string, Altered>();
  const earlier = changes.get(attribute);
  changes.set(attribute, { written: earlier?.shown === found ? earlier.written : found, shown });
  altered.set(element, changes);
}

export function noteAdded(element: Element): void {
  added.add(element);
}

/** The element's HTML as the design has it, but for what the design's own scripts have done. */
export function htmlAsWritten(element: Element): string {
  const copy = element.cloneNode(true) as Element;
  const copies = [copy, ...copy.querySelectorAll("*")];
  for (const [at, source] of [element, ...element.querySelectorAll("*")].entries()) {
    if (added.has(source)) copies[at]?.remove();
    for (const [attribute, { written, shown }] of altered.get(source) ?? []) {
      if (source.getAttribute(attribute) !== shown) continue;
      if (written === null) copies[at]?.removeAttribute(attribute);
      else copies[at]?.setAttribute(attribute, written);
    }
  }
  return copy.outerHTML;
}
