import { expect, test } from "vitest";
import { sheetAt, withAnswer } from "./question-sheet";

test("an answer turns to the next open question, going round, and a page shows its answer again", () => {
  const second = withAnswer(sheetAt(1, [null, null, null]), { kind: "text", text: "mine" });
  expect(second).toMatchObject({ page: 2, own: "" });
  const third = withAnswer(second, { kind: "options", labels: ["c", "a"] });
  expect(third).toMatchObject({ page: 0, picked: [] });
  expect(sheetAt(1, third.answers).own).toBe("mine");
  expect(sheetAt(2, third.answers).picked).toEqual(["c", "a"]);
});
