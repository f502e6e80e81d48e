// Work on an artboard's HTML text.
import { createHash } from "node:crypto";
import {
  artboardKey,
  artboardsOf,
  type CanvasBoard,
  DESIGN_HTML_LIMIT,
  type Design,
  type DesignSummary,
  MAX_SLIDES,
} from "../../../shared/design";
import type { DesignBoard } from "../../../shared/session";
import type { DesignEdit } from "./shapes";

export type EditResult =
  { readonly kind: "ok"; readonly html: string } | { readonly kind: "failed"; readonly reason: string };

/** Applies all edits or none, each on the text that those before it left. A reason is written for the model. */
export function applyEdits(original: string, edits: readonly DesignEdit[]): EditResult {
  let html = original;
  for (const [index, { oldText, newText }] of edits.entries()) {
    const at = html.indexOf(oldText);
    if (at === -1) return failed(`Edit ${index + 1}: oldText was not found in the design.`);
    if (html.includes(oldText, at + 1)) {
      return failed(`Edit ${index + 1}: oldText matches more than once; give more of the text around it.`);
    }
    html = html.slice(0, at) + newText + html.slice(at + oldText.length);
  }
  if (html.length > DESIGN_HTML_LIMIT)
    return failed(`The design would be longer than ${DESIGN_HTML_LIMIT} characters.`);
  return { kind: "ok", html };
}

function failed(reason: string): EditResult {
  return { kind: "failed", reason };
}

export function slideCount(html: string): number {
  // What is never closed runs to the end, as in a browser; looking for an end from each opening would take minutes.
  // In one pass: a comment may name a script's tag, and a script a comment's.
  const markup = html.replace(/<!--[\s\S]*?(?:-->|$)|<script\b[\s\S]*?(?:<\/script\s*>|$)/gi, "");
  const sections = markup.match(/<section\b[^>]*/gi) ?? [];
  return Math.min(sections.filter((tag) => /\bdata-slide\b/i.test(tag)).length, MAX_SLIDES);
}

/** A design changes only by being replaced, and every snapshot asks for its summary again. */
const summaries = new WeakMap<Design, DesignSummary>();

export function summarize(design: Design): DesignSummary {
  const known = summaries.get(design);
  if (known) return known;
  const { name, title, kind, viewports, html } = design;
  const hash = createHash("sha256").update(html).digest("hex").slice(0, 16);
  const summary = { name, title, kind, viewports, slides: kind === "deck" ? slideCount(html) : 0, hash };
  summaries.set(design, summary);
  return summary;
}

/** The design's artboard that a request names. */
export function boardOf(design: Design, asked: DesignBoard): CanvasBoard {
  const key = artboardKey({ ...asked, design: design.name });
  const board = artboardsOf(summarize(design)).find((one) => artboardKey(one) === key);
  if (!board) throw new Error(`${design.name} has no artboard ${key}.`);
  return board;
}
