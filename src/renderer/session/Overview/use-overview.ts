// Whether the overview is open and has room, and the focus on its way between the title bar's button and the card.
import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";

const STORAGE_KEY = "tolvan.overview";
/** The conversation's 840 px and the card's 340. */
const OVERVIEW_MIN_WIDTH = 1180;

export interface OverviewControl {
  readonly open: boolean;
  readonly room: boolean;
  readonly setOpen: (open: boolean) => void;
  readonly column: RefObject<HTMLElement | null>;
  readonly button: RefObject<HTMLButtonElement | null>;
  readonly card: RefObject<HTMLElement | null>;
}

/** Views made later start from the last choice; those on screen keep their own. */
export function useOverview(): OverviewControl {
  const column = useRef<HTMLElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const card = useRef<HTMLElement>(null);
  const [open, show] = useState(wasOpen);
  const room = useRoom(column);
  const setOpen = useCallback((next: boolean) => {
    flushSync(() => show(next));
    (next ? card : button).current?.focus();
    remember(next);
  }, []);
  return useMemo(() => ({ open, room, setOpen, column, button, card }), [open, room, setOpen]);
}

function useRoom(column: RefObject<HTMLElement | null>): boolean {
  const [room, setRoom] = useState(true);
  useLayoutEffect(() => {
    const element = column.current;
    if (!element) return;
    const measure = () => setRoom(element.offsetWidth >= OVERVIEW_MIN_WIDTH);
    measure();
    // Before this frame is painted, which would else show the card squeezed in beside the panel.
    const observer = new ResizeObserver(() => flushSync(measure));
    observer.observe(element);
    return () => observer.disconnect();
  }, [column]);
  return room;
}

function wasOpen(): boolean {
  try {
    return localStorage.getItem(STORAGE_KEY) === "open";
  } catch {
    return false;
  }
}

function remember(open: boolean): void {
  try {
    localStorage.setItem(STORAGE_KEY, open ? "open" : "closed");
  } catch {
    // Without storage the choice lasts as long as this view.
  }
}
