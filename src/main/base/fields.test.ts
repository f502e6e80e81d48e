/*
 * Checks that `field` hides inherited members and the length of lists and strings, and that
 * `stringField` passes over a number.
 */
import { expect, test } from "vitest";
import { field, stringField } from "./fields";

test("only a record's own members and a list's elements are read", () => {
  expect([field({ a: 1 }, "a"), field(["first"], "0"), field({ length: 2 }, "length")]).toEqual([1, "first", 2]);
  // A string and a list do have a `length` of their own, yet neither counts as a record's member.
  for (const value of [null, undefined, 7, "text", ["element"]]) expect(field(value, "length")).toBeUndefined();
  expect(field({}, "constructor")).toBeUndefined();
  expect(stringField({ a: 1 }, "a")).toBeUndefined();
});
