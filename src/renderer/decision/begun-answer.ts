// What the user has begun to answer, for as long as the window lives: a look at another session must not lose it.
import { useState } from "react";
import type { Decision } from "../../shared/session";
import { createSessionStore } from "../session-store";

/** Gives a hook like `useState`, whose value is there again when the same decision shows again. */
export function createBegunAnswer<Value>() {
  const store = createSessionStore<{ readonly decision: string; readonly value: Value } | null>(null);
  return function useBegunAnswer(sessionId: string, decision: Decision, first: Value) {
    // By all that it asks: a session that is opened again counts its decisions anew.
    const [asked] = useState(() => JSON.stringify(decision));
    const begun = store.useValue(sessionId);
    const change = (value: Value) => store.update(sessionId, () => ({ decision: asked, value }));
    return [begun?.decision === asked ? begun.value : first, change] as const;
  };
}
