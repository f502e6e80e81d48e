// The rules of loops, shared by the extension that runs them and the page that says beforehand what will happen.
// The page compiles this module in, so it imports nothing.

export const LOOP_UNITS = ["minutes", "hours", "days"] as const;
export type LoopUnit = (typeof LOOP_UNITS)[number];

export interface LoopCadence {
  readonly unit: "minute" | "hour" | "day";
  readonly step: number;
  readonly cron: string;
}

export type CadenceCheck =
  | {
      readonly kind: "valid";
      readonly cadence: LoopCadence;
      readonly rounded: boolean;
      /** A day step counts from the 1st, so it restarts each month. */
      readonly monthly: boolean;
    }
  | { readonly kind: "too-long"; readonly days: number };

// Only steps that divide the hour and the day repeat evenly in cron.
export const MINUTE_STEPS = [1, 2, 3, 4, 5, 6, 10, 12, 15, 20, 30] as const;
export const HOUR_STEPS = [1, 2, 3, 4, 6, 8, 12] as const;
export const MAX_DAY_STEP = 30;

const DEFAULT_MAX_AGE_DAYS = 7;
const MINUTE_MS = 60_000;
const MAX_SPREAD_MS = 15 * MINUTE_MS;
const MINUTES_OF = { minutes: 1, hours: 60, days: 1440 } as const;

/** The days that a recurring loop lives; 0 is for ever. */
export function loopMaxAgeDays(variable: string | undefined, setting: unknown): number {
  for (const value of [variable, setting]) {
    if (typeof value !== "number" && (typeof value !== "string" || value.trim() === "")) continue;
    const days = Number(value);
    if (days === 0 || days === Number.POSITIVE_INFINITY) return 0;
    if (days > 0) return days;
  }
  return DEFAULT_MAX_AGE_DAYS;
}

export function readLoopCommand(message: string): "list" | "clear" | "schedule" | undefined {
  const match = /^\/loop(?:\s+(.*))?$/s.exec(message.trim());
  if (!match) return undefined;
  const [, rest] = match;
  return rest === "list" || rest === "clear" ? rest : "schedule";
}

/** The step nearest to the value; the larger of two that are equally near. */
export function nearest(steps: readonly number[], value: number): number {
  return steps.reduce((best, step) => (Math.abs(step - value) <= Math.abs(best - value) ? step : best));
}

function cadenceFor(minutes: number): LoopCadence {
  if (minutes < MINUTES_OF.hours) {
    const step = nearest(MINUTE_STEPS, minutes);
    return { unit: "minute", step, cron: `*/${step} * * * *` };
  }
  if (minutes < 18 * MINUTES_OF.hours) {
    const step = nearest(HOUR_STEPS, minutes / MINUTES_OF.hours);
    return { unit: "hour", step, cron: `0 */${step} * * *` };
  }
  const step = Math.round(minutes / MINUTES_OF.days);
  return { unit: "day", step, cron: step === 1 ? "0 0 * * *" : `0 0 */${step} * *` };
}

export function loopCadence(count: number, unit: LoopUnit): CadenceCheck {
  const minutes = count * MINUTES_OF[unit];
  const cadence = cadenceFor(minutes);
  if (cadence.unit === "day" && cadence.step > MAX_DAY_STEP) return { kind: "too-long", days: cadence.step };
  const rounded = cadence.step * MINUTES_OF[`${cadence.unit}s`] !== minutes;
  return { kind: "valid", cadence, rounded, monthly: cadence.unit === "day" && cadence.step > 1 };
}

/** The longest delay, in milliseconds, by which a recurring run may start after its time. */
export function startSpread({ unit, step }: LoopCadence): number {
  return Math.min((step * MINUTES_OF[`${unit}s`] * MINUTE_MS) / 10, MAX_SPREAD_MS);
}

/** Which days, hours and minutes of the local clock a schedule fires on. */
export interface ClockRule {
  day(date: Date): boolean;
  hour(hour: number): boolean;
  minute(minute: number): boolean;
}

/** The first whole minute after `after` that fits the rule; infinity when none does up to `until`. */
export function walkClock(rule: ClockRule, after: number, until = Number.POSITIVE_INFINITY): number {
  let time = (Math.floor(after / MINUTE_MS) + 1) * MINUTE_MS;
  while (time <= until) {
    const date = new Date(time);
    if (!rule.day(date)) time = new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1).getTime();
    else if (!rule.hour(date.getHours())) time += (60 - date.getMinutes()) * MINUTE_MS;
    else if (!rule.minute(date.getMinutes())) time += MINUTE_MS;
    else return time;
  }
  return Number.POSITIVE_INFINITY;
}

export function nextRun({ unit, step }: LoopCadence, after: number): number {
  const rule: ClockRule = {
    day: (date) => unit !== "day" || (date.getDate() - 1) % step === 0,
    hour: (hour) => unit === "minute" || (unit === "hour" ? hour % step === 0 : hour === 0),
    minute: (minute) => (unit === "minute" ? minute % step === 0 : minute === 0),
  };
  return walkClock(rule, after);
}
