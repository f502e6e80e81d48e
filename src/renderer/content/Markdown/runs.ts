// Whatever grows long stands in runs, each a box of its own: the engine then lays out and paints only the last one again.
import type { PhrasingContent, RootContent } from "mdast";

const RUN_BLOCKS = 20;
const RUN_ITEMS = 50;
const RUN_ROWS = 30;
const RUN_CUTS = 10;
const RUN_OF_LINES = /(?:[^\n]*\n){30}|.+/gs;
const RUN_OF_CHARACTERS = /.{1,500}/gsu;

/** Never after a heading, which keeps closer to what follows it. */
export function blockRuns(blocks: readonly RootContent[]): RootContent[][] {
  return split(blocks, (_, run) => run.length >= RUN_BLOCKS && run.at(-1)?.type !== "heading");
}

export function itemRuns<Item>(items: readonly Item[]): Item[][] {
  return split(items, (_, run) => run.length >= RUN_ITEMS);
}

export function rowRuns<Row>(rows: readonly Row[]): Row[][] {
  return split(rows, (_, run) => run.length >= RUN_ROWS);
}

/** A run ends a line early, so only a paragraph of thousands of characters has several, and only while it streams. */
export function wordRuns(words: readonly PhrasingContent[]): PhrasingContent[][] {
  let cuts = 0;
  return split(words, (node) => node.type === "text" && node.data?.afterCut === true && ++cuts % RUN_CUTS === 0);
}

/** Each keeps its last line end. */
export function lineRuns(text: string): string[] {
  return text.match(RUN_OF_LINES) ?? [];
}

export function characterRuns(line: string): string[] {
  return line.match(RUN_OF_CHARACTERS) ?? [];
}

export function sameRun(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((node, index) => node === b[index]);
}

function split<Node>(nodes: readonly Node[], beginsRun: (node: Node, before: readonly Node[]) => boolean): Node[][] {
  const runs: Node[][] = [];
  for (const node of nodes) {
    const run = runs.at(-1);
    if (run && !beginsRun(node, run)) run.push(node);
    else runs.push([node]);
  }
  return runs;
}
