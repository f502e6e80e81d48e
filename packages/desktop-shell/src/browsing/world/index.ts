// Runs in the shell's isolated world of every tab and its frames, before the site's own scripts.
import { afterThePage, chordOf, isBrowsers, linkOf } from "../../dom-events";
import { followHover } from "./hover";
import { serveLists } from "./lists";
import { spotOf, tell } from "./main-process";
import { servePickers } from "./pickers";

const LONGEST_TITLE = 4096;

/** The engine tells of a new title only with the next navigation. */
function followTitle(): void {
  let told = "";
  const look = () => {
    if (document.head) changes.observe(document.head, { childList: true, subtree: true, characterData: true });
    if (document.title === told) return;
    told = document.title;
    tell({ kind: "title", title: told.slice(0, LONGEST_TITLE) });
  };
  const changes = new MutationObserver(look);
  // Until the head is there; afterwards the body's changes cost nothing.
  const parsing = new MutationObserver(() => {
    if (document.head) parsing.disconnect();
    look();
  });
  parsing.observe(document, { childList: true, subtree: true });
  document.addEventListener("readystatechange", look);
}

/** Left to itself, the focus would go round within the site for ever. */
function watchTabKey({ shiftKey: backwards }: KeyboardEvent): void {
  const before = document.activeElement;
  let forNowhere = false;
  const over = new AbortController();
  addEventListener("focusout", ({ relatedTarget }) => (forNowhere ||= !relatedTarget), {
    capture: true,
    signal: over.signal,
  });
  setTimeout(() => {
    over.abort();
    const now = document.activeElement;
    const noControls = before === document.body && now === before;
    if (noControls || (forNowhere && !(now instanceof HTMLIFrameElement))) tell({ kind: "tab-out", backwards });
  });
}

function onKey(event: KeyboardEvent): void {
  if (!event.isTrusted) return;
  if (isBrowsers(event)) tell({ kind: "chord", chord: chordOf(event) });
  else if (event.key === "Tab" && !event.altKey && window === window.top) watchTabKey(event);
}

function onContextMenu(event: MouseEvent): void {
  if (!event.isTrusted) return;
  event.preventDefault();
  const [target] = event.composedPath();
  const link = linkOf(event);
  tell({
    kind: "menu",
    at: spotOf(event.clientX, event.clientY),
    link: link instanceof HTMLAnchorElement ? link.href : "",
    editable: target instanceof Element && target.matches(":read-write"),
    selection: getSelection()?.type === "Range",
  });
}

function onComposition(event: CompositionEvent): void {
  const [field] = event.composedPath();
  const [line] = getSelection()?.rangeCount ? (getSelection()?.getRangeAt(0).getClientRects() ?? []) : [];
  const box = line ?? (field instanceof Element ? field.getBoundingClientRect() : undefined);
  if (box) tell({ kind: "caret", at: spotOf(box.left, box.top) });
}

/** The engine would start the system's mail program for these, without a question. */
function refuseOtherPrograms(event: NavigateEvent): void {
  if (/^(mailto|s?news):/.test(event.destination.url)) event.preventDefault();
}

if (window === window.top) followTitle();
navigation.addEventListener("navigate", refuseOtherPrograms);
followHover();
servePickers(serveLists());
// As in any browser, no site can keep this key.
addEventListener(
  "keydown",
  ({ key }) => {
    if (key !== "Escape") return;
    if (document.fullscreenElement) void document.exitFullscreen();
    document.exitPointerLock();
  },
  true,
);
afterThePage("keydown", onKey);
afterThePage("contextmenu", onContextMenu);
addEventListener("compositionstart", onComposition, true);
addEventListener("afterprint", () => tell({ kind: "print" }));
