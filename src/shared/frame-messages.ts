// What the frames of designs and visuals post to the window. The agent's own scripts can post anything in their name.
import { isRecord } from "@tolvan-ai/base/portable";
import { DESIGN_MESSAGE_TAG, PICK_HTML_LIMIT, SELECTOR_LIMIT } from "./design";
import { VISUAL_MESSAGE_TAG } from "./visual";

const ERROR_LIMIT = 300;

export interface PickedElement {
  readonly selector: string;
  readonly html: string;
  /** In its page's pixels. */
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
}

/** A turn of the wheel that the page had no use for, at a point of that page. */
export interface WheelTurn {
  readonly x: number;
  readonly y: number;
  readonly deltaX: number;
  readonly deltaY: number;
  readonly zooms: boolean;
}

type Report =
  { readonly kind: "height"; readonly height: number } | { readonly kind: "error"; readonly message: string };

/** "escape": that key was pressed in the page, which had no use for it. */
export type VisualMessage = Report | { readonly kind: "escape" };

export type DesignMessage =
  | Report
  | { readonly kind: "picked"; readonly element: PickedElement }
  /** `proof` is the frame's name, which the app's script takes from the page before the design's scripts run. */
  | ({ readonly kind: "wheel"; readonly proof: string } & WheelTurn);

export function readVisualMessage(data: unknown): VisualMessage | undefined {
  if (!isRecord(data) || data["tag"] !== VISUAL_MESSAGE_TAG) return undefined;
  return data["kind"] === "escape" ? { kind: "escape" } : readReport(data);
}

export function readDesignMessage(data: unknown): DesignMessage | undefined {
  if (!isRecord(data) || data["tag"] !== DESIGN_MESSAGE_TAG) return undefined;
  const { kind, proof, x, y, deltaX, deltaY, zooms } = data;
  if (kind === "wheel" && typeof proof === "string")
    return {
      kind,
      proof,
      x: finite(x),
      y: finite(y),
      deltaX: finite(deltaX),
      deltaY: finite(deltaY),
      zooms: zooms === true,
    };
  if (kind !== "picked") return readReport(data);
  const element = pickedElement(data["element"]);
  return element && { kind, element };
}

function readReport({ kind, height, message }: Record<string, unknown>): Report | undefined {
  if (kind === "height" && typeof height === "number" && Number.isFinite(height) && height >= 0)
    return { kind, height: Math.ceil(height) };
  if (kind === "error" && typeof message === "string")
    return { kind, message: message.length > ERROR_LIMIT ? `${message.slice(0, ERROR_LIMIT)}…` : message };
  return undefined;
}

function pickedElement(value: unknown): PickedElement | undefined {
  if (!isRecord(value)) return undefined;
  const { selector, html, box } = value;
  if (typeof selector !== "string" || selector === "" || typeof html !== "string" || !isRecord(box)) return undefined;
  const { x, y, width, height } = box;
  return {
    selector: selector.slice(0, SELECTOR_LIMIT),
    html: html.slice(0, PICK_HTML_LIMIT),
    box: { x: finite(x), y: finite(y), width: finite(width), height: finite(height) },
  };
}

function finite(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}
