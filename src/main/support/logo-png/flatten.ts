// Turns a path's curves into straight pieces, as short as the image's size needs them.
import type { Path, Point, Segment } from "../../../shared/logo";
import { unreachable } from "../../../shared/unreachable";

/** How far a straight piece may lie from its curve, in pixels. */
const TOLERANCE = 0.05;

/** The outline in pixels. `unit` is the pixels to a unit of the logo, and `place` takes its points to pixels. */
export function flatten({ start, segments }: Path, unit: number, place: (point: Point) => Point): Point[] {
  const pieces = segments.flatMap((segment, index) => {
    const from = segments[index - 1]?.to ?? start;
    switch (segment.kind) {
      case "line":
        return [place(segment.to)];
      case "quadratic":
        return quadraticPoints(place(from), place(segment.control), place(segment.to));
      case "cubic":
        return cubicPoints(place(from), place(segment.control1), place(segment.control2), place(segment.to));
      case "arc":
        return arcPoints(from, segment, unit).map(place);
      default:
        return unreachable(segment);
    }
  });
  return [place(start), ...pieces];
}

/** Leaves out the start and ends with the end. */
function sample(steps: number, pointAt: (share: number) => Point): Point[] {
  const length = Math.max(1, Math.ceil(steps));
  return Array.from({ length }, (_, step) => pointAt((step + 1) / length));
}

function bend(a: Point, b: Point, c: Point): number {
  return Math.hypot(a[0] - 2 * b[0] + c[0], a[1] - 2 * b[1] + c[1]);
}

function between(a: Point, b: Point, share: number): Point {
  return [a[0] + (b[0] - a[0]) * share, a[1] + (b[1] - a[1]) * share];
}

function onQuadratic(a: Point, b: Point, c: Point, share: number): Point {
  return between(between(a, b, share), between(b, c, share), share);
}

function quadraticPoints(a: Point, b: Point, c: Point): Point[] {
  return sample(Math.sqrt(bend(a, b, c) / (4 * TOLERANCE)), (share) => onQuadratic(a, b, c, share));
}

function cubicPoints(a: Point, b: Point, c: Point, d: Point): Point[] {
  const most = Math.max(bend(a, b, c), bend(b, c, d));
  return sample(Math.sqrt((3 * most) / (4 * TOLERANCE)), (share) =>
    between(onQuadratic(a, b, c, share), onQuadratic(b, c, d, share), share),
  );
}

function arcPoints(from: Point, { radii, large, sweep, to }: Extract<Segment, { kind: "arc" }>, unit: number): Point[] {
  // Measured in radii the ellipse is a circle of radius 1. Radii too small to span the chord grow until they do.
  const chord = Math.hypot((to[0] - from[0]) / radii[0], (to[1] - from[1]) / radii[1]);
  if (chord === 0 || !Number.isFinite(chord)) return [to];
  const growth = Math.max(1, chord / 2);
  const [rx, ry] = [radii[0] * growth, radii[1] * growth];
  const short = 2 * Math.asin(Math.min(1, chord / 2));
  const way = sweep ? 1 : -1;
  const turn = way * (large ? 2 * Math.PI - short : short);
  // Halfway along, the arc runs parallel to its chord.
  const first = Math.atan2((to[1] - from[1]) / ry, (to[0] - from[0]) / rx) - (way * Math.PI) / 2 - turn / 2;
  const widestStep = Math.sqrt((8 * TOLERANCE) / (Math.max(rx, ry) * unit));
  return sample(Math.abs(turn) / widestStep, (share) => [
    from[0] + rx * (Math.cos(first + turn * share) - Math.cos(first)),
    from[1] + ry * (Math.sin(first + turn * share) - Math.sin(first)),
  ]);
}
