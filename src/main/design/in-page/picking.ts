// Runs in a design's page: while the canvas asks for it, the pointer outlines elements and a click picks one.
import { DESIGN_MESSAGE_TAG, PICK_HTML_LIMIT } from "../../../shared/design";
import { htmlAsWritten } from "./as-written";
import type { Post } from "./reporter";

const OUTLINE =
  "all:initial;position:fixed;z-index:2147483647;pointer-events:none;box-sizing:border-box;" +
  "border:2px solid #7c3aed;background:#7c3aed14;border-radius:2px";

export function offerPicking(post: Post): void {
  const [canvas, root] = [parent, document.documentElement];
  const outline = document.createElement("div");
  let picking = false;

  function whilePicking(type: string, act: (target: Element, event: Event) => void): void {
    // A click by the page's own script, as a carousel's, would take the place of the comment that is being written.
    const listener = (event: Event) =>
      picking && event.isTrusted && event.target instanceof Element && act(event.target, event);
    addEventListener(type, listener, true);
  }

  function aim(target: Element): void {
    const { left, top, width, height } = target.getBoundingClientRect();
    outline.style.cssText = `${OUTLINE};left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
    if (!outline.isConnected) root.append(outline);
  }

  addEventListener("message", ({ source, data }) => {
    if (source !== canvas || source === window || data?.tag !== DESIGN_MESSAGE_TAG || data.kind !== "pick") return;
    picking = data.on === true;
    root.style.cursor = picking ? "crosshair" : "";
    if (!picking) outline.remove();
  });
  whilePicking("pointermove", aim);
  whilePicking("pointerleave", () => outline.remove());
  whilePicking("click", (target, event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    outline.remove();
    const { left, top, width, height } = target.getBoundingClientRect();
    const box = { x: left + scrollX, y: top + scrollY, width, height };
    const html = htmlAsWritten(target).slice(0, PICK_HTML_LIMIT);
    post({ kind: "picked", element: { selector: selectorOf(target), html, box } });
  });
}

function selectorOf(target: Element): string {
  const parts: string[] = [];
  for (let element = target; element.parentElement; element = element.parentElement) {
    const { localName } = element;
    // A form's `id` is its field of that name.
    const id = element.getAttribute("id") ?? "";
    if (/^[A-Za-z][\w-]*$/.test(id)) return [`#${id}`, ...parts].join(" > ");
    const kin = [...element.parentElement.children].filter((child) => child.localName === localName);
    parts.unshift(kin.length > 1 ? `${localName}:nth-of-type(${kin.indexOf(element) + 1})` : localName);
  }
  return parts.join(" > ");
}
