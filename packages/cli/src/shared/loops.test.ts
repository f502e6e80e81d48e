/*
 * Checks how a loop's period becomes a cron step, when the next run falls on the local clock, how
 * long a loop lives and how "/loop" messages are read. Periods go through loopCadence first, and
 * its cadence then feeds startSpread and nextRun.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import {
  type LoopCadence,
  type LoopUnit,
  loopCadence,
  loopMaxAgeDays,
  nextRun,
  readLoopCommand,
  startSpread,
} from "./loops";

/**
 * Narrows the check to its valid case, so that a period that is too long fails here and not in a
 * later comparison.
 */
function cadence(count: number, unit: LoopUnit): LoopCadence {
  const check = loopCadence(count, unit);
  if (check.kind !== "valid") throw new Error("Too long.");
  return check.cadence;
}

// Ties go to the larger step: 8 minutes is as far from 6 as from 10 and becomes 10. From 18 hours
// on the unit is the day, as 18 / 24 = 0.75 rounds to 1.
test.each<[number, LoopUnit, string, boolean, boolean]>([
  [7, "minutes", "*/6 * * * *", true, false],
  [8, "minutes", "*/10 * * * *", true, false],
  [59, "minutes", "*/30 * * * *", true, false],
  [60, "minutes", "0 */1 * * *", false, false],
  [90, "minutes", "0 */2 * * *", true, false],
  [17, "hours", "0 */12 * * *", true, false],
  [18, "hours", "0 0 * * *", true, false],
  [24, "hours", "0 0 * * *", false, false],
  [36, "hours", "0 0 */2 * *", true, true],
  [30, "days", "0 0 */30 * *", false, true],
])("%i %s repeat on %s", (count, unit, cron, rounded, monthly) => {
  expect(loopCadence(count, unit)).toMatchObject({ cadence: { cron }, rounded, monthly });
});

// 732 hours are 30.5 days, which round to 31. A tenth of 3 days is 7.2 hours, so the cap of
// 900,000 ms applies.
test("more than 30 days is too long, and the spread is a tenth of the period up to 15 minutes", () => {
  expect(loopCadence(732, "hours")).toEqual({ kind: "too-long", days: 31 });
  expect([cadence(5, "minutes"), cadence(2, "hours"), cadence(3, "days")].map(startSpread)).toEqual([
    30_000, 720_000, 900_000,
  ]);
});

// The next run is strictly later than the given time. Day steps restart on the 1st, so the 31st is
// followed by 1 February. In March 02:00 is skipped and hour 3 does not fit, so 04:00 is next; in
// October 02:00 comes twice and both fit.
test.each<[number, LoopUnit, string, string]>([
  [10, "minutes", "2026-01-05T09:10:00+01:00", "2026-01-05T09:20:00+01:00"],
  [3, "days", "2026-01-31T00:00:30+01:00", "2026-02-01T00:00:00+01:00"],
  [2, "hours", "2026-03-29T00:30:00+01:00", "2026-03-29T04:00:00+02:00"],
  [2, "hours", "2026-10-25T02:00:00+02:00", "2026-10-25T02:00:00+01:00"],
])("every %i %s after %s runs at %s", (count, unit, after, expected) => {
  // nextRun reads hours and days through Date's local getters, so the expected times hold only in
  // this zone.
  vi.stubEnv("TZ", "Europe/Berlin");
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(nextRun(cadence(count, unit), Date.parse(after))).toBe(Date.parse(expected));
});

// "soon" becomes NaN, which fails both comparisons and lets the setting decide; infinity becomes
// 0, for ever.
test("the variable sets a loop's age before the setting, unless it is no usable number", () => {
  const cases: [string | undefined, unknown][] = [
    ["1.5", 3],
    ["soon", 3],
    ["", 0],
    ["Infinity", 3],
    ["-1", undefined],
    [undefined, null],
  ];
  expect(cases.map((each) => loopMaxAgeDays(...each))).toEqual([1.5, 3, 0, 0, 7, 7]);
});

test("a message is read as a loop command", () => {
  const messages = [" /loop\n list ", "/loop clear", "/loop", "/loop list\nthe files", "/loops", "say /loop"];
  expect(messages.map(readLoopCommand)).toEqual(["list", "clear", "schedule", "schedule", undefined, undefined]);
});
