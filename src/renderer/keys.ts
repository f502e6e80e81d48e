// What differs between the platforms' keyboards, and the page-wide key listener.
import { type KeyboardEvent as ReactKeyboardEvent, useEffect, useEffectEvent } from "react";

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

/** Enter, but not the one with which an input method accepts a word. */
export function isEnter(event: ReactKeyboardEvent): boolean {
  return event.key === "Enter" && !event.nativeEvent.isComposing;
}

/** Hears every key of the page while the caller is shown, except those that belong to an input method. */
export function usePageKeys(onKey: (event: KeyboardEvent) => void): void {
  const listener = useEffectEvent((event: KeyboardEvent) => {
    if (!event.isComposing) onKey(event);
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => listener(event);
    document.addEventListener("keydown", hear);
    return () => document.removeEventListener("keydown", hear);
  }, []);
}
