/*
 * Checks the corner that a popover gets in a window of 800 by 600, with boxes 200 wide and of
 * varying height. The cases cover the preferred side, the flip to the other one, alignment, and
 * the clamp at the edges.
 */
import { expect, test } from "vitest";
import { type PopoverAnchor, place } from "./placement";

const button = (left: number, top: number) => ({ left, top, right: left + 30, bottom: top + 20 });

// For the button at 560, below would end at 584 + 100 = 684, past 592, so the box goes above: 560
// - 100 - 4 = 456.
test.each<[string, PopoverAnchor, number, [number, number]]>([
  ["below its button", { kind: "below", rect: button(50, 50) }, 100, [50, 74]],
  ["above a button at the bottom", { kind: "below", rect: button(50, 560) }, 100, [50, 456]],
  ["below a button at the top", { kind: "above", rect: button(50, 10) }, 100, [50, 34]],
  ["pushed up where neither side has room", { kind: "below", rect: button(50, 300) }, 400, [50, 192]],
  ["with its right edge at the button's", { kind: "below", rect: button(400, 50), align: "end" }, 100, [230, 74]],
  ["clear of the left edge", { kind: "below", rect: button(20, 50), align: "end" }, 100, [8, 74]],
  ["inside the corner, for a point there", { kind: "point", x: 790, y: 590 }, 100, [592, 492]],
  ["at the top when taller than the window", { kind: "point", x: 20, y: 300 }, 900, [20, 8]],
])("a popover stands %s", (_name, anchor, height, [left, top]) => {
  expect(place(anchor, { width: 200, height }, { width: 800, height: 600 })).toEqual({ left, top });
});
