/*
 * Checks the English wording of the schedule note against a fixed moment. The helper fills in the
 * schedule, the clock and the translator, so each case gives just an interval and what the text
 * must match.
 */
import { expect, test } from "vitest";
import type { LoopUnit } from "../../shared/loops";
import { translate } from "../../shared/strings";
import { clock } from "../time";
import { scheduleNote } from "./schedule-note";

/**
 * Months count from 0, so this is 9 March 2026, 10:41 local time.
 */
const NOW = new Date(2026, 2, 9, 10, 41).getTime();

function note(count: number, unit: LoopUnit, maxAgeDays = 7): string {
  return scheduleNote({ kind: "every", count, unit }, maxAgeDays, NOW, (key, values) => translate("en", key, values));
}

test.each<[number, LoopUnit, RegExp]>([
  [0, "minutes", /^The interval must be a whole number/],
  [2.5, "hours", /^The interval must be a whole number/],
  [31, "days", /^An interval of 31 days cannot be scheduled/],
  [
    8,
    "minutes",
    /^Rounded 8m to 10m .*\*\/10 \* \* \* \*.* up to 1 min later\. Recurring loops expire after 7 days\.$/,
  ],
  [20, "hours", /^Rounded 20h to 1d .* up to 15 min later\. On a day daylight saving/],
  [30, "days", /^Repeats on cron 0 0 \*\/30 \* \*\. Day intervals restart/],
])("every %d %s", (count, unit, expected) => {
  expect(note(count, unit)).toMatch(expected);
});

test("the next run has a date only when it is not today, and an age of 0 never expires", () => {
  // Counted from 10:41, the next run is at 12:00 the same day, so the time directly follows "next
  // at".
  expect(note(90, "minutes")).toContain(`next at ${clock(new Date(2026, 2, 9, 12).getTime())} (`);
  // Midnight belongs to the next day, so a date must stand between "next at" and the time.
  expect(note(1, "days")).not.toContain(`next at ${clock(new Date(2026, 2, 10).getTime())} (`);
  expect(note(1, "days", 0)).toMatch(/never expire\.$/);
});
