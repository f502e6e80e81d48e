// What one step of indentation is in a file.
import type { Text } from "@codemirror/state";

const SAMPLE_LINES = 1_000;
const MAKEFILE = /(?:^|\/)(?:gnu)?makefile(?:\.(?:am|in))?$|\.(?:mk|mak)$/i;

/** As most of the file's lines have it. A makefile needs tabs for its recipes, however the rest is laid out. */
export function indentUnitOf(path: string, doc: Text): string {
  if (MAKEFILE.test(path)) return "\t";
  let [tabbed, spaced, previous] = [0, 0, 0];
  const steps = new Map<number, number>();
  for (const line of doc.iterLines(1, Math.min(doc.lines, SAMPLE_LINES) + 1)) {
    // The stars of a block comment are aligned, not indented.
    const indent = /^[ \t]*(?=[^\s*])/.exec(line)?.[0];
    if (indent === undefined) continue;
    if (indent.startsWith("\t")) {
      tabbed++;
      continue;
    }
    if (indent !== "") spaced++;
    const step = indent.length - previous;
    if (step >= 2 && step <= 8) steps.set(step, (steps.get(step) ?? 0) + 1);
    previous = indent.length;
  }
  if (tabbed > spaced || (spaced === 0 && path.endsWith(".go"))) return "\t";
  const [commonest] = [...steps].sort(([a, timesA], [b, timesB]) => timesB - timesA || a - b);
  return " ".repeat(commonest?.[0] ?? 2);
}
