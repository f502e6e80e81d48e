import { once } from "@tolvan-ai/base/portable";
import { useEffect, useState } from "react";
import { TENTHS } from "../shared/figures";
import type { StringKey, Translate } from "../shared/strings";

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
const MONTH = 30 * DAY;
const YEAR = 365 * DAY;

const UNITS: readonly (readonly [length: number, key: StringKey])[] = [
  [YEAR, "time.years"],
  [MONTH, "time.months"],
  [DAY, "time.days"],
  [HOUR, "time.hours"],
  [MINUTE, "time.minutes"],
];

/** How long ago, in the largest whole unit: "5m", "2d". */
export function ago(time: number, now: number, t: Translate): string {
  const elapsed = now - time;
  for (const [length, key] of UNITS) {
    if (elapsed >= length) return t(key, { count: Math.floor(elapsed / length) });
  }
  return t("time.now");
}

/** How long something took: "0.4s", "1m 12s", "2h 5m". */
export function duration(ms: number, t: Translate): string {
  if (ms < 1000) return t("time.seconds", { count: TENTHS.format(Math.max(0, ms) / 1000) });
  const seconds = Math.round(ms / 1000);
  if (seconds < 60) return t("time.seconds", { count: seconds });
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return t("time.minutesSeconds", { minutes, seconds: seconds % 60 });
  return t("time.hoursMinutes", { hours: Math.floor(minutes / 60), minutes: minutes % 60 });
}

// The first format reads the calendar's tables, which a window's start would wait for.
const timeOfDay = once(() => new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit" }));

/** The time of day in the system's conventions, whatever the interface language. */
export function clock(time: number): string {
  return timeOfDay().format(time);
}

/** The current time, read anew at that interval while `ticking`. */
export function useNow(ticking: boolean, everyMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!ticking) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), everyMs);
    return () => clearInterval(timer);
  }, [ticking, everyMs]);
  return now;
}
