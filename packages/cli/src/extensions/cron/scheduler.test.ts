/*
 * Runs schedules and the scheduler on a fake clock that starts at 9:01 on Monday, 5 January 2026
 * and moves only when a test advances it. The tables check which time a text gives next and why a
 * text is refused. The last test takes one scheduler through a busy spell, several starts and an
 * expiry.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { readSchedule } from "./schedule";
import { nextStart, Scheduler } from "./scheduler";

const MINUTE = 60_000;
const MONDAY = new Date(2026, 0, 5, 9, 1).getTime();

beforeEach(() => void vi.useFakeTimers({ now: MONDAY }));
afterEach(() => void vi.useRealTimers());

// When both a day and a weekday are given, either is enough: `0 0 20 * 7` comes on Sunday the
// 11th, before the 20th.
test.each([
  ["8m", new Date(2026, 0, 5, 9, 10)],
  ["5-20/15,59 * * * *", new Date(2026, 0, 5, 9, 5)],
  ["30 8 * * 6-7", new Date(2026, 0, 10, 8, 30)],
  ["0 0 20 * 7", new Date(2026, 0, 11)],
  ["0 0 29 2 *", new Date(2028, 1, 29)],
])("%s comes next at %s", (text, expected) => {
  expect(readSchedule(text, MONDAY).next(MONDAY)).toBe(expected.getTime());
});

test.each([
  ["0m", "at least 1"],
  ["31d", "30 days or less"],
  ["soon", "five cron fields"],
  ["*/0 * * * *", "not a cron field"],
  ["0 24 * * *", "from 0 to 23"],
  ["0 0 30 2 *", "never comes"],
])("%s is refused", (text, reason) => {
  expect(() => readSchedule(text, MONDAY)).toThrow(reason);
});

test("loops wait for an idle session, start one at a time, make up for missed times once, and expire", () => {
  const told: string[] = [];
  let isIdle = false;
  const scheduler = new Scheduler({
    isIdle: () => isIdle,
    start({ prompt }) {
      told.push(prompt);
      isIdle = false;
    },
    expired: ({ prompt }) => told.push(`${prompt} expired`),
  });
  const idleFor = (minutes: number) => {
    isIdle = true;
    vi.advanceTimersByTime(minutes * MINUTE);
    return told.splice(0);
  };
  const schedule = readSchedule("10m", MONDAY);
  const pace = { kind: "recurring" as const, schedule, expiresAt: MONDAY + 55 * MINUTE };
  scheduler.add({ prompt: "again", words: "again" }, pace, nextStart(schedule));
  scheduler.add({ prompt: "once", words: null }, { kind: "once" }, MONDAY + MINUTE);

  vi.advanceTimersByTime(41 * MINUTE);
  // Counted from 9:42: "once" was due earliest and goes first, the missed runs since 9:10 give a
  // single "again", nothing is due before 9:50, and the loop expires at 9:56, before its 10:00
  // run.
  expect([1, 1, 4, 4, 60].map(idleFor)).toEqual([["once"], ["again"], [], ["again"], ["again expired"]]);
  expect([scheduler.list(), vi.getTimerCount()]).toEqual([[], 0]);
});
