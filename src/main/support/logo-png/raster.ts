// Fills outlines row by row: exact coverage across, sub-rows down, and the nonzero winding rule.
// The buffer holds red, green and blue multiplied by the opacity, and the opacity, each from 0 to 1.
import { type Color, type Gradient, LOGO_SPACE, type Path, type Point } from "../../../shared/logo";
import { flatten } from "./flatten";

/**
 * Each sub-row adds a sixteenth of a pixel's height, so upright shapes get their coverage from top
 * to bottom in steps of 1/16.
 */
const SUBROWS = 16;
const INVISIBLE = 0.000001;
const CENTRE = LOGO_SPACE / 2;

type Paint = Gradient | { readonly kind: "solid"; readonly color: Color };

export interface Layer {
  readonly path: Path;
  readonly paint: Paint;
  /** Around the centre. */
  readonly scale: number;
}

/**
 * One side of the outline in pixels, turned so that `top` is less than `bottom`; `winding` keeps
 * the direction in which it was drawn.
 */
interface Edge {
  readonly top: number;
  readonly bottom: number;
  /** At the top. */
  readonly x: number;
  readonly slope: number;
  readonly winding: 1 | -1;
}

/** A row's coverage: `cover` for the pixels at a span's ends, `runs` for where whole pixels begin and stop. */
interface Coverage {
  readonly cover: Float32Array;
  /**
   * Holds changes, not amounts: a weight is added where whole pixels begin and taken away where
   * they stop, and the sum from the left gives a pixel's share.
   */
  readonly runs: Float32Array;
}

/** Paints the layer over what the buffer holds. */
export function fill(buffer: Float32Array, size: number, { path, paint, scale }: Layer): void {
  const unit = (scale * size) / LOGO_SPACE;
  const toPixels = (at: number) => (at - CENTRE) * unit + size / 2;
  // The inverse of `toPixels` at a pixel's middle, because a gradient is laid out in the logo's
  // units.
  const centreOf = (pixel: number) => (pixel + 0.5 - size / 2) / unit + CENTRE;
  const edges = edgesOf(flatten(path, unit, ([x, y]) => [toPixels(x), toPixels(y)]));
  // One entry more than the row has pixels, since a span that ends at the right border writes to
  // index `size`.
  const coverage = { cover: new Float32Array(size + 1), runs: new Float32Array(size + 1) };

  for (let row = 0; row < size; row++) {
    // Edges that touch the row at all; which of them a sub-row crosses is decided in `addSubrow`.
    const active = edges.filter(({ top, bottom }) => top < row + 1 && bottom > row);
    if (active.length === 0) continue;
    coverage.cover.fill(0);
    coverage.runs.fill(0);
    for (let sub = 0; sub < SUBROWS; sub++) addSubrow(coverage, size, active, row + (sub + 0.5) / SUBROWS);
    let run = 0;
    for (let x = 0; x < size; x++) {
      run += coverage.runs[x] ?? 0;
      const covered = Math.min(1, (coverage.cover[x] ?? 0) + run);
      if (covered < INVISIBLE) continue;
      paintOver(buffer, (row * size + x) * 4, colorAt(paint, [centreOf(x), centreOf(row)]), covered);
    }
  }
}

/** The buffer as 8-bit RGBA, no longer multiplied by the opacity. */
export function pixelBytes(buffer: Float32Array): Uint8Array {
  // The colours were stored multiplied, so each is divided by its pixel's opacity: 0.25 at an
  // opacity of 0.5 becomes 0.5, written as 128. A pixel without opacity gives zeros instead of a
  // division by zero.
  return Uint8Array.from(buffer, (value, index) => {
    const channel = index % 4;
    const opacity = buffer[index - channel + 3];
    return opacity ? Math.round(Math.min(1, channel === 3 ? opacity : value / opacity) * 255) : 0;
  });
}

