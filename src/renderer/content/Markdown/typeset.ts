// Loaded with the first formula, and its fonts with it.
import katex from "katex";
import "katex/dist/katex.min.css";

/** In em: no rule or space of a formula can grow to cover the conversation. */
const LARGEST = 20;

/** The engine ends a page over boxes that lie some 900 deep in each other; a root or a fraction takes seven. */
const TOO_DEEP = `:scope${" > *".repeat(300)}`;
/** A command of the formula's own may stand for thousands of others. */
const OWN_COMMAND = /(?<!\\)(?:\\\\)*\\(?:[gex]?def|(?:re)?newcommand|providecommand)(?![a-z])/i;

/** A formula that cannot be read, or would hold the window, shows as it was written. */
export function typeset(formula: string, element: HTMLElement, displayMode: boolean): void {
  element.textContent = formula;
  if (OWN_COMMAND.test(formula)) return;
  try {
    katex.render(formula, element, { displayMode, strict: "ignore", trust: false, maxSize: LARGEST });
    if (element.querySelector(TOO_DEEP)) element.textContent = formula;
  } catch {
    element.textContent = formula;
  }
}
