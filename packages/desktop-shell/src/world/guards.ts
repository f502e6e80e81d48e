// Keeps the browser from being one: no link, key, drop or right click that the page leaves alone reaches it.
import { latinKey } from "../accelerators";
import { NEW_WINDOW_EVENT } from "../world-messages";
import { afterThePage } from "./after-the-page";
import { tell } from "./main-process";

const EDITING = "a c v x z y insert backspace delete arrowleft arrowright arrowup arrowdown home end".split(" ");
/** With Ctrl and Shift these open the browser's developer tools and its settings. */
const NOT_WITH_SHIFT = ["c", "delete"];
const MAC = navigator.platform.startsWith("Mac");

/** A chord that the browser would take for itself. */
export function isBrowsers(event: KeyboardEvent): boolean {
  if (event.isComposing || event.getModifierState("AltGraph")) return false;
  const key = latinKey(event);
  if (key === "f4" && event.altKey) return false; // closes any window
  if (key === "f10" && event.shiftKey) return false; // asks the page for a context menu
  if (/^(f\d+|browser\w+)$/.test(key)) return true;
  if (MAC && !event.metaKey) return false; // there Ctrl and Alt edit text
  if (event.ctrlKey || event.metaKey) return !EDITING.includes(key) || (event.shiftKey && NOT_WITH_SHIFT.includes(key));
  return event.altKey ? /^(arrowleft|arrowright|home)$/.test(key) : event.shiftKey && key === "escape";
}

function onKey(event: KeyboardEvent): void {
  const { key, code, ctrlKey: control, shiftKey: shift, altKey: alt, metaKey: meta } = event;
  if (["Control", "Shift", "Alt", "Meta"].includes(key) || !isBrowsers(event)) return;
  event.preventDefault();
  tell({ kind: "chord", chord: { key, code, control, shift, alt, meta } });
}

function linkOf(event: Event): Element | undefined {
  return event.composedPath().find((stop): stop is Element => stop instanceof Element && stop.matches(":any-link"));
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
