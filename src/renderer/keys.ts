// What differs between the platforms' keyboards, and the page-wide key listener.
import { type KeyboardEvent as ReactKeyboardEvent, useEffectEvent, useLayoutEffect } from "react";

/** So long after a key the next one is likely on its way to the same field. */
export const WRITING_MS = 2000;

export function isMac(): boolean {
  return window.tolvan.platform === "darwin";
}

/** Whether Command (macOS) or Ctrl (elsewhere) is held. */
export function holdsMod(event: { readonly metaKey: boolean; readonly ctrlKey: boolean }): boolean {
  return isMac() ? event.metaKey : event.ctrlKey;
}

/** A chord with Command or Ctrl as people read it: `modChord("Shift D")` is "Ctrl Shift D". */
export function modChord(keys: string): string {
  return `${isMac() ? "⌘" : "Ctrl"} ${keys}`;
}

/** Whether the key is exactly the chord that `modChord(keys)` spells. */
export function isChord(event: KeyboardEvent, keys: string): boolean {
  return holdsMod(event) && !event.altKey && `${event.shiftKey ? "Shift " : ""}${event.key.toUpperCase()}` === keys;
}

/** The way of the Down (1) or Up (-1) arrow; null for any other key. */
export function arrowStep({ key }: { readonly key: string }): 1 | -1 | null {
  if (key === "ArrowDown") return 1;
  return key === "ArrowUp" ? -1 : null;
}

/** Enter, but not the one with which an input method accepts a word. */
export function isEnter(event: ReactKeyboardEvent): boolean {
  return event.key === "Enter" && !event.nativeEvent.isComposing;
}

/** What sends a text of several lines: Enter with Ctrl or Command, either of them on every platform. */
export function isModEnter(event: ReactKeyboardEvent): boolean {
  return isEnter(event) && (event.ctrlKey || event.metaKey);
}

/** Whether the key writes, in any script: also the first of an accent or of a word that an input method composes. */
export function isWritten({ key, ctrlKey, metaKey, isComposing }: KeyboardEvent): boolean {
  const writes = isComposing || key === "Process" || key === "Dead" || [...key].length === 1;
  return writes && !ctrlKey && !metaKey;
}

/** Hears every key of the page while the caller is shown, except those that belong to an input method. */
export function usePageKeys(onKey: (event: KeyboardEvent) => void): void {
  const listener = useEffectEvent((event: KeyboardEvent) => {
    if (!event.isComposing) onKey(event);
  });
  // An ordinary effect may run a while after the caller shows, and the first key would go nowhere.
  useLayoutEffect(() => {
    const hear = (event: KeyboardEvent) => listener(event);
    document.addEventListener("keydown", hear);
    return () => document.removeEventListener("keydown", hear);
  }, []);
}
