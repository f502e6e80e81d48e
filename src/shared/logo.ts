// The symbol's artwork, a ribbon folded into a T, for the page's drawing and the main process's raster alike.
import { unreachable } from "./unreachable";

export type Point = readonly [x: number, y: number];

/** Runs from the end of the one before it. An arc's flags are those of SVG; its ellipse is never rotated. */
export type Segment = { readonly to: Point } & (
  | { readonly kind: "line" }
  | { readonly kind: "quadratic"; readonly control: Point }
  | { readonly kind: "cubic"; readonly control1: Point; readonly control2: Point }
  | { readonly kind: "arc"; readonly radii: Point; readonly large: boolean; readonly sweep: boolean }
);

/** Closed: its last point joins its first. */
export interface Path {
  readonly start: Point;
  readonly segments: readonly Segment[];
}

/** The opacity runs from 0 to 1, the others to 255. */
export type Color = readonly [red: number, green: number, blue: number, opacity: number];

/** Laid out in the drawing's own coordinates; the offsets rise from 0 to 1. */
export interface Gradient {
  readonly kind: "linear";
  readonly from: Point;
  readonly to: Point;
  readonly stops: readonly (readonly [offset: number, color: Color])[];
}

/** The side of the square that the coordinates live in. */
export const LOGO_SPACE = 256;

/** A small symbol is drawn this much larger, to fill its square. */
export const SMALL = 1.1;

const line = (x: number, y: number): Segment => ({ kind: "line", to: [x, y] });
const corner = (x: number, y: number): Segment => ({
  kind: "arc",
  radii: [5, 5],
  large: false,
  sweep: true,
  to: [x, y],
});

/** The whole symbol's outline. */
export const FACE: Path = {
  start: [33, 40],
  segments: [
    line(221, 40),
    { kind: "quadratic", control: [228, 40], to: [224, 46] },
    line(190, 97.5),
    { kind: "cubic", control1: [188, 100.5], control2: [185, 102], to: [181, 102] },
    line(160, 102),
    line(160, 220),
    line(92, 102),
    line(33, 102),
    corner(28, 97),
    line(28, 45),
    corner(33, 40),
  ],
};

/** The coloured symbol from the bottom up. */
// biome-ignore format: a stop reads best on one line with its neighbours
export const COLOR: readonly { readonly name: string; readonly path: Path; readonly paint: Gradient }[] = [
  {
    name: "face",
    path: FACE,
    paint: {
      kind: "linear", from: [60, 20], to: [170, 220],
      stops: [[0, [159, 122, 249, 1]], [0.3, [139, 92, 246, 1]], [0.6, [124, 58, 237, 1]], [1, [91, 33, 182, 1]]],
    },
  },
  {
    name: "shade",
    path: { start: [92, 102], segments: [line(160, 102), line(160, 220)] },
    paint: {
      kind: "linear", from: [128, 102], to: [128, 220],
      stops: [[0, [59, 18, 128, 0.75]], [1, [59, 18, 128, 0]]],
    },
  },
  {
    name: "fold",
    path: { start: [92, 102], segments: [line(160, 220), line(92, 158)] },
    paint: {
      kind: "linear", from: [92, 102], to: [160, 220],
      stops: [[0, [196, 181, 253, 1]], [0.45, [167, 139, 250, 1]], [1, [150, 112, 247, 1]]],
    },
  },
];

/** The path as SVG writes it. */
export function pathData({ start, segments }: Path): string {
  return `M${start} ${segments.map(segmentData).join(" ")} Z`;
}

function segmentData(segment: Segment): string {
  switch (segment.kind) {
    case "line":
      return `L${segment.to}`;
    case "quadratic":
      return `Q${segment.control} ${segment.to}`;
    case "cubic":
      return `C${segment.control1} ${segment.control2} ${segment.to}`;
    case "arc":
      return `A${segment.radii} 0 ${Number(segment.large)} ${Number(segment.sweep)} ${segment.to}`;
    default:
      return unreachable(segment);
  }
}
