// Shows the user for a moment where the agent acted.

const COLOR = "#2563EB";
const LIFE_MS = 1_500;

/** For each marked element, what takes its mark away. */
const marks = new WeakMap<HTMLElement, () => void>();

export function markElement(element: Element, text: string): void {
  if (!(element instanceof HTMLElement)) return;
  // Or this mark would take the earlier one for the element's own outline.
  marks.get(element)?.();
  const { outline, outlineOffset } = element.style;
  Object.assign(element.style, { outline: `2px solid ${COLOR}`, outlineOffset: "3px" });
  const { right, bottom } = element.getBoundingClientRect();
  const label = document.createElement("div");
  label.textContent = text;
  label.style.cssText = `all: initial; position: fixed; left: ${Math.max(4, right - 110)}px; top: ${bottom + 6}px;
    z-index: 2147483647; pointer-events: none; padding: 2px 6px; border-radius: 4px; white-space: nowrap;
    font: 11px system-ui, sans-serif; color: white; background: ${COLOR}`;
  document.documentElement.append(label);
  const remove = () => {
    clearTimeout(timer);
    marks.delete(element);
    label.remove();
    Object.assign(element.style, { outline, outlineOffset });
  };
  const timer = setTimeout(remove, LIFE_MS);
  marks.set(element, remove);
}

/** At once, also in a page that scrolls smoothly: the element is measured next. */
export function bringIntoView(element: Element, inline: ScrollLogicalPosition = "nearest"): void {
  element.scrollIntoView({ block: "center", inline, behavior: "instant" });
}
