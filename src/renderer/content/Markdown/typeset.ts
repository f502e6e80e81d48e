// Loaded with the first formula, and its fonts with it.
import katex from "katex";
import "katex/dist/katex.min.css";

/** In em: no rule or space of a formula can grow to cover the conversation. */
const LARGEST = 20;

export function typeset(formula: string, element: HTMLElement, displayMode: boolean): void {
  try {
    katex.render(formula, element, { displayMode, strict: "ignore", trust: false, maxSize: LARGEST });
  } catch {
    // A formula that cannot be read shows as it was written.
    element.textContent = formula;
  }
}
