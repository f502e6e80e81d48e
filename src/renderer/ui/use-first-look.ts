// What comes up by itself meets keys and clicks that were meant for what was there before.
import { type KeyboardEvent, useEffect, useState } from "react";

/** Sooner nobody has read it. Systems also take two clicks within this time for one. */
const FIRST_LOOK_MS = 500;

/**
 * Whether the caller has shown for too short a time to be answered, or what it `shows` now. With `data-fresh` it takes no
 * clicks either.
 */
export function useFirstLook(shows: unknown = null): boolean {
  const [seen, setSeen] = useState<unknown>();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // From when it can be seen: a busy page draws late, and a hidden window not at all.
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => setSeen(shows), FIRST_LOOK_MS);
    });
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [shows]);
  return seen !== shows;
}

/** Keeps Enter and the blank from pressing anything while it is `fresh`, or when they are still held from before. */
export function guardPress(event: KeyboardEvent, fresh: boolean): void {
  const { key, repeat, target } = event;
  const presses = key === "Enter" || (key === " " && !isField(target));
  if (!presses || !(fresh || (repeat && !(target instanceof HTMLTextAreaElement)))) return;
  event.preventDefault();
  event.stopPropagation();
}

export function isField(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches(":read-write");
}
