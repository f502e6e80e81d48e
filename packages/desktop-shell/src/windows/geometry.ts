import type { Rect, Screen, Size } from "../types";

/** Room for the system's frame, which lies around a window's bounds and whose size nobody tells. */
const FRAME = { top: 48, side: 8 };

export function atLeast(size: Size, smallest: Size | undefined): Size {
  return { width: Math.max(size.width, smallest?.width ?? 0), height: Math.max(size.height, smallest?.height ?? 0) };
}

/** Window managers take a window of a screen's whole size for maximized, or push it onto the next screen. */
export function inset({ width, height }: Size): Size {
  return { width: Math.round(width * 0.8), height: Math.round(height * 0.8) };
}

/** Places a window in the middle of the screen's work area, small enough for its frame to lie inside too. */
export function centred(size: Size, { workArea }: Screen): Rect {
  const width = Math.min(size.width, workArea.width - 2 * FRAME.side);
  const height = Math.min(size.height, workArea.height - 2 * FRAME.top);
  return {
    x: workArea.x + Math.round((workArea.width - width) / 2),
    y: workArea.y + Math.round((workArea.height - height) / 2),
    width,
    height,
  };
}

/** Where a window is least seen in the moment before it can be parked: the engine opens none outside the screens. */
export function corner({ workArea: { x, y, width, height } }: Screen): Rect {
  return { x: x + width - 120, y: y + height - 60, width: 120, height: 60 };
}

/**
 * Far beyond every screen: the engine has no hidden windows. Window managers pull a tenth of it back into view, so
 * it is made flat.
 */
export function parkingPlace({ width }: Size, screens: readonly Screen[]): Rect {
  const far = (edge: (bounds: Rect) => number) => Math.max(9000, ...screens.map(({ bounds }) => edge(bounds) + 100));
  return { x: far((screen) => screen.x + screen.width), y: far(({ y, height }) => y + height), width, height: 60 };
}

export function toEngine({ x, y, width, height }: Rect) {
  return { left: Math.round(x), top: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

export function toColor(hex: string) {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));
  return { r, g, b, a: 1 };
}
