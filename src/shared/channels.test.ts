/*
 * Holds itemKey and itemOf to one exact spelling per pair.
 */
import { expect, test } from "vitest";
import { itemKey, itemOf } from "./channels";

test("an item's key reads back, and no other spelling does", () => {
  expect(itemOf(itemKey('s "1"', "A/B"))).toEqual({ sessionId: 's "1"', id: "A/B" });
  // '["a", "b"]' parses to a valid pair, but its space differs from what itemKey writes.
  for (const key of [null, "", '"ab"', "null", '["a"]', '["a","b","c"]', '["a", "b"]', '["a",1]']) {
    expect(itemOf(key), String(key)).toBeUndefined();
  }
});
