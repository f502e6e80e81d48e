/*
 * Checks the sheet functions as plain values, without rendering: how answers turn the pages, what
 * a page keeps, and how ticks and words become one answer.
 */
import { expect, test } from "vitest";
import { isUntouched, sheetAt, tickedAnswer, turnedTo, withAnswer } from "./question-sheet";

test("an answer turns to the next open question, going round, and a page shows its answer again", () => {
  const second = withAnswer(sheetAt(1, [null, null, null]), { kind: "text", text: "mine" });
  expect(second).toMatchObject({ page: 2, own: "" });
  // No page from 2 on is open, so the search starts over and finds page 0.
  const third = withAnswer(second, { kind: "options", labels: ["c", "a"] });
  expect(third).toMatchObject({ page: 0, picked: [] });
  expect(sheetAt(1, third.answers).own).toBe("mine");
  expect(sheetAt(2, third.answers).picked).toEqual(["c", "a"]);
});

test("a page that is turned without an answer keeps what was begun on it, until it is answered", () => {
  const turned = turnedTo({ ...sheetAt(0, [null, null]), own: "half a thou" }, 1);
  // The field of page 1 is empty; the words left on page 0 make the sheet count as begun.
  expect([turned.own, isUntouched(turned)]).toEqual(["", false]);
  const back = turnedTo(turned, 0);
  expect(back.own).toBe("half a thou");
  // Answering drops the begun words, or they would hide the answer.
  expect(turnedTo(withAnswer(back, { kind: "options", labels: ["a"] }), 0)).toMatchObject({ picked: ["a"], own: "" });
});

test("what is written beside ticked options goes along with them", () => {
  expect(tickedAnswer({ picked: ["c", "a"], own: " " })).toEqual({ kind: "options", labels: ["c", "a"] });
  expect(tickedAnswer({ picked: ["c", "a"], own: "and mine " })).toEqual({ kind: "text", text: "c; a; and mine" });
});
