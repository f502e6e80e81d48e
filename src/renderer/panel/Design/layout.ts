// Where artboards stand on the canvas, and how the canvas is looked at.
import {
  ARTBOARD_MAX_HEIGHT,
  artboardKey,
  artboardSize,
  artboardsOf,
  type CanvasBoard,
  type DesignSummary,
  type DesignsState,
} from "../../../shared/design";
import type { WheelTurn } from "../../../shared/frame-messages";
import type { DesignBoard } from "../../../shared/session";
import type { Translate } from "../../../shared/strings";

const GAP = 80;
const ROW_GAP = 160;
const FIT_MARGIN = 48;
const MIN_ZOOM = 0.05;
const MAX_ZOOM = 2;
const WHEEL_ZOOM = 1.0015;
/** Below it nothing can be read, so a picture serves as well as a page. */
const LIVE_ZOOM = 0.25;
const LIVE_LIMIT = 12;

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** In canvas pixels, which are those of the design's page. */
export interface PlacedBoard extends Point, Size {
  readonly key: string;
  readonly board: CanvasBoard;
  readonly design: DesignSummary;
}

/** Told by the page itself, or taken from a picture of it, which is cut off at some height. */
export interface BoardHeight {
  readonly height: number;
  readonly source: "page" | "snapshot";
  /** The version of the design that is so tall. */
  readonly hash: string;
}

/** By artboard key. */
export type Heights = Readonly<Record<string, BoardHeight>>;

/** Where the canvas's origin shows in its element, and how many screen pixels make a canvas pixel. */
export interface CanvasView extends Point {
  readonly zoom: number;
}

export const DEFAULT_VIEW: CanvasView = { x: 0, y: 0, zoom: 0.5 };

/** A row for each design. An artboard with a place of its own keeps its slot, so that moving it moves no other. */
export function layout(
  { designs, places }: Pick<DesignsState, "designs" | "places">,
  heights: Readonly<Record<string, Pick<BoardHeight, "height">>>,
): PlacedBoard[] {
  const boards: PlacedBoard[] = [];
  let top = 0;
  for (const design of designs) {
    let [left, rowHeight] = [0, 0];
    for (const board of artboardsOf(design)) {
      const key = artboardKey(board);
      const { width, height: first } = artboardSize(board);
      const height = board.kind === "slide" ? first : clamp(heights[key]?.height ?? first, 1, ARTBOARD_MAX_HEIGHT);
      const { x, y } = places[key] ?? { x: left, y: top };
      boards.push({ key, board, design, x, y, width, height });
      left += width + GAP;
      rowHeight = Math.max(rowHeight, height);
    }
    top += rowHeight + ROW_GAP;
  }
  return boards;
}

/** A picture never overrules the page of the same version. */
export function withHeight(known: Heights, key: string, told: BoardHeight): Heights {
  const before = known[key];
  const isNews =
    before?.hash !== told.hash ||
    (before.source === told.source ? before.height !== told.height : told.source === "page");
  return isNews ? { ...known, [key]: told } : known;
}

export function fitAll(boards: readonly (Point & Size)[], { width, height }: Size): CanvasView {
  if (boards.length === 0 || width <= 0 || height <= 0) return { ...DEFAULT_VIEW, x: FIT_MARGIN, y: FIT_MARGIN };
  const box = bounds(boards);
  const room = (side: number) => Math.max(side - 2 * FIT_MARGIN, side / 2);
  const fitting = Math.min(room(width) / box.width, room(height) / box.height, 1);
  const zoom = Math.min(width, height) <= 2 * FIT_MARGIN ? MIN_ZOOM : fitting;
  return { x: (width - box.width * zoom) / 2 - box.x * zoom, y: (height - box.height * zoom) / 2 - box.y * zoom, zoom };
}

