// A pane that the user opens takes the keyboard; one that the agent opens leaves it where it is.
// A pane says where by `data-pane-keyboard` on one element; without one, the panel's body takes it.
import { useLayoutEffect } from "react";
import type { RequestAnswer, RequestName, RequestParams } from "../shared/ipc";
import { isWritten } from "./keys";
import { request } from "./request";
import { createSessionStore } from "./session-store";

/**
 * Terminals, editors, fields and web pages in the panel, the find bar, and the frames of designs, visuals and documents.
 * The shell's element holds the focus for a web page.
 */
const OWN_KEYS =
  ".panel-body :is(.xterm *, .cm-editor *, :read-write, [data-shell-view]), .find-bar input, iframe, desktop-shell";

const due = createSessionStore(false);
/** Whether the user has asked for a pane that has yet to come, and what they have typed for it. */
let asked = false;
let typed = "";
/** Ends the wait for the pane that was opened last. */
let waiting: AbortController | undefined;

/** A request by which the user changes what the panel shows. The pane that shows afterwards takes the keyboard. */
export async function requestPane<Name extends RequestName>(
  name: Name,
  params: RequestParams<Name> & { readonly sessionId: string },
): Promise<RequestAnswer<Name>> {
  typed = "";
  asked = true;
  try {
    const answer = await request(name, params);
    due.update(params.sessionId, () => true);
    return answer;
  } finally {
    asked = false;
  }
}

/** Whether the keys pressed there are a pane's own, so that nothing else may take them or act on them. */
export function keepsKeys(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches(OWN_KEYS);
}

/**
 * For the component that reads the session's stream: drawn anew after the answer, it has the panel as the request left
 * it. `panel`: in which window that is; null until the snapshot is there.
 */
export function usePaneKeyboard(
  sessionId: string,
  panel: "here" | "elsewhere" | null,
  report: (failure: unknown) => void,
): void {
  const asked = due.useValue(sessionId) && panel !== null;
  useLayoutEffect(() => {
    if (!asked) return;
    due.update(sessionId, () => false);
    if (panel === "here") takeKeyboard();
    // That brings its window forward; it may lie behind this one.
    else request("panel.popOut", { sessionId }).catch(report);
  }, [asked, panel, sessionId, report]);
}

/** The `ref` of what goes with the step that it offers: the pane then takes the keyboard, which would be nowhere. */
export function leavesKeyboard(): () => void {
  // A dialog that closes in the same moment first gives the focus back to what is gone.
  return () => queueMicrotask(() => document.activeElement === document.body && focusPane());
}

export function focusPane(): void {
  typed = "";
  takeKeyboard();
}

/** The body holds the keyboard for as long as its pane is still loading, and then hands on what was typed. */
function takeKeyboard(): void {
  waiting?.abort();
  const body = document.querySelector<HTMLElement>(".panel-body");
  if (!body || handOn(body)) return;
  body.focus({ preventScroll: true });
  const wait = new AbortController();
  waiting = wait;
  const { signal } = wait;
  function hear(event: KeyboardEvent): void {
    if (event.target === body && isWritten(event) && [...event.key].length === 1) typed += event.key;
  }
  body.addEventListener("keydown", hear, { signal });
  const tab = selectedTab();
  const loading = new MutationObserver(() => {
    // Some panes never take it, and the agent may then open one that does.
    const isOurs = document.activeElement === body && (asked || selectedTab() === tab);
    if (!isOurs || handOn(body)) wait.abort();
  });
  loading.observe(body, { subtree: true, childList: true, attributeFilter: ["data-pane-keyboard"] });
  signal.addEventListener("abort", () => loading.disconnect());
}

function selectedTab(): Element | null {
  return document.querySelector(".panel-tab[data-selected]");
}

/** False while the pane has no place for it. */
function handOn(body: HTMLElement): boolean {
  const taker = body.querySelector<HTMLElement>("[data-pane-keyboard]");
  taker?.focus({ preventScroll: true });
  if (!taker || document.activeElement === body) return false;
  if (typed && document.activeElement === taker) document.execCommand("insertText", false, typed);
  typed = "";
  return true;
}
