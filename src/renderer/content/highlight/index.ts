// Colours for code, in both schemes at once: a change of the scheme needs no new work.
import type { CSSProperties } from "react";
import { Results } from "../../../shared/recently-used";
import { callsTo } from "../worker-calls";
import type { Code, HighlightedLines, HighlightToken } from "./tokenize";

export type { HighlightedLines };

const MAX_LENGTH = 100_000;
const KEPT = 100;

const results = new Results<HighlightedLines | null>(KEPT);
const tokenize = callsTo<Code, HighlightedLines | null>(
  () => new Worker(new URL("./worker.ts", import.meta.url), { type: "module" }),
);

/** Colours code in a worker; null when it is too long or the language has no grammar. */
export async function highlight(code: string, language: string): Promise<HighlightedLines | null> {
  if (code.length > MAX_LENGTH) return null;
  return results.get(`${language}\n${code}`, () => tokenize({ code, language }));
}

/** What `highlight` gave for this code a short while ago. */
export function knownHighlight(code: string, language: string): HighlightedLines | null {
  return results.arrived(`${language}\n${code}`) ?? null;
}

export function tokenStyle({ light, dark }: HighlightToken): CSSProperties & Record<`--hl-${string}`, string> {
  return { "--hl-light": light ?? "currentColor", "--hl-dark": dark ?? "currentColor" };
}
