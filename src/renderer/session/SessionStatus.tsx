// On top of the message box: what the run has changed so far, and what the session does besides running.
import { memo } from "react";
import type { SessionActivity } from "../../shared/transcript";
import { openChanges } from "../git/changes-view";
import { useT } from "../i18n";
import { request } from "../request";
import { useSession } from "../streams";
import { useNow } from "../time";
import { lineFacts } from "../transcript/steps";
import { Button, Column, Dot, Note, Spinner, useReport } from "../ui";
import { type RunChanges, runChanges } from "./run-changes";
import "./SessionStatus.css";

/** Reads the session itself, so that the message box around it is not drawn again for every event. */
export function SessionStatus({ sessionId }: { sessionId: string }) {
  const snapshot = useSession(sessionId);
  if (!snapshot) return null;
  // Changes count only while the session runs, so the pill goes away when the run ends.
  const changes = snapshot.running ? runChanges(snapshot.items) : null;
  // With neither changes nor an activity there is no wrapper at all. Either one is enough: changes
  // in an idle session show the pill alone, since ActivityNote then returns null.
  if (!changes && snapshot.activity.kind === "idle") return null;
  return (
    <div className="session-status">
      {changes && (
        <div className="session-status-strip">
          <ChangesPill sessionId={sessionId} changes={changes} />
        </div>
      )}
      <ActivityNote sessionId={sessionId} activity={snapshot.activity} />
    </div>
  );
}

/**
 * Without line counts the pill shows just the number of files, with a wording of its own for
 * exactly one.
 */
function ChangesPill({ sessionId, changes: { files, lines } }: { sessionId: string; changes: RunChanges }) {
  const t = useT();
  const report = useReport();
  return (
    <button
      type="button"
      className="session-status-pill num"
      onClick={() => openChanges(sessionId, { scope: { kind: "uncommitted" } }).catch(report)}
    >
      <Spinner />
      {files === 1 ? t("status.changedOne") : t("status.changed", { count: files })}
      {lines &&
        lineFacts(lines).map(({ text, tone }) => (
          <span key={tone} className={tone}>
            {text}
          </span>
        ))}
    </button>
  );
}

/**
 * The parent draws again with each new snapshot, but this note does so only when the activity
 * object itself is another one.
 */
const ActivityNote = memo(function ActivityNote(props: { sessionId: string; activity: SessionActivity }) {
  const { sessionId, activity } = props;
  const t = useT();
  const report = useReport();
  if (activity.kind === "idle") return null;
  const retrying = activity.kind === "retrying";
  // Both kinds of activity are ended by the same request; only the button's label differs.
  const cancel = (
    <Button onClick={() => request("session.cancelActivity", { sessionId }).catch(report)}>
      {t(retrying ? "status.cancelRetry" : "common.cancel")}
    </Button>
  );
  return (
    <div className="session-status-note">
      <Column>
        <Note mark={retrying ? <Dot tone="yours" /> : <Spinner />} actions={cancel}>
          {retrying ? <Countdown {...activity} /> : t("status.compacting")}
        </Note>
      </Column>
    </div>
  );
});

/**
 * A component of its own, so that the clock hook runs only during a retry and its updates redraw
 * this line alone.
 */
function Countdown({ error, attempt, maxAttempts, at }: Extract<SessionActivity, { kind: "retrying" }>) {
  const t = useT();
  // Rounds up, so 2600 ms left reads as 3 seconds and 0 appears only once the time is reached. A
  // moment already past gives a negative number, which becomes 0.
  const seconds = Math.max(0, Math.ceil((at - useNow(true)) / 1000));
  return <span className="num">{t("status.retrying", { error, attempt, max: maxAttempts, seconds })}</span>;
}