/** All of it, or the beginning of a canvas so wide that nothing could be told from all of it. */
export function firstView(boards: readonly PlacedBoard[], size: Size): CanvasView {
  const all = fitAll(boards, size);
  const [first] = boards;
  if (!first || all.zoom >= MIN_ZOOM) return all;
  return revealing(zoomAt(all, MIN_ZOOM, onScreen(all, first)), first, size);
}

function bounds(boards: readonly (Point & Size)[]): Point & Size {
  const x = Math.min(...boards.map((board) => board.x));
  const y = Math.min(...boards.map((board) => board.y));
  const right = Math.max(...boards.map((board) => board.x + board.width));
  const bottom = Math.max(...boards.map((board) => board.y + board.height));
  return { x, y, width: right - x, height: bottom - y };
}

/** What shows at the point stays there. A view that was fitted below the least zoom goes no further out. */
export function zoomAt(view: CanvasView, wanted: number, { x, y }: Point): CanvasView {
  const zoom = clamp(wanted, Math.min(MIN_ZOOM, view.zoom), MAX_ZOOM);
  const scale = zoom / view.zoom;
  return { x: x - (x - view.x) * scale, y: y - (y - view.y) * scale, zoom };
}

/** The turn's point is in the canvas's element. */
export function afterWheel(view: CanvasView, turn: WheelTurn): CanvasView {
  if (turn.zooms) return zoomAt(view, view.zoom * WHEEL_ZOOM ** -turn.deltaY, turn);
  return { ...view, x: view.x - turn.deltaX, y: view.y - turn.deltaY };
}

export function onScreen(view: CanvasView, { x, y }: Point): Point {
  return { x: view.x + x * view.zoom, y: view.y + y * view.zoom };
}

/** Zooms in on the point until the artboard runs as a page, and is as wide as there is room. */
export function approaching(view: CanvasView, board: PlacedBoard, point: Point, size: Size): CanvasView {
  const fitting = Math.min(1, (size.width - 2 * FIT_MARGIN) / board.width);
  const near = zoomAt(view, Math.max(view.zoom, LIVE_ZOOM, fitting), point);
  return { ...near, x: revealing(near, board, size).x };
}

/** Pans as little as brings the box into sight; of one that is too large, its beginning. */
export function revealing(view: CanvasView, board: Point & Size, size: Size): CanvasView {
  const corner = onScreen(view, board);
  const shift = (start: number, length: number, room: number) =>
    Math.max(FIT_MARGIN - start, Math.min(0, room - FIT_MARGIN - start - length * view.zoom));
  return {
    ...view,
    x: view.x + shift(corner.x, board.width, size.width),
    y: view.y + shift(corner.y, board.height, size.height),
  };
}

/** The keys of the artboards that run as pages: those in sight that are nearest the middle. */
export function liveBoards(boards: readonly PlacedBoard[], view: CanvasView, size: Size): Set<string> {
  if (view.zoom < LIVE_ZOOM) return new Set();
  function distance({ x, y, width, height }: PlacedBoard): number {
    const middle = onScreen(view, { x: x + width / 2, y: y + height / 2 });
    return Math.hypot(middle.x - size.width / 2, middle.y - size.height / 2);
  }
  const nearest = boards.filter((board) => inSight(board, view, size)).sort((a, b) => distance(a) - distance(b));
  return new Set(nearest.slice(0, LIVE_LIMIT).map(({ key }) => key));
}

/** Touching an edge is not enough. */
export function inSight(board: Point & Size, view: CanvasView, { width, height }: Size): boolean {
  const { x, y } = onScreen(view, board);
  return x < width && x + board.width * view.zoom > 0 && y < height && y + board.height * view.zoom > 0;
}

export function boardName({ board, design }: PlacedBoard, t: Translate): string {
  const name =
    board.kind === "slide" ? t("design.slide", { number: board.slide }) : t(`design.viewport.${board.viewport}`);
  return `${design.title} · ${name}`;
}

/** As requests name an artboard. */
export function boardParams({ board }: PlacedBoard): { design: string; board: DesignBoard } {
  const { design, ...which } = board;
  return { design, board: which };
}

function clamp(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, value));
}
