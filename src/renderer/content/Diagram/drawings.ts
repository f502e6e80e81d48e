// The page's diagrams: each is drawn once in a scheme, and cleaned before it may become page content.
import { Results } from "../../../shared/recently-used";
import { callsTo } from "../worker-calls";
import type { DiagramResult, DiagramSource, Theme } from "./draw";

const KEPT = 50;

const drawings = new Results<DiagramResult>(KEPT);
const draw = callsTo<DiagramSource, DiagramResult>(
  () => new Worker(new URL("./worker.ts", import.meta.url), { type: "module" }),
);

export function renderDiagram(text: string, theme: Theme): Promise<DiagramResult> {
  return drawings.get(`${theme}\n${text}`, async () => {
    const [result, { default: purifier }] = await Promise.all([draw({ text, theme }), import("dompurify")]);
    if (result.kind === "error") return result;
    // A drawing is a picture: it neither links, nor loads, nor styles the page around it.
    const svg = purifier.sanitize(result.svg, {
      USE_PROFILES: { svg: true, svgFilters: true },
      FORBID_TAGS: ["a", "image", "feImage", "style"],
    });
    return { ...result, svg };
  });
}

export function knownDiagram(text: string, theme: Theme): DiagramResult | undefined {
  return drawings.arrived(`${theme}\n${text}`);
}
