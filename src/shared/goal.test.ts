/*
 * Checks that the text goalMessage writes parses back to the same command, and that an objective's
 * line break becomes one space.
 */
import { expect, test } from "vitest";
import { goalMessage, readGoalCommand } from "./goal";

test("writes objectives so that the extension reads them back, also one that is a keyword", () => {
  expect(readGoalCommand(goalMessage({ kind: "set", objective: "clear" }))).toEqual({
    kind: "set",
    objective: "clear",
  });
  expect(goalMessage({ kind: "edit", objective: "one \n two" })).toBe("/goal edit one two");
});
