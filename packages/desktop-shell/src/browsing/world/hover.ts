// The cursor and the tooltip of what lies under the pointer.
import { notePointer, tell } from "./main-process";

const LONGEST_TOOLTIP = 1000;

function isOverText({ clientX: x, clientY: y }: MouseEvent, target: Element): boolean {
  const range = document.createRange();
  return [...target.childNodes].some((node) => {
    if (!(node instanceof Text)) return false;
    range.selectNodeContents(node);
    return [...range.getClientRects()].some(
      (line) => x >= line.left && x <= line.right && y >= line.top && y <= line.bottom,
    );
  });
}

function cursorAt(event: MouseEvent, target: Element): string {
  const style = getComputedStyle(target);
  // A picture of the site's own is followed by the name of a shape.
  const cursor = /[\w-]+$/.exec(style.cursor)?.[0] ?? "auto";
  if (cursor !== "auto") return cursor;
  return target.matches(":read-write") || (style.userSelect !== "none" && isOverText(event, target))
    ? "text"
    : "default";
}

export function followHover(): void {
  let told = "";
  const look = (event: MouseEvent) => {
    if (!event.isTrusted) return;
    notePointer(event);
    const path = event.composedPath().filter((stop) => stop instanceof Element);
    if (!path[0]) return;
    const cursor = cursorAt(event, path[0]);
    const title = path.find((stop) => stop.hasAttribute("title"))?.getAttribute("title") ?? "";
    // On the way into a frame, another world has spoken last.
    if (told === cursor + title && event.type !== "pointerover") return;
    told = cursor + title;
    tell({ kind: "hover", cursor, tooltip: title.slice(0, LONGEST_TOOLTIP) });
  };
  for (const type of ["pointerover", "pointermove", "pointerdown", "pointerup"] as const)
    addEventListener(type, look, { capture: true, passive: true });
}
