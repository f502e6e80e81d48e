/*
 * Feeds hand-built messages to the two readers and compares what comes back: long texts are cut,
 * unusable numbers become 0, and a message that does not fit gives undefined.
 */
import { expect, test } from "vitest";
import { readDesignMessage, readVisualMessage } from "./frame-messages";

const tag = "tolvan-design";

test("what a frame posts is cut to size", () => {
  // The box has NaN, a string and no height at all; each comes back as 0, and only x keeps its
  // value.
  const element = { selector: "s".repeat(600), html: "h".repeat(5000), box: { x: 1, y: Number.NaN, width: "2" } };
  expect(
    [
      { kind: "height", height: 812.2 },
      { kind: "error", message: "e".repeat(301) },
      { kind: "picked", element },
    ].map((fields) => readDesignMessage({ tag, ...fields })),
  ).toEqual([
    { kind: "height", height: 813 },
    { kind: "error", message: `${"e".repeat(300)}…` },
    {
      kind: "picked",
      element: { selector: "s".repeat(500), html: "h".repeat(2000), box: { x: 1, y: 0, width: 0, height: 0 } },
    },
  ]);
});

test("what does not fit is ignored", () => {
  const forged = [
    null,
    { kind: "height", height: 1 },
    ...[-1, "1", Number.NaN, Number.POSITIVE_INFINITY].map((height) => ({ tag, kind: "height", height })),
    { tag, kind: "error", message: {} },
    { tag, kind: "picked", element: { selector: "", html: "", box: {} } },
    { tag, kind: "wheel", deltaY: 1 },
  ];
  // An accepted message would be a truthy object and stay in the list.
  expect(forged.filter(readDesignMessage)).toEqual([]);
  expect(readVisualMessage({ tag, kind: "height", height: 1 })).toBeUndefined();
});
