// What the agent does while nothing else on screen changes.
import { memo } from "react";
import type { TranscriptDetail } from "../../shared/settings";
import type { RunActivity } from "../../shared/transcript";
import { useT } from "../i18n";
import { duration, useNow } from "../time";
import { Dot, Mark } from "../ui";
import { NOTABLE_MS, toolLabel } from "./steps";
import { TranscriptRow } from "./TranscriptRow";
import "./ActivityLine.css";

interface ActivityLineProps {
  readonly activity: RunActivity;
  readonly detail: TranscriptDetail;
}

export const ActivityLine = memo(function ActivityLine({ activity, detail }: ActivityLineProps) {
  const t = useT();
  // Called ahead of the early return because hooks must run in the same order at each render; for
  // "none" no timer is started.
  const now = useNow(activity.kind !== "none");
  // Thinking gets a line at the "normal" detail alone, while the other kinds show at each detail.
  if (activity.kind === "none" || (activity.kind === "thinking" && detail !== "normal")) return null;
  // The reading is up to a second old, so an activity that began after it gives a negative figure
  // until the next tick; the threshold below also keeps short waits free of a time.
  const elapsed = now - activity.since;
  return (
    <TranscriptRow kind="activity">
      <div className="activity-line">
        <Mark>
          <Dot tone="accent" />
        </Mark>
        <output className="cut">
          {activity.kind === "writing"
            ? t("activity.writing", { tool: toolLabel(activity.tool, t), target: activity.target }).trim()
            : t(`activity.${activity.kind}`)}
        </output>
        {elapsed >= NOTABLE_MS && (
          <span className="small faint num" aria-live="off">
            {duration(elapsed, t)}
          </span>
        )}
      </div>
    </TranscriptRow>
  );
});
