// Reads a schedule: an interval such as "10m", or the five fields of a cron expression in local time.
import { type InWords, UserError } from "@tolvan-ai/base";
import {
  type ClockRule,
  LOOP_UNITS,
  loopCadence,
  MAX_DAY_STEP,
  nextRun,
  startSpread,
  walkClock,
} from "../../shared/loops";

// A 29 February may be eight years away.
const HORIZON_MS = 9 * 366 * 86_400_000;

export interface Schedule {
  /** Such as "every 10m (rounded from 8m)". */
  describe(inWords: InWords): string;
  /** The longest delay of a recurring start, in milliseconds. */
  readonly spread: number;
  next(after: number): number;
}

/**
 * Reads how often something is to repeat. Undefined for a text that is no interval. Throws for one that cannot be
 * scheduled.
 */
export function readInterval(text: string): Schedule | undefined {
  const [, count, letter] = /^(\d+)([mhd])$/i.exec(text) ?? [];
  const unit = LOOP_UNITS.find((each) => each.charAt(0) === letter?.toLowerCase());
  if (!unit) return undefined;
  if (Number(count) < 1) throw new UserError({ key: "failure.loopInterval" });
  const check = loopCadence(Number(count), unit);
  if (check.kind === "too-long") {
    throw new UserError({ key: "failure.loopTooLong", values: { days: check.days, max: MAX_DAY_STEP } });
  }
  const { cadence, rounded } = check;
  return {
    describe(inWords) {
      const interval = inWords([{ key: `loops.${cadence.unit}s`, values: { count: cadence.step } }]);
      const asked = inWords([{ key: `loops.${unit}`, values: { count } }]);
      return inWords([
        rounded
          ? { key: "loops.everyRounded", values: { interval, asked } }
          : { key: "loops.every", values: { interval } },
      ]);
    },
    spread: startSpread(cadence),
    next: (after) => nextRun(cadence, after),
  };
}

function fieldValues(field: string, least: number, most: number): Set<number> {
  const values = new Set<number>();
  for (const part of field.split(",")) {
    const [all, from, to, step] = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/([1-9]\d*))?$/.exec(part) ?? [];
    const first = Number(from ?? least);
    const last = Number(to ?? (from !== undefined && step === undefined ? from : most));
    if (all === undefined || first < least || last > most || first > last) {
      throw new Error(
        `"${field}" is not a cron field: use *, or numbers from ${least} to ${most} with ",", "-" and "/".`,
      );
    }
    for (let value = first; value <= last; value += Number(step ?? 1)) values.add(value);
  }
  return values;
}

function cronRule([minute = "", hour = "", day = "", month = "", weekday = ""]: readonly string[]): ClockRule {
  const [minutes, hours] = [fieldValues(minute, 0, 59), fieldValues(hour, 0, 23)];
  const [days, months, weekdays] = [fieldValues(day, 1, 31), fieldValues(month, 1, 12), fieldValues(weekday, 0, 7)];
  if (weekdays.has(7)) weekdays.add(0);
  // As in cron: when both kinds of day are named, either is enough.
  const eitherDay = !day.startsWith("*") && !weekday.startsWith("*");
  return {
    day(date) {
      const [onDay, onWeekday] = [days.has(date.getDate()), weekdays.has(date.getDay())];
      return months.has(date.getMonth() + 1) && (eitherDay ? onDay || onWeekday : onDay && onWeekday);
    },
    hour: (value) => hours.has(value),
    minute: (value) => minutes.has(value),
  };
}

export function readSchedule(text: string, now: number): Schedule {
  const interval = readInterval(text.trim());
  if (interval) return interval;
  const fields = text.trim().split(/\s+/);
  if (fields.length !== 5) {
    throw new Error('A schedule is an interval ("10m", "2h", "1d") or five cron fields ("30 9 * * 1-5").');
  }
  const rule = cronRule(fields);
  const next = (after: number) => walkClock(rule, after, after + HORIZON_MS);
  const first = next(now);
  if (!Number.isFinite(first)) throw new Error(`The schedule "${text}" names a day that never comes.`);
  const cron = fields.join(" ");
  const spread = startSpread({ unit: "minute", step: (next(first) - first) / 60_000, cron });
  return { describe: (inWords) => inWords([{ key: "loops.onCron", values: { cron } }]), spread, next };
}
