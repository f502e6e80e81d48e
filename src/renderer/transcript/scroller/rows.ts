// The drawn rows of a transcript as the page holds them.
import type { Span } from "./heights";

/** A selection of more rows than this keeps only its ends drawn: drawing all would stall the page. */
const SELECTED_ROWS = 1000;

export function drawnRows(list: Element): Map<number, HTMLElement> {
  const rows = new Map<number, HTMLElement>();
  for (const row of list.children) {
    if (row instanceof HTMLElement && row.dataset["index"]) rows.set(Number(row.dataset["index"]), row);
  }
  return rows;
}

export function rowOf(list: Element, node: EventTarget | null | undefined): number | undefined {
  if (!(node instanceof Node) || !list.contains(node)) return undefined;
  const row = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(".transcript-row");
  return row ? Number(row.dataset["index"]) : undefined;
}

/** The rows that the selection needs: a copy takes its text from the page. */
export function selectedRows(list: Element): number[] {
  const selection = getSelection();
  const ends = [selection?.anchorNode, selection?.focusNode].flatMap((node) => rowOf(list, node) ?? []);
  const [from, to] = [Math.min(...ends), Math.max(...ends) + 1];
  return ends.length > 0 && to - from <= SELECTED_ROWS ? indices({ from, to }) : ends;
}

export function indices({ from, to }: Span): number[] {
  return Array.from({ length: to - from }, (_, offset) => from + offset);
}
