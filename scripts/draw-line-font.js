// Draws the font of what programs draw with characters: frames, trees, bars, dots, and the edges in a shell's prompt. The
// code font comes without them, and another font's are of another width and height: they would put every column out of
// place. Run it after a change here, and keep the ranges of src/renderer/styles/index.css in step.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT } from "./lib/project.js";

/** @typedef {[number, number]} Point */
/** @typedef {Point[]} Contour Clockwise. */

const EM = 1_000;
/** A cell of the code font, as high as the terminal's rows: the glyphs of neighbours have to touch. */
const WIDTH = 600;
const MIDDLE = 360;
const HALF = 800;
const [TOP, BOTTOM, CENTRE] = [MIDDLE + HALF, MIDDLE - HALF, WIDTH / 2];
const FIRST = 0x2500;
const BRAILLE = 0x2800;
const BRANCH = 0xe0a0;
const EDGES = 0xe0b0;
/** The first and the last character of each run. */
const RANGES = [
  [FIRST, 0x259f],
  [BRAILLE, 0x28ff],
  [BRANCH, BRANCH],
  [EDGES, 0xe0b7],
];
/** The half width of a light, a heavy and each line of a double stroke. */
const STROKES = [0, 40, 80, 35];
const DOUBLE = 3;
/** From the middle to each line of a double stroke. */
const RAIL = 90;

/** What leaves the middle up, right, down and left: nothing, a light, a heavy or a double line. Dashes and curves follow. */
const ARMS = `
0101 0202 1010 2020 .... .... .... .... .... .... .... .... 0110 0210 0120 0220
0011 0012 0021 0022 1100 1200 2100 2200 1001 1002 2001 2002 1110 1210 2110 1120
2120 2210 1220 2220 1011 1012 2011 1021 2021 2012 1022 2022 0111 0112 0211 0212
0121 0122 0221 0222 1101 1102 1201 1202 2101 2102 2201 2202 1111 1112 1211 1212
2111 1121 2121 2112 2211 1122 1221 2212 1222 2122 2221 2222 .... .... .... ....
0303 3030 0310 0130 0330 0013 0031 0033 1300 3100 3300 1003 3001 3003 1310 3130
3330 1013 3031 3033 0313 0131 0333 1303 3101 3303 1313 3131 3333 .... .... ....
.... .... .... .... 0001 1000 0100 0010 0002 2000 0200 0020 0201 1020 0102 2010`
  .trim()
  .split(/\s+/);

/** @type {(left: number, bottom: number, right: number, top: number) => Contour} */
function box(left, bottom, right, top) {
  return [
    [left, bottom],
    [left, top],
    [right, top],
    [right, bottom],
  ];
}

/** Turns a box that was drawn for the arm to the right. @type {(side: number, from: number, to: number, low: number, high: number) => Contour} */
function along(side, from, to, low, high) {
  if (side === 1) return box(CENTRE + from, MIDDLE + low, CENTRE + to, MIDDLE + high);
  if (side === 3) return box(CENTRE - to, MIDDLE + low, CENTRE - from, MIDDLE + high);
  if (side === 0) return box(CENTRE + low, MIDDLE + from, CENTRE + high, MIDDLE + to);
  return box(CENTRE + low, MIDDLE - to, CENTRE + high, MIDDLE - from);
}

/** @type {(arms: string) => Contour[]} */
function lines(arms) {
  const weights = [...arms].map(Number);
  const stroke = (/** @type {number | undefined} */ weight) => STROKES[weight ?? 0] ?? 0;
  return weights.flatMap((weight, side) => {
    if (weight === 0) return [];
    const end = side % 2 === 0 ? HALF : CENTRE;
    // The arms across this one, on the side of the higher and of the lower coordinates.
    const [high, low] = side % 2 === 0 ? [weights[1], weights[3]] : [weights[0], weights[2]];
    const opposite = weights[(side + 2) % 4] ?? 0;
    if (weight !== DOUBLE) {
      const doubles = [high, low].filter((across) => across === DOUBLE).length;
      let from = -Math.max(stroke(high), stroke(low));
      if (doubles > 0 && opposite === 0) from = (doubles === 2 ? RAIL : -RAIL) - stroke(DOUBLE);
      return [along(side, from, end, -stroke(weight), stroke(weight))];
    }
    return [1, -1].map((rail) => {
      const [near, far] = rail === 1 ? [high, low] : [low, high];
      let from = -Math.max(stroke(near), stroke(far));
      if (near === DOUBLE) from = RAIL - stroke(DOUBLE);
      else if (far === DOUBLE) from = -RAIL - stroke(DOUBLE);
      return along(side, from, end, rail * RAIL - stroke(DOUBLE), rail * RAIL + stroke(DOUBLE));
    });
  });
}

