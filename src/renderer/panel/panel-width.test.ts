/*
 * Checks that clampWidth rounds a width and keeps it within its bounds.
 */
import { expect, test } from "vitest";
import { clampWidth } from "./panel-width";

// At 1400 the conversation leaves 1400 - 360 = 1040; at 600 it leaves 240, and the minimum of 280
// wins.
test.each([
  [400.6, 1400, 401],
  [100, 1400, 280],
  [5000, 1400, 1040],
  [5000, 3000, 2000],
  [500, 600, 280],
])("a width of %d in a window of %d becomes %d", (width, windowWidth, clamped) => {
  expect(clampWidth(width, windowWidth)).toBe(clamped);
});
