/*
 * Moves a faked clock between a read and a later name, to check that only a number falling about
 * one per second becomes “…”.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { noteCount, withoutCountdown } from "./countdowns";

// From 9 to 4 is five ticks in two seconds, too many, so that number stays.
test.each([
  ["Resend (59)", 4, "Resend (55)", "Resend (…)"],
  ["重新发送（9）", 2, "重新发送（7）", "重新发送（…）"],
  ["Delete (4)", 1, "Delete (3)", "Delete (3)"],
  ["Delete (9)", 2, "Delete (4)", "Delete (4)"],
  ["Delete (3)", 3, "Delete (6)", "Delete (6)"],
])("%s that reads after %i seconds as %s is %s", (read, seconds, now, name) => {
  vi.useFakeTimers({ toFake: ["performance"] });
  onTestFinished(() => void vi.useRealTimers());
  const button = {};
  noteCount(button, read);
  vi.advanceTimersByTime(seconds * 1000);
  expect(withoutCountdown(button, now)).toBe(name);
});