/** @type {(count: number, heavy: boolean, upright: boolean) => Contour[]} */
function dashes(count, heavy, upright) {
  const half = STROKES[heavy ? 2 : 1] ?? 0;
  const length = (upright ? 2 * HALF : WIDTH) / count;
  return Array.from({ length: count }, (_, index) => {
    const [from, to] = [(index + 0.2) * length, (index + 0.8) * length];
    return upright
      ? box(CENTRE - half, BOTTOM + from, CENTRE + half, BOTTOM + to)
      : box(from, MIDDLE - half, to, MIDDLE + half);
  });
}

/** A quarter of a circle that joins the arms to one side and up or down. @type {(right: boolean, up: boolean) => Contour[]} */
function curve(right, up) {
  const half = STROKES[1] ?? 0;
  const [x, y] = [right ? 1 : -1, up ? 1 : -1];
  const arc = (/** @type {number} */ radius) =>
    Array.from({ length: 9 }, (_, step) => {
      const angle = (step / 8) * (Math.PI / 2);
      return /** @type {Point} */ ([
        CENTRE + x * (CENTRE - radius * Math.sin(angle)),
        MIDDLE + y * (CENTRE - radius * Math.cos(angle)),
      ]);
    });
  const outline = [...arc(CENTRE + half), ...arc(CENTRE - half).reverse()];
  const rest = along(up ? 0 : 2, CENTRE, HALF, -half, half);
  return [x * y > 0 ? outline : outline.reverse(), rest];
}

/** @type {(rising: boolean) => Contour} */
function diagonal(rising) {
  const [start, end] = rising ? [BOTTOM, TOP] : [TOP, BOTTOM];
  /** @type {Contour} */
  const outline = [
    [-45, start],
    [WIDTH - 45, end],
    [WIDTH + 45, end],
    [45, start],
  ];
  return rising ? outline : outline.reverse();
}

/** Dots on a grid of 6 by 16, of which a quarter, a half or three quarters are set. @type {(quarters: number) => Contour[]} */
function shade(quarters) {
  const side = WIDTH / 6;
  return Array.from({ length: 96 }, (_, index) => [index % 6, Math.floor(index / 6)]).flatMap(([x = 0, y = 0]) => {
    const order = [0, 2, 3, 1][(x % 2) + 2 * (y % 2)] ?? 0;
    return order < quarters ? [box(x * side, BOTTOM + y * side, (x + 1) * side, BOTTOM + (y + 1) * side)] : [];
  });
}

/** Upper left, upper right, lower left and lower right. */
const QUADRANTS = ["0010", "0001", "1000", "1011", "1001", "1110", "1101", "0100", "0110", "0111"];

/** @type {(code: number) => Contour[]} */
function block(code) {
  const eighth = (/** @type {number} */ count) => BOTTOM + (count * 2 * HALF) / 8;
  if (code === 0x2580) return [box(0, MIDDLE, WIDTH, TOP)];
  if (code <= 0x2588) return [box(0, BOTTOM, WIDTH, eighth(code - 0x2580))];
  if (code <= 0x258f) return [box(0, BOTTOM, ((0x2590 - code) * WIDTH) / 8, TOP)];
  if (code === 0x2590) return [box(CENTRE, BOTTOM, WIDTH, TOP)];
  if (code <= 0x2593) return shade(code - 0x2590);
  if (code === 0x2594) return [box(0, eighth(7), WIDTH, TOP)];
  if (code === 0x2595) return [box((7 * WIDTH) / 8, BOTTOM, WIDTH, TOP)];
  return [...(QUADRANTS[code - 0x2596] ?? "")].flatMap((set, place) => {
    const [left, bottom] = [place % 2 === 0 ? 0 : CENTRE, place < 2 ? MIDDLE : BOTTOM];
    return set === "1" ? [box(left, bottom, left + CENTRE, bottom + HALF)] : [];
  });
}

