// The symbol's artwork, for every place that draws it: a ribbon folded into a T.

type Point = readonly [x: number, y: number];

export interface LogoLayer {
  readonly name: string;
  readonly outline: readonly Point[];
  /** The ends of the layer's linear gradient, in the drawing's own coordinates. */
  readonly from: Point;
  readonly to: Point;
  readonly stops: readonly { readonly at: number; readonly color: string; readonly opacity: number }[];
}

/** The side of the square that the coordinates live in. */
export const LOGO_SPACE = 256;

/** From the bottom up. */
// biome-ignore format: a point reads best on one line with its neighbours
export const LOGO_LAYERS: readonly LogoLayer[] = [
  {
    name: "face",
    outline: [[28, 40], [228, 40], [187, 102], [160, 102], [160, 220], [92, 102], [28, 102]],
    from: [60, 20],
    to: [170, 220],
    stops: [
      { at: 0, color: "#9F7AF9", opacity: 1 },
      { at: 0.3, color: "#8B5CF6", opacity: 1 },
      { at: 0.6, color: "#7C3AED", opacity: 1 },
      { at: 1, color: "#5B21B6", opacity: 1 },
    ],
  },
  {
    name: "shade",
    outline: [[92, 102], [160, 102], [160, 220]],
    from: [128, 102],
    to: [128, 220],
    stops: [
      { at: 0, color: "#3B1280", opacity: 0.75 },
      { at: 1, color: "#3B1280", opacity: 0 },
    ],
  },
  {
    name: "fold",
    outline: [[92, 102], [160, 220], [92, 158]],
    from: [92, 102],
    to: [160, 220],
    stops: [
      { at: 0, color: "#C4B5FD", opacity: 1 },
      { at: 0.45, color: "#A78BFA", opacity: 1 },
      { at: 1, color: "#9670F7", opacity: 1 },
    ],
  },
];

/** How much of its square the symbol fills: a small one more. */
export function logoScale(size: number): number {
  return size < 48 ? 1.1 : 1;
}
