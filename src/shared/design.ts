// Designs, the pages that the agent draws on a session's canvas, and the artboards they are shown on.

export const DESIGN_KINDS = ["prototype", "deck"] as const;
export type DesignKind = (typeof DESIGN_KINDS)[number];

export const VIEWPORTS = ["desktop", "tablet", "phone"] as const;
export type Viewport = (typeof VIEWPORTS)[number];

export const VIEWPORT_WIDTH: Readonly<Record<Viewport, number>> = { desktop: 1440, tablet: 834, phone: 390 };
export const VIEWPORT_HEIGHT = 900;
export const SLIDE_WIDTH = 1920;
export const SLIDE_HEIGHT = 1080;
export const MAX_SLIDES = 100;
export const ARTBOARD_MAX_HEIGHT = 10_000;

/** A name is also a file name and a part of an address. */
export const DESIGN_NAME_PATTERN = "^[a-z0-9][a-z0-9-]{0,63}$";
export const DESIGN_HTML_LIMIT = 300_000;
export const PICK_HTML_LIMIT = 2000;
export const SELECTOR_LIMIT = 500;
export const COMMENT_IMAGE_LIMIT = 4;
/** No artboard stands further from the canvas's origin. */
export const CANVAS_REACH = 1_000_000;
export const DESIGN_MESSAGE_TAG = "tolvan-design";
export const DESIGN_PREFIX = "tolvan-visual://design/";

export const DESIGN_THEMES = ["light", "dark"] as const;
export type DesignTheme = (typeof DESIGN_THEMES)[number];

export interface Design {
  readonly name: string;
  readonly title: string;
  readonly kind: DesignKind;
  readonly html: string;
  /** In the order of `VIEWPORTS`; none for a deck. */
  readonly viewports: readonly Viewport[];
}

/** What windows know of a design. */
export interface DesignSummary extends Omit<Design, "html"> {
  readonly slides: number;
  /** Changes with the HTML alone. */
  readonly hash: string;
}

export type CanvasBoard =
  | { readonly kind: "viewport"; readonly design: string; readonly viewport: Viewport }
  | { readonly kind: "slide"; readonly design: string; readonly slide: number };

export interface ArtboardPlace {
  readonly x: number;
  readonly y: number;
  /** The user put it there, so the agent does not move it. */
  readonly user: boolean;
}

/** By artboard key. */
export type ArtboardPlaces = Readonly<Record<string, ArtboardPlace>>;

export interface DesignsState {
  readonly designs: readonly DesignSummary[];
  readonly places: ArtboardPlaces;
  /** Carried by the addresses of the session's designs. */
  readonly token: string;
  /** The latest turn whose design changes can be undone. */
  readonly undoTurn: string | null;
}

export function isDesignName(text: string): boolean {
  return new RegExp(DESIGN_NAME_PATTERN).test(text);
}

export function artboardKey(board: CanvasBoard): string {
  return `${board.design}/${board.kind === "slide" ? `slide-${board.slide}` : board.viewport}`;
}

/** The size an artboard has until its page reports its own height. */
export function artboardSize(board: CanvasBoard): { width: number; height: number } {
  return board.kind === "slide"
    ? { width: SLIDE_WIDTH, height: SLIDE_HEIGHT }
    : { width: VIEWPORT_WIDTH[board.viewport], height: VIEWPORT_HEIGHT };
}

export function artboardsOf(summary: Pick<DesignSummary, "name" | "kind" | "slides" | "viewports">): CanvasBoard[] {
  const design = summary.name;
  if (summary.kind === "prototype")
    return summary.viewports.map((viewport) => ({ kind: "viewport", design, viewport }));
  const length = Math.max(1, Math.min(summary.slides, MAX_SLIDES));
  return Array.from({ length }, (_, index) => ({ kind: "slide", design, slide: index + 1 }));
}

/** The address of a design's page with this query. Its relative links resolve below the token. */
export function designAddress(token: string, name: string, query: string): string {
  return `${DESIGN_PREFIX}${encodeURIComponent(token)}/${encodeURIComponent(name)}?${query}`;
}

/** The hash is never read: it only makes a frame load the page anew. */
export function designUrl(token: string, board: CanvasBoard, theme: DesignTheme, hash: string): string {
  const view = board.kind === "slide" ? `slide=${board.slide}` : `viewport=${board.viewport}`;
  return designAddress(token, board.design, `${view}&theme=${theme}&v=${hash}`);
}