/** The bit of each dot, row by row. */
const DOTS = [0, 3, 1, 4, 2, 5, 6, 7];

/** @type {(code: number) => Contour[]} */
function braille(code) {
  return DOTS.flatMap((bit, place) => {
    const [x, y] = [place % 2 === 0 ? 150 : 450, TOP - (Math.floor(place / 2) + 0.5) * (HALF / 2)];
    return (code >> bit) % 2 === 1 ? [box(x - 65, y - 65, x + 65, y + 65)] : [];
  });
}

/** The pointed or round end of a coloured part of the prompt, filled or as a line. @type {(round: boolean, left: boolean, thin: boolean) => Contour} */
function edge(round, left, thin) {
  const steps = round ? 16 : 2;
  const arc = (/** @type {number} */ inset) =>
    Array.from({ length: steps + 1 }, (_, step) => {
      const angle = Math.PI / 2 - (step / steps) * Math.PI;
      const x = (WIDTH - inset) * Math.cos(angle);
      return /** @type {Point} */ ([Math.round(left ? WIDTH - x : x), MIDDLE + (HALF - inset) * Math.sin(angle)]);
    });
  const outline = thin ? [...arc(0), ...arc(110).reverse()] : arc(0);
  return left ? outline.reverse() : outline;
}

/** @type {(code: number) => Contour[]} */
function draw(code) {
  if (code >= EDGES) return [edge(code % 8 > 3, code % 4 > 1, code % 2 === 1)];
  if (code === BRANCH) {
    const fork = box(160, 160, 240, 250).map(
      ([x, y]) => /** @type {Point} */ ([x > 200 ? 470 : x, x > 200 ? y + 230 : y]),
    );
    return [box(160, -50, 240, 750), box(390, 390, 470, 750), fork, box(125, 640, 275, 790), box(355, 640, 505, 790)];
  }
  if (code >= BRAILLE) return braille(code);
  if (code >= 0x2580) return block(code);
  const arms = ARMS[code - FIRST] ?? "....";
  if (arms !== "....") return lines(arms);
  const [heavy, upright] = [code % 2 === 1, code % 4 > 1];
  if (code <= 0x250b) return dashes(code < 0x2508 ? 3 : 4, heavy, upright);
  if (code <= 0x254f) return dashes(2, heavy, upright);
  if (code <= 0x2570) return curve(code === 0x256d || code === 0x2570, code >= 0x256f);
  return [...(code === 0x2572 ? [] : [diagonal(true)]), ...(code === 0x2571 ? [] : [diagonal(false)])];
}

/** @type {(...values: number[]) => Buffer} */
function words(...values) {
  const bytes = Buffer.alloc(2 * values.length);
  for (const [index, value] of values.entries()) bytes.writeUInt16BE(value & 0xffff, 2 * index);
  return bytes;
}

/** @type {(value: number) => [number, number]} */
const long = (value) => [Math.floor(value / 0x10000), value % 0x10000];

/** What ends at the cell's edge goes a little over it: cells lie on fractions of a pixel, which would show as seams. */
function bleed(/** @type {number} */ at, /** @type {number} */ start, /** @type {number} */ end) {
  const over = Math.round((end - start) / 27);
  return Math.round(at === start ? at - over : at === end ? at + over : at);
}

/** Each coordinate as the way from the last, in as few bytes as the format allows. @type {(values: number[], axis: 0 | 1) => { flags: number[], bytes: Buffer }} */
function steps(values, axis) {
  const [short, same] = [2 << axis, 16 << axis];
  const ways = values.map((value, index) => value - (values[index - 1] ?? 0));
  return {
    flags: ways.map((way) => (way === 0 ? same : Math.abs(way) > 255 ? 0 : short + (way > 0 ? same : 0))),
    bytes: Buffer.concat(
      ways.map((way) => (way === 0 ? words() : Math.abs(way) > 255 ? words(way) : Buffer.from([Math.abs(way)]))),
    ),
  };
}

