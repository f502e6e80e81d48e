// Counts the popovers and dialogs that are open over the page.
import { useLayoutEffect, useSyncExternalStore } from "react";

const listeners = new Set<() => void>();
let open = 0;

function count(change: 1 | -1): void {
  open += change;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Counts the caller as open while it is shown. */
export function useOverlay(): void {
  useLayoutEffect(() => {
    count(1);
    return () => count(-1);
  }, []);
}

export function useOverlayOpen(): boolean {
  return useSyncExternalStore(subscribe, () => open > 0);
}
