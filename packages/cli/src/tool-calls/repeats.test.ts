/*
 * Marks one unchanging call sixty times, more than the highest limit of fifty, and finds the first
 * mark that asks to end the run.
 */
import { expect, test } from "vitest";
import { textResult } from "../api/tool-definition";
import { Repeats } from "./repeats";

test.for([
  ["a quick look", {}, 10],
  ["a look at something slow", { durationMs: 5_000 }, Number.POSITIVE_INFINITY],
  ["a slow failure", { durationMs: 5_000, isError: true }, 10],
  ["a click that works", { acts: true }, 50],
  ["a click that fails", { acts: true, isError: true }, 10],
] as const)("%s that gives the same again and again ends the run after %j", ([_what, facts, most]) => {
  const repeats = new Repeats({ notify() {} });
  const { isError, ...timing } = { isError: undefined, ...facts };
  const call = { type: "toolCall", id: "1", name: "look", arguments: {} } as const;
  const result = { ...textResult("The same."), ...(isError && { isError }) };
  const ends = Array.from({ length: 60 }, () => repeats.mark(call, result, timing).terminate === true);
  // With no ending, indexOf gives -1, the sum is 0 and Infinity takes over; an ending on the tenth
  // mark has index 9 and gives 10.
  expect(ends.indexOf(true) + 1 || Number.POSITIVE_INFINITY).toBe(most);
});
