import { useEffect, useState } from "react";
import type { ConversationState, SessionSnapshot } from "../../shared/session";
import { request } from "../request";
import { useSession } from "../streams";

/**
 * A session's snapshot, and what its conversation shows. A long history takes a moment to reach the page, so its end
 * is asked for first and stands in until then.
 */
export function useSessionFromEnd(sessionId: string): {
  snapshot: SessionSnapshot | null;
  shown: ConversationState | null;
} {
  const [end, setEnd] = useState<ConversationState | null>();
  useEffect(() => {
    // What is wrong with the session, its stream will tell.
    request("session.lastScreen", { sessionId }).then(setEnd, () => setEnd(null));
  }, [sessionId]);
  const snapshot = useSession(end === undefined ? null : sessionId);
  return { snapshot, shown: snapshot ?? end ?? null };
}
