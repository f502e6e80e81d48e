// Tells beforehand what a loop's schedule will do.
import { canStartLoop, type LoopSchedule, loopCadence, nextRun, startSpread } from "../../shared/loops";
import { joinSentences, type Translate } from "../../shared/strings";
import { clock, MINUTE } from "../time";

export function scheduleNote(schedule: LoopSchedule, maxAgeDays: number, now: number, t: Translate): string {
  if (schedule.kind === "self-paced") return t("loop.noteSelfPaced");
  if (schedule.kind === "autonomous") return t("loop.noteAutonomous");
  // Has to come before loopCadence: a count such as 0 or 2.5 ends here with the invalid note.
  if (!canStartLoop("", schedule)) return t("loop.noteInvalid");
  const check = loopCadence(schedule.count, schedule.unit);
  if (check.kind === "too-long") return t("loop.noteTooLong", { days: check.days });
  const { cadence, rounded, monthly } = check;
  const { cron, unit, step } = cadence;
  // The interval as typed beside the one the cron expression can keep, as in 8m rounded to 10m.
  // The cadence names its unit in the singular, hence the added s in the key.
  const interval = {
    asked: t(`loops.${schedule.unit}`, { count: schedule.count }),
    used: t(`loops.${unit}s`, { count: step }),
  };
  // Times are shown in the local zone, which the note names. A spread of 20 seconds would round to
  // 0 minutes, so it is raised to 1.
  const next = {
    time: runTime(nextRun(cadence, now), now),
    zone: new Intl.DateTimeFormat().resolvedOptions().timeZone,
    minutes: Math.max(1, Math.round(startSpread(cadence) / MINUTE)),
  };
  // Conditions that do not hold leave false in the list, and joinSentences receives it as it is.
  // An age of 0 means that loops never expire.
  const sentences = [
    rounded ? t("loop.noteRounded", { ...interval, cron }) : t("loop.noteCron", { cron }),
    monthly && t("loop.noteMonthly"),
    t("loop.noteNext", next),
    unit !== "minute" && t("loop.noteDst"),
    maxAgeDays === 0
      ? t("loop.noteNoExpiry")
      : t(maxAgeDays === 1 ? "loop.noteExpiryOne" : "loop.noteExpiry", { days: maxAgeDays }),
  ];
  return joinSentences(sentences);
}

/** With its date when that is not today's. */
function runTime(at: number, now: number): string {
  const date = new Date(at);
  // Compares local calendar days, not elapsed hours: at 10:41, a run at midnight is tomorrow's and
  // gets its date.
  if (date.toDateString() === new Date(now).toDateString()) return clock(at);
  return `${date.toLocaleDateString(undefined, { month: "short", day: "numeric" })} ${clock(at)}`;
}
