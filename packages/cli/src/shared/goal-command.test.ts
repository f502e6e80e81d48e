/*
 * Pins down how a "/goal" message is read and how a goal's counts are worded. Rows pair an input
 * with its exact result, separators and plurals included.
 */
import { expect, test } from "vitest";
import { goalMeters, goalTokens, readGoalCommand } from "./goal-command";

// A clearing or pausing word counts only when it stands alone, so "stop the leak" is an objective.
// "edit" without an objective gives null.
test.for([
  [" /goal  ", { kind: "status" }],
  ["/goals", null],
  ["/goal: x", null],
  ["/goal edit ", null],
  ["/goal\nSET make it \r\n  pass  now", { kind: "set", objective: "make it pass  now" }],
  ["/goal edit faster", { kind: "edit", objective: "faster" }],
  ["/goal RESUME", { kind: "resume" }],
  ["/goal Off", { kind: "clear" }],
  ["/goal stop the\nleak", { kind: "set", objective: "stop the leak" }],
  ["/goal pause the video", { kind: "set", objective: "pause the video" }],
] as const)("%j reads as %j", ([message, command]) => {
  expect(readGoalCommand(message)).toEqual(command);
});

// The unit is chosen before rounding: 999,999 is under a million, so it becomes 999.999 and then
// "1000.0k".
test("token counts are short", () => {
  expect([950, 12_500, 999_999, 30_000_000].map(goalTokens)).toEqual(["950", "12.5k", "1000.0k", "30.0m"]);
});

// The noun follows the turn limit where there is one, hence "0 / 1 turn"; without one it follows
// the count used.
test.for([
  [{ tokens: 1_234_567, turns: 1, minutes: 4.9 }, [30_000_000, null, 90], "1.2m / 30.0m tokens · 1 turn · 4 / 90 min"],
  [{ tokens: 950, turns: 3, minutes: 7 }, [null, 40, null], "950 tokens · 3 / 40 turns"],
  [{ tokens: 0, turns: 0, minutes: 0 }, [null, 1, null], "0 tokens · 0 / 1 turn"],
] as const)("%j of %j reads %s", ([used, [tokens, turns, minutes], said]) => {
  expect(goalMeters({ used, limits: { tokens, turns, minutes } })).toBe(said);
});
