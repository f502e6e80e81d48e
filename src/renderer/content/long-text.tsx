import type { ReactNode } from "react";
import "./long-text.css";

const LONGEST = 5_000;
/** Up to a line's end if there is one, else to a blank. */
const BOXES = new RegExp(`[^]{0,${LONGEST - 1}}\\n|[^]{0,${LONGEST - 1}}\\s|[^]{1,${LONGEST}}`, "gu");

/**
 * What a page shows of a text that may be a stranger's. The engine takes the square of what stands in one box where words
 * have no blanks between them, as in Thai, or letters run to the left and to the right in turns: a hundred thousand such
 * characters would hold the window for seconds.
 */
export function longText(text: string): ReactNode {
  if (text.length <= LONGEST) return text;
  return text.match(BOXES)?.map((part, index) => (
    <span key={index} className="long-text-box">
      {part}
    </span>
  ));
}