function edgesOf(points: readonly Point[]): Edge[] {
  return points.flatMap((point, index): Edge[] => {
    const next = points[(index + 1) % points.length];
    // A level edge has no height to divide the slope by, and no sub-row needs it: its neighbours
    // carry the crossings. The index wraps round, so an open outline is closed here.
    if (!next || next[1] === point[1]) return [];
    const down = point[1] < next[1];
    const [[x, top], [lowerX, bottom]] = down ? [point, next] : [next, point];
    return [{ top, bottom, x, slope: (lowerX - x) / (bottom - top), winding: down ? 1 : -1 }];
  });
}

function addSubrow(coverage: Coverage, width: number, edges: readonly Edge[], y: number): void {
  // Half open, so that a corner which two edges share counts once.
  const crossings = edges
    .filter(({ top, bottom }) => top <= y && y < bottom)
    .map(({ top, x, slope, winding }) => ({ x: x + (y - top) * slope, winding }))
    .sort((a, b) => a.x - b.x);
  // A span lasts from where the sum leaves 0 to where it returns. Loops over 0 to 4 and 2 to 6.5
  // that run the same way sum to 1, 2, 1, 0 and give one span from 0 to 6.5, so the overlap is not
  // counted twice.
  let sum = 0;
  let opened = 0;
  for (const { x, winding } of crossings) {
    if (sum === 0) opened = x;
    sum += winding;
    if (sum === 0) addSpan(coverage, Math.max(0, opened), Math.min(width, x), 1 / SUBROWS);
  }
}

/**
 * From 2.25 to 5.5, pixel 2 gets 0.75 of the weight and pixel 5 gets 0.5, while `runs` rises at 3
 * and falls at 5 to cover pixels 3 and 4. A span wholly beside the image arrives with its ends
 * clamped to `right <= left` and adds nothing.
 */
function addSpan({ cover, runs }: Coverage, left: number, right: number, weight: number): void {
  if (right <= left) return;
  const [first, last] = [Math.floor(left), Math.floor(right)];
  add(cover, first, (Math.min(right, first + 1) - left) * weight);
  if (first === last) return;
  add(runs, first + 1, weight);
  add(runs, last, -weight);
  add(cover, last, (right - last) * weight);
}

function add(row: Float32Array, index: number, amount: number): void {
  row[index] = (row[index] ?? 0) + amount;
}

/**
 * Both sides are multiplied by their opacity, so one formula serves the colours and the opacity.
 * Opaque black at a coverage of 0.5 leaves half of what was there.
 */
function paintOver(buffer: Float32Array, pixel: number, color: Color, covered: number): void {
  const alpha = color[3] * covered;
  for (const [channel, value] of color.entries()) {
    const painted = channel === 3 ? alpha : (value / 255) * alpha;
    buffer[pixel + channel] = painted + (buffer[pixel + channel] ?? 0) * (1 - alpha);
  }
}

function colorAt(paint: Paint, [x, y]: Point): Color {
  if (paint.kind === "solid") return paint.color;
  const { from, to, stops } = paint;
  const [dx, dy] = [to[0] - from[0], to[1] - from[1]];
  // The point's projection on the line from `from` to `to`, as a share of its length; beyond
  // either end the end's colour goes on.
  const position = Math.min(1, Math.max(0, ((x - from[0]) * dx + (y - from[1]) * dy) / (dx * dx + dy * dy)));
  // The stops must be in rising order. As one comparison is strict and the other is not, the two
  // offsets differ and the share below never divides by zero, even where two stops lie at the same
  // place.
  const before = stops.findLast(([offset]) => offset < position);
  const after = stops.find(([offset]) => offset >= position);
  if (!before || !after) return (before ?? after)?.[1] ?? [0, 0, 0, 0];
  const share = (position - before[0]) / (after[0] - before[0]);
  const mix = (channel: 0 | 1 | 2 | 3) => before[1][channel] + (after[1][channel] - before[1][channel]) * share;
  return [mix(0), mix(1), mix(2), mix(3)];
}
