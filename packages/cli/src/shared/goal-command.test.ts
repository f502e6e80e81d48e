import { expect, test } from "vitest";
import { goalTokens, readGoalCommand } from "./goal-command";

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

test("token counts are short", () => {
  expect([950, 12_500, 999_999, 30_000_000].map(goalTokens)).toEqual(["950", "12.5k", "1000.0k", "30.0m"]);
});
