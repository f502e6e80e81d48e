// Keeps the browser from being one: no link, key, drop or right click that the page leaves alone reaches it.

import { afterThePage, chordOf, isBrowsers, linkOf } from "../dom-events";
import { NEW_WINDOW_EVENT } from "../world-messages";
import { tell } from "./main-process";

function onKey(event: KeyboardEvent): void {
  // A frame shows a stranger's page, whose scripts can make any key up. Only the user's may reach the menu.
  if (!event.isTrusted) return;
  if (["Control", "Shift", "Alt", "Meta"].includes(event.key) || !isBrowsers(event)) return;
  event.preventDefault();
  tell({ kind: "chord", chord: chordOf(event) });
}

function onClick(event: MouseEvent): void {
  const link = linkOf(event);
  if (!link || event.button > 1) return;
  event.preventDefault();
  const written = link.getAttribute("href") ?? link.getAttribute("xlink:href") ?? "";
  if (!URL.canParse(written, document.baseURI)) return;
  const { href, hash } = new URL(written, document.baseURI);
  // The fragment names the window's view; a changed one would open another after a reload.
  if (href.includes("#") && href.split("#")[0] === location.href.split("#")[0]) {
    document.getElementById(decodeURIComponent(hash.slice(1)))?.scrollIntoView();
    return;
  }
  const apart = link.hasAttribute("target") || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
  tell({ kind: "link", address: href, apart });
}

/** The browser would show a dropped file or link in a window of its own; text may still be dropped into a field. */
function onDrag(event: DragEvent): void {
  const [target] = event.composedPath();
  const intoField = target instanceof Element && target.matches(":read-write");
  if (intoField && !event.dataTransfer?.types.includes("Files")) return;
  event.preventDefault();
}

export function guardFrame(): void {
  afterThePage("keydown", onKey);
  afterThePage("contextmenu", (event) => event.preventDefault());
  afterThePage("dragover", onDrag);
  afterThePage("drop", onDrag);
}

export function guardLinks(): void {
  afterThePage("click", onClick);
  afterThePage("auxclick", onClick);
  addEventListener(NEW_WINDOW_EVENT, (event) => {
    if (event instanceof CustomEvent) tell({ kind: "link", address: String(event.detail), apart: true });
  });
}
