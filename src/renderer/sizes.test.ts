/*
 * Checks byteSize at its unit limits and its rounding: 1536 bytes read as 2 KB.
 */
import { expect, test } from "vitest";
import { byteSize } from "./sizes";

test("a size takes the largest unit, with a decimal only under ten megabytes", () => {
  expect([1023, 1024, 1536, 5_242_880, 12_582_912].map(byteSize)).toEqual([
    "1023 B",
    "1 KB",
    "2 KB",
    "5.0 MB",
    "12 MB",
  ]);
});
