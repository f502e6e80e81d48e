import { useEffect, useState } from "react";
import type { ConversationState, SessionSnapshot } from "../../shared/session";
import { request } from "../request";
import { useSession } from "../streams";
import { useReport } from "../ui";

/**
 * A session's snapshot, and what its conversation shows. A long history takes a moment to reach the page, so its end
 * is asked for first and stands in until then.
 */
export function useSessionFromEnd(sessionId: string): {
  snapshot: SessionSnapshot | null;
  shown: ConversationState | null;
} {
  const [end, setEnd] = useState<ConversationState | null>();
  const report = useReport();
  useEffect(() => {
    request("session.lastScreen", { sessionId }).then(setEnd, (failure: unknown) => {
      // A stream that is refused for the same reason is only logged, and the page would wait without a word.
      report(failure);
      setEnd(null);
    });
  }, [sessionId, report]);
  const snapshot = useSession(end === undefined ? null : sessionId);
  return { snapshot, shown: snapshot ?? end ?? null };
}
