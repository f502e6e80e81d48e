/*
 * Checks the rounding of sizes and prices at its edges, such as 999,999 tokens, which stay below
 * the million and read "1000k".
 */
import { expect, test } from "vitest";
import { contextText, priceText } from "./model-text";

test("shortens sizes and prices", () => {
  expect([500, 131_072, 999_999, 1_048_576, 1_500_000].map(contextText)).toEqual(["1k", "131k", "1000k", "1M", "1.5M"]);
  expect([null, { input: 0.30000001, output: 10 }, { input: 0.075, output: 0.3 }].map(priceText)).toEqual([
    "—",
    "0.3 / 10",
    "0.08 / 0.3",
  ]);
});