/** @type {(contours: Contour[]) => Buffer} */
function glyph(contours) {
  if (contours.length === 0) return words();
  const points = contours.flat();
  const [xs, ys] = [points.map(([x]) => bleed(x, 0, WIDTH)), points.map(([, y]) => bleed(y, BOTTOM, TOP))];
  let last = -1;
  const ends = contours.map((contour) => (last += contour.length));
  const [across, up] = [steps(xs, 0), steps(ys, 1)];
  const bytes = Buffer.concat([
    words(contours.length, Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys), ...ends, 0),
    Buffer.from(across.flags.map((flag, index) => 1 + flag + (up.flags[index] ?? 0))),
    across.bytes,
    up.bytes,
  ]);
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
}

const codes = RANGES.flatMap(([first = 0, last = 0]) =>
  Array.from({ length: last - first + 1 }, (_, at) => first + at),
);
const segments = [...RANGES, [0xffff, 0xffff]].map(([first = 0, last = 0]) => ({
  first,
  last,
  // From a character's number to its glyph's.
  step: 1 + codes.indexOf(first) - first,
}));
// Glyph 0 stands for a missing character.
const glyphs = [box(50, 0, 550, 700)].map((contour) => glyph([contour])).concat(codes.map((code) => glyph(draw(code))));
let offset = 0;
const places = [0, ...glyphs.map((bytes) => (offset += bytes.length))];
const name = Buffer.from("Tolvan Lines", "utf16le").swap16();
const names = [1, 2, 4, 6];
const [ascent, descent] = [1_020, -300];

/** @type {Record<string, Buffer>} */
const tables = {
  "OS/2": Buffer.concat([
    words(4, WIDTH, 400, 5, 0, 650, 600, 0, 75, 650, 600, 0, 350, 50, 250, 0),
    Buffer.from([2, 0, 5, 9, 0, 0, 0, 0, 0, 0]),
    words(0, 0, 0, 0, 0, 0, 0, 0),
    Buffer.from("NONE"),
    words(0x40, FIRST, 0xe0b7, ascent, descent, 0, TOP, -BOTTOM, 0, 0, 0, 0, 550, 730, 0, 32, 1),
  ]),
  cmap: words(
    ...[0, 1, 3, 1, 0, 12, 4, 16 + 8 * segments.length, 0, 2 * segments.length, 8, 2, 2 * segments.length - 8],
    ...segments.map(({ last }) => last),
    0,
    ...segments.map(({ first }) => first),
    ...segments.map(({ step }) => step),
    ...segments.map(() => 0),
  ),
  glyf: Buffer.concat(glyphs),
  head: words(1, 0, 1, 0, 0, 0, 0x5f0f, 0x3cf5, 3, EM, 0, 0, 0, 0, 0, 0, 0, 0, -45, BOTTOM, 645, TOP, 0, 8, 2, 1, 0),
  hhea: words(1, 0, ascent, descent, 0, WIDTH, -45, -45, 645, 1, 0, 0, 0, 0, 0, 0, 0, 1),
  // Each glyph's left edge, or it would be moved to 0.
  hmtx: words(WIDTH, ...glyphs.map((bytes) => (bytes.length > 0 ? bytes.readInt16BE(2) : 0))),
  loca: words(...places.flatMap(long)),
  maxp: words(1, 0, glyphs.length, 400, 100, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0),
  name: Buffer.concat([
    words(0, names.length, 6 + 12 * names.length, ...names.flatMap((id) => [3, 1, 0x409, id, name.length, 0])),
    name,
  ]),
  post: words(3, 0, 0, 0, -100, 50, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0),
};

/** @type {(bytes: Buffer) => number} */
function sum(bytes) {
  let total = 0;
  for (let at = 0; at < bytes.length; at += 4) total = (total + bytes.readUInt32BE(at)) % 2 ** 32;
  return total;
}

const entries = Object.entries(tables);
let start = 12 + 16 * entries.length;
const directory = [words(1, 0, entries.length, 128, 3, 16 * entries.length - 128)];
const bodies = entries.map(([tag, bytes]) => {
  const body = Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
  directory.push(Buffer.from(tag), words(...long(sum(body)), ...long(start), ...long(bytes.length)));
  start += body.length;
  return body;
});
writeFileSync(join(ROOT, "src", "renderer", "styles", "lines.ttf"), Buffer.concat([...directory, ...bodies]));
