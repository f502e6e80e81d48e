// The drawn rows of a transcript as the page holds them.
import type { Span } from "./heights";

/** A selection of more rows than this keeps only its ends drawn: drawing all would stall the page. */
const SELECTED_ROWS = 300;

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

/** All that the selection reaches over, drawn or not; undefined where it lies elsewhere. */
export function selectedSpan(list: Element, count: number): Span | undefined {
  const selection = getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  if (!range?.intersectsNode(list)) return undefined;
  // An end lies there when its row has gone.
  if (range.startContainer === list || range.endContainer === list) return undefined;
  return { from: rowOf(list, range.startContainer) ?? 0, to: (rowOf(list, range.endContainer) ?? count - 1) + 1 };
}

/** The rows that the selection needs: a copy takes its text from the page. */
export function selectedRows(list: Element, count: number): number[] {
  const span = selectedSpan(list, count);
  if (!span) return [];
  return span.to - span.from <= SELECTED_ROWS ? indices(span) : [span.from, span.to - 1];
}

/**
 * The pointer scrolls the box by leaving it, and would then select whatever lies outside and all rows up to there. The
 * selection ends at what is nearest to it in view.
 */
export function keepSelectionInside(box: Element, list: Element, { clientX, clientY }: MouseEvent): void {
  const selection = getSelection();
  const { anchorNode, focusNode } = selection ?? {};
  if (!selection || !focusNode || list.contains(focusNode) || rowOf(list, anchorNode) === undefined) return;
  const [view, rows] = [box.getBoundingClientRect(), list.getBoundingClientRect()];
  const near = document.caretPositionFromPoint(
    Math.max(rows.left + 1, Math.min(clientX, rows.right - 1)),
    Math.max(view.top + 1, Math.min(clientY, view.bottom - 1, rows.bottom - 1)),
  );
  if (near && list.contains(near.offsetNode)) selection.extend(near.offsetNode, near.offset);
}

export function indices({ from, to }: Span): number[] {
  return Array.from({ length: to - from }, (_, offset) => from + offset);
}
