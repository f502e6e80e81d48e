import { errorMessage } from "@tolvan-ai/base/portable";
import mermaid from "mermaid";

export type Theme = "light" | "dark";

export interface DiagramSource {
  readonly text: string;
  readonly theme: Theme;
}

export type DiagramResult =
  | { readonly kind: "svg"; readonly svg: string; readonly width: number }
  | { readonly kind: "error"; readonly reason: string };

const REASON_LIMIT = 200;
const COLUMN_WIDTH = 740;
/** A date on the axis of a Gantt chart: what comes before it, its middle and its text. */
const DATE = /(<g class="tick"[^>]*>(?:<line [^>]*>)?)<text x="([\d.]+)"[^>]*>([^<]*)<\/text>/g;
const DATE_LETTER_WIDTH = 6;
const DATE_GAP = 6;

let drawings = 0;

export async function draw({ text, theme }: DiagramSource): Promise<DiagramResult> {
  try {
    const { svg, width } = await mermaid.render(`tolvan-diagram-${++drawings}`, text, {
      config: {
        securityLevel: "strict",
        theme: theme === "dark" ? "dark" : "default",
        // Without a palette of their own, boxes take the page's colours.
        themeVariables: { borderColorArray: [], bkgColorArray: [] },
        gantt: { useWidth: COLUMN_WIDTH },
        suppressErrorRendering: true,
        // A worker has none of the page's fonts: the renderer's own tables measure the labels.
        deterministic: true,
      },
    });
    return { kind: "svg", svg: withoutCrowdedDates(svg), width };
  } catch (failure) {
    return { kind: "error", reason: reasonOf(errorMessage(failure)) };
  }
}

/** The renderer names every tick, however near the last. One that would touch its neighbour keeps only its line. */
function withoutCrowdedDates(svg: string): string {
  let named = Number.NEGATIVE_INFINITY;
  return svg.replace(DATE, (whole, tick: string, middle: string, date: string) => {
    // A second axis begins at the left again.
    if (Math.abs(Number(middle) - named) < date.length * DATE_LETTER_WIDTH + DATE_GAP) return tick;
    named = Number(middle);
    return whole;
  });
}

/** The lines between the first and the last quote the source, which the block shows anyway. */
function reasonOf(message: string): string {
  const lines = message
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const reason = [...new Set([lines[0], lines.at(-1)])].join(" ");
  return reason.length > REASON_LIMIT ? `${reason.slice(0, REASON_LIMIT)}…` : reason;
}
