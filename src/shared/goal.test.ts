import { expect, test } from "vitest";
import {
  type GoalState,
  type GoalStatus,
  goalBudgets,
  goalFromStatus,
  goalMessage,
  NO_GOAL,
  readGoalCommand,
} from "./goal";

const goal = (status: GoalStatus, meters = "", objective = "ship"): GoalState => ({
  kind: "goal",
  status,
  meters,
  objective,
});

test.each<[string | null, GoalState, GoalState]>([
  ["◎ goal active", NO_GOAL, goal("active")],
  ["! goal usage limited · 2k · 3 turns", goal("active"), goal("usage-limited", "2k · 3 turns")],
  ["◎ goal actively", goal("active"), NO_GOAL],
  [null, goal("checking", "2k", "earlier"), goal("complete", "", "earlier")],
  [null, goal("paused"), NO_GOAL],
])("reads the status line %j", (line, previous, expected) => {
  expect(goalFromStatus(line, previous, "ship")).toEqual(expected);
});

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
