/*
 * Checks the fill by the opacities it leaves in one row of pixels, and the flattening of arcs by
 * how far their points reach. The polygons are given in pixels and run through the same path type
 * as the logo, so the first table covers flattening, edges, spans and winding together.
 */
import { expect, test } from "vitest";
import type { Path, Point, Segment } from "../../../shared/logo";
import { flatten } from "./flatten";
import { fill } from "./raster";

/** The opacities of the top row of an 8-pixel image after a polygon, given in pixels, was filled. */
function topRow(...corners: Point[]): number[] {
  // At scale 1 an 8-pixel image has 8 / LOGO_SPACE pixels to a unit, so a factor of 32 gives whole
  // pixels back for a space of 256 units.
  const [start = [0, 0], ...rest] = corners.map(([x, y]): Point => [x * 32, y * 32]);
  const path: Path = { start, segments: rest.map((to) => ({ kind: "line", to })) };
  const buffer = new Float32Array(8 * 8 * 4);
  fill(buffer, 8, { path, paint: { kind: "solid", color: [0, 0, 0, 1] }, scale: 1 });
  return [...buffer.subarray(0, 32)].filter((_, index) => index % 4 === 3);
}

/** A loop down from `from` and up at `to`. */
// biome-ignore format: four corners
const loop = (from: number, to: number): Point[] => [[from, 0], [from, 1], [to, 1], [to, 0]];

test.each([
  ["whole pixels", loop(2, 6), [0, 0, 1, 1, 1, 1, 0, 0]],
  ["a part of one pixel", loop(2.25, 2.75), [0, 0, 0.5, 0, 0, 0, 0, 0]],
  ["a shape wider than the image", loop(-3, 12), [1, 1, 1, 1, 1, 1, 1, 1]],
  ["a shape beside the image", loop(9, 12), [0, 0, 0, 0, 0, 0, 0, 0]],
  ["an overlap of loops that run the same way", [...loop(0, 4), ...loop(2, 6.5)], [1, 1, 1, 1, 1, 1, 0.5, 0]],
  ["an overlap of loops that run against each other", [...loop(0, 4), ...loop(6, 2)], [1, 1, 0, 0, 1, 1, 0, 0]],
])("covers %s", (_, corners, row) => {
  expect(topRow(...corners)).toEqual(row);
});

// Across a chord of 12, a circle of radius 10 has its centre 8 away, so the short arc rises 10 - 8
// = 2 and the large one 10 + 8 = 18. Radii of 1 and 2 grow sixfold to span it, which gives a
// height of 12.
test.each([
  [{ radii: [10, 10], large: false, sweep: true }, [-2, 0]],
  [{ radii: [10, 10], large: true, sweep: true }, [-18, 0]],
  [{ radii: [10, 10], large: false, sweep: false }, [0, 2]],
  [{ radii: [10, 20], large: true, sweep: false }, [0, 36]],
  [{ radii: [1, 2], large: false, sweep: true }, [-12, 0]],
] as const)("an arc over a chord of 12 with %j reaches from %j down", (arc, reach) => {
  const segment: Segment = { kind: "arc", to: [12, 0], ...arc };
  const points = flatten({ start: [0, 0], segments: [segment] }, 10, (point) => point);
  const heights = points.map(([, y]) => y);
  expect([Math.min(...heights), Math.max(...heights)]).toEqual(reach.map((y) => expect.closeTo(y, 1)));
  expect(points.at(-1)).toEqual([expect.closeTo(12), expect.closeTo(0)]);
});
