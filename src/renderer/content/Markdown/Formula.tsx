/*
 * Shows a formula typeset, or as its source when that is too long. The typesetter is imported by
 * the first formula that needs it, then shared through a module variable. Until it arrives, the
 * source stands in the element.
 */
import type { Nodes } from "mdast";
import { use, useLayoutEffect, useRef } from "react";
import { longText } from "../long-text";
import { Growing } from "./CodeBlock";

let typesetter: typeof import("./typeset") | undefined;

/** The page gets four elements for each character, and a reply may hold many formulas. */
const LONGEST = 5_000;

interface FormulaProps {
  readonly node: Extract<Nodes, { type: "math" | "inlineMath" }>;
}

export function Formula({ node }: FormulaProps) {
  if (node.value.length <= LONGEST) return <TypesetFormula node={node} />;
  return <span className="markdown-formula">{longText(node.value)}</span>;
}

function TypesetFormula({ node }: FormulaProps) {
  const ref = useRef<HTMLSpanElement>(null);
  const display = node.type === "math";
  // Half a formula would be set anew, at another size, with every token.
  const unfinished = use(Growing) && node.data !== undefined && "unclosed" in node.data && node.data.unclosed === true;
  // Stays the same empty string while tokens arrive, so the effect runs again only once the
  // formula is closed.
  const formula = unfinished ? "" : node.value;

  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    if (typesetter) return typesetter.typeset(formula, element, display);
    let wanted = true;
    // Written past React, which gives this span no children and so leaves its content alone.
    element.textContent = formula;
    import("./typeset").then(
      (loaded) => {
        // Kept even if this formula has changed or gone meanwhile; `wanted` only stops the
        // outdated drawing.
        typesetter = loaded;
        if (wanted) loaded.typeset(formula, element, display);
      },
      (failure: unknown) => console.error("Loading the typesetter failed", failure),
    );
    return () => {
      wanted = false;
    };
  }, [formula, display]);

  return <span ref={ref} className="markdown-formula" data-display={display || undefined} />;
}
