import type { ReactNode } from "react";
import "./long-text.css";

const LONGEST = 5_000;
/** From Hebrew to Khmer and their kin, and the signs that turn the direction. */
const SLOW = /[\u0590-\u1cff\u200e\u200f\u202a-\u202e\u2066-\u2069\ua800-\uabff\ufb1d-\ufeff\u{10800}-\u{1efff}]/u;
/** Up to a line's end if there is one, else to a blank. */
const BOXES = new RegExp(`[^]{0,${LONGEST - 1}}\\n|[^]{0,${LONGEST - 1}}\\s|[^]{1,${LONGEST}}`, "gu");

/**
 * What a page shows of a text that may be a stranger's. The engine takes the square of what stands in one box where words
 * have no blanks between them, as in Thai, or letters run to the left and to the right in turns: a hundred thousand such
 * characters would hold the window for seconds. Other texts stay whole: a box ends a line where the text has no line's end.
 */
export function longText(text: string): ReactNode {
  if (text.length <= LONGEST || !SLOW.test(text)) return text;
  return text.match(BOXES)?.map((part, index) => (
    <span key={index} className="long-text-box">
      {part}
    </span>
  ));
}
