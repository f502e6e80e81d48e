/*
 * Checks which long texts `longText` leaves whole and into how many boxes it cuts the others.
 */
import { expect, test } from "vitest";
import { longText } from "./long-text";

test("a long text has a box's line ends only where it would else hold the window", () => {
  for (const plain of ["1234567,".repeat(2_000), "某某贸易公司".repeat(2_000)]) expect(longText(plain)).toBe(plain);
  // 14,000, 12,000 and 9,001 characters give 3, 3 and 2 boxes.
  for (const slow of ["ภาษาไทย".repeat(2_000), "aא".repeat(6_000), `${"a".repeat(9_000)}\u202e`])
    expect(longText(slow)).toHaveLength(Math.ceil(slow.length / 5_000));
});
