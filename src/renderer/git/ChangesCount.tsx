import { useChangesView } from "./changes-view";

/** The figure behind the title of the Changes tab. */
export function ChangesCount({ sessionId }: { sessionId: string }) {
  const { count } = useChangesView(sessionId);
  return count ? <span className="fig">{count}</span> : null;
}
