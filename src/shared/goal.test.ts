import { expect, test } from "vitest";
import { goalBudgets, goalMessage, readGoalCommand } from "./goal";

test("writes objectives so that the extension reads them back, also one that is a keyword", () => {
  expect(readGoalCommand(goalMessage({ kind: "set", objective: "clear" }))).toEqual({
    kind: "set",
    objective: "clear",
  });
  expect(goalMessage({ kind: "edit", objective: "one \n two" })).toBe("/goal edit one two");
});

test("tells a budget of none from one that is not set and from zero", () => {
  expect(goalBudgets(undefined)).toEqual({ tokens: 30_000_000, turns: null, minutes: null });
  expect(goalBudgets({ tokenBudget: -1, maxTurns: 0 })).toEqual({ tokens: null, turns: 0, minutes: null });
});
