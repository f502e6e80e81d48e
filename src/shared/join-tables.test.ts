/*
 * Checks that joinTables merges distinct names and throws for a repeated one, naming it.
 */
import { expect, test } from "vitest";
import { joinTables } from "./join-tables";

test("joins tables, and refuses a name that two of them give", () => {
  expect(joinTables([{ a: 1 }, { b: 2 }])).toEqual({ a: 1, b: 2 });
  expect(() => joinTables([{ a: 1 }, { b: 2 }, { a: 3 }])).toThrow("a is given twice.");
});
