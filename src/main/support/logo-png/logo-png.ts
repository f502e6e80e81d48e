// The logo as a PNG image of any size, for the places outside a page.
import { COLOR, FACE, SMALL } from "../../../shared/logo";
import { png } from "./png";
import { fill, type Layer, pixelBytes } from "./raster";

/** "template" is a black shape, which the menu bar of macOS tints. */
export type Variant = "small" | "template";

function layers(variant: Variant): Layer[] {
  if (variant === "template") return [{ path: FACE, paint: { kind: "solid", color: [0, 0, 0, 1] }, scale: SMALL }];
  return COLOR.map(({ path, paint }) => ({ path, paint, scale: SMALL }));
}

export function logoPng(size: number, variant: Variant): Buffer {
  const buffer = new Float32Array(size * size * 4);
  for (const layer of layers(variant)) fill(buffer, size, layer);
  return png(size, pixelBytes(buffer));
}
