// What a window remembers of each session while a pane is not on screen. Never saved, and not shared between windows.
import { useCallback, useLayoutEffect, useReducer, useSyncExternalStore } from "react";

export interface SessionStore<Value> {
  readonly update: (sessionId: string, change: (value: Value) => Value) => void;
  readonly read: (sessionId: string) => Value;
  readonly useValue: (sessionId: string) => Value;
}

export function createSessionStore<Value>(first: Value): SessionStore<Value> {
  const values = new Map<string, Value>();
  const changes = new EventTarget();
  const read = (sessionId: string) => values.get(sessionId) ?? first;
  return {
    read,
    update(sessionId, change) {
      values.set(sessionId, change(read(sessionId)));
      changes.dispatchEvent(new Event(sessionId));
    },
    useValue(sessionId) {
      const subscribe = useCallback(
        (listener: () => void) => {
          changes.addEventListener(sessionId, listener);
          return () => changes.removeEventListener(sessionId, listener);
        },
        [sessionId],
      );
      // React itself listens only after the first paint, and would undo in a field what is typed before.
      const [, redraw] = useReducer((count: number) => count + 1, 0);
      useLayoutEffect(() => subscribe(redraw), [subscribe]);
      return useSyncExternalStore(subscribe, () => read(sessionId));
    },
  };
}
