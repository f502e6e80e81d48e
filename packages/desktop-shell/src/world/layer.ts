// The layer over the page in which the shell draws: one element with a closed shadow root, which the page cannot enter.
import { isBrowsers } from "../dom-events";
import styles from "./layer.css";

const KEPT_FROM_THE_PAGE =
  "pointerdown pointerup pointermove mousedown mouseup mousemove click dblclick auxclick wheel beforeinput input change copy cut paste focusin focusout";

/** So long after a key the next one is likely on its way to the same field. */
const TYPING_MS = 2000;
const LOOK_MS = 100;

type KeyListener = (event: KeyboardEvent) => void;

let root: ShadowRoot | undefined;
/** Of the open modal elements; the topmost comes last. */
const keyListeners: KeyListener[] = [];
let typedAt = Number.NEGATIVE_INFINITY;

export function layer(): ShadowRoot {
  root ??= makeLayer();
  if (!root.host.isConnected) document.documentElement.append(root.host);
  return root;
}

function makeLayer(): ShadowRoot {
  const host = document.createElement("desktop-shell");
  const made = host.attachShadow({ mode: "closed" });
  const sheet = new CSSStyleSheet(); // a style element would fall under the page's security policy
  sheet.replaceSync(styles);
  made.adoptedStyleSheets = [sheet];
  for (const type of KEPT_FROM_THE_PAGE.split(" "))
    made.addEventListener(type, (event) => event.stopPropagation(), { passive: true });
  return made;
}

/** Shows it above everything, with all keys to itself. Gives the function that closes it and returns the focus. */
export function showModal(dialog: HTMLDialogElement, onKey: KeyListener): () => void {
  layer().append(dialog);
  keyListeners.push(onKey);
  dialog.showModal();
  return () => {
    if (!dialog.isConnected) return;
    keyListeners.splice(keyListeners.indexOf(onKey), 1);
    dialog.close();
    dialog.remove();
  };
}

/** Whether the user is in the middle of writing something, wherever. An Enter ends it. */
export function isTyping(): boolean {
  return performance.now() - typedAt < TYPING_MS;
}

/** The same in the app alone, not in a site. */
export function isWriting(): boolean {
  return isTyping() && !layer().activeElement;
}

/** Settles when the user writes nothing in the app, or when `over` says that nobody waits any more. */
export async function writingEnds(over = () => false): Promise<void> {
  while (isWriting() && !over()) await new Promise((later) => setTimeout(later, LOOK_MS));
}

/** For a dialog that comes unexpected: the next word may already be on its way, and none of its fields gets that. */
export function keepWordsFrom(dialog: HTMLElement): void {
  dialog.tabIndex = -1;
  dialog.focus();
}

/** So long a question takes no answer: nobody has read it, and systems take two clicks within this time for one. */
const FIRST_LOOK_MS = 500;

/** For a question that the user did not ask for: Enter, the blank and clicks were meant for what was there before. */
export function guardFirstLook(dialog: HTMLDialogElement): void {
  dialog.toggleAttribute("data-fresh", true);
  requestAnimationFrame(() => setTimeout(() => dialog.toggleAttribute("data-fresh", false), FIRST_LOOK_MS));
}

function followTyping({ key, isComposing, ctrlKey, metaKey }: KeyboardEvent): void {
  if (isComposing || (key.length === 1 && !ctrlKey && !metaKey)) typedAt = performance.now();
  else if (key === "Enter") typedAt = Number.NEGATIVE_INFINITY;
}

/**
 * Keeps keys from the page while a menu or dialog is open. Call before the page's scripts run: the first listener is
 * the only one that can keep an event from all others.
 */
export function catchModalKeys(): void {
  const hear = (event: KeyboardEvent) => {
    const onKey = keyListeners.at(-1);
    if (event.type === "keydown") followTyping(event);
    if (!onKey) return;
    event.stopImmediatePropagation();
    if (event.type !== "keydown" || event.isComposing) return;
    if (event.key === "Escape" || isBrowsers(event)) event.preventDefault();
    onKey(event);
  };
  for (const type of ["keydown", "keypress", "keyup"] as const) addEventListener(type, hear, true);
}
