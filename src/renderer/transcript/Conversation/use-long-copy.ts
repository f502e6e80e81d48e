// Copies a selection that reaches over rows which are not drawn: the page has no text of those.
import { useEffect, useEffectEvent } from "react";
import { shownLines } from "../../content/Markdown";
import { type BlockList, blockAt } from "../blocks";
import { indices, type Scroller } from "../scroller";
import { copiedText, type Showing } from "./find";

export function useLongCopy(blocks: BlockList, scroller: Scroller, showing: Showing): void {
  const copy = useEffectEvent((event: ClipboardEvent) => {
    const span = scroller.selectedSpan();
    const range = span && getSelection()?.getRangeAt(0);
    const inField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement;
    if (!range || inField) return;
    const rows = scroller.rows();
    const selected = indices(span);
    if (selected.every((index) => rows.has(index))) return;
    const texts = selected.map((index) => {
      const [block, row] = [blockAt(blocks, index), rows.get(index)];
      const part = row && partIn(row, range);
      if (part) return shownLines(part);
      return block ? copiedText(block, showing) : "";
    });
    event.clipboardData?.setData("text/plain", texts.filter(Boolean).join("\n\n"));
    event.preventDefault();
  });
  useEffect(() => {
    const onCopy = (event: ClipboardEvent) => copy(event);
    // Before the one that copies what is drawn.
    document.addEventListener("copy", onCopy, { capture: true });
    return () => document.removeEventListener("copy", onCopy, { capture: true });
  }, []);
}

/** Of a row in which the range begins or ends. */
function partIn(row: Element, range: Range): Range | undefined {
  const [first, last] = [row.contains(range.startContainer), row.contains(range.endContainer)];
  if (!first && !last) return undefined;
  const part = range.cloneRange();
  if (!first) part.setStart(row, 0);
  if (!last) part.setEnd(row, row.childNodes.length);
  return part;
}
