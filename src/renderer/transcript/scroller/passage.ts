// The paragraph, item or table row at the top edge of the box: the reader's place when lines wrap anew.
import { lastWhere } from "./heights";

/** Elements whose children stand one below the other. */
const STACKS =
  ".transcript-row, .item-reply, .markdown, .markdown :is(ul, ol, li, blockquote, table, tbody, div.markdown-run), .markdown-table";

export interface Passage {
  readonly element: Element;
  /** How much of its height lies above the edge. */
  readonly share: number;
  /** Of the list, when this was so. */
  readonly width: number;
}

export function passageAt(row: Element | undefined, box: Element, list: Element): Passage | undefined {
  if (!row) return undefined;
  const edge = box.getBoundingClientRect().top;
  let element = row;
  while (element.matches(STACKS)) {
    const { children }: Element = element;
    const child =
      children[lastWhere(children.length, (at) => (children[at]?.getBoundingClientRect().top ?? 0) <= edge)];
    if (!child?.clientHeight) break;
    element = child;
  }
  const { top, height } = element.getBoundingClientRect();
  return { element, share: height && (edge - top) / height, width: list.clientWidth };
}

/** How far the box has to scroll to have the passage at its edge again; undefined while the width is the same. */
export function shiftOf(passage: Passage | undefined, box: Element, list: Element): number | undefined {
  if (!passage?.element.isConnected || passage.width === list.clientWidth) return undefined;
  const { top, height } = passage.element.getBoundingClientRect();
  return top + passage.share * height - box.getBoundingClientRect().top;
}
