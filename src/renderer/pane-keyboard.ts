// A pane that the user opens takes the keyboard; one that the agent opens leaves it where it is.
import { type RefObject, useEffect } from "react";

const shown = new Map<string, RefObject<HTMLElement | null>>();
let due: string | undefined;

/** The pane takes the keyboard now if it shows, else when it appears. */
export function giveKeyboardTo(pane: string): void {
  const taker = shown.get(pane)?.current;
  due = taker ? undefined : pane;
  taker?.focus();
}

export function usePaneKeyboard(pane: string, taker: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    shown.set(pane, taker);
    if (due === pane) giveKeyboardTo(pane);
    return () => void shown.delete(pane);
  }, [pane, taker]);
}
