// Keeps the agent's press of the mouse button from all but the element that it is for: the page may have moved since.
import type { ElementTarget, PageAgent } from "../methods";
import { hitAt, isPartOf, middleOf, type Point } from "./acting";
import { FRAMES, targetOf } from "./elements";

/** Gives the function that ends it. */
export function guardPress(element: Element, at: Point): () => ReturnType<PageAgent["pressDone"]> {
  const over = new AbortController();
  let arrived = false;
  let met: ElementTarget | null = null;
  const hear = (event: Event) => {
    const [hit] = event.composedPath();
    if (!arrived && !met && hit instanceof Element) {
      arrived = isPartOf(element, hit);
      met = arrived ? null : targetOf(hit);
    }
    if (arrived) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ["pointerdown", "mousedown"]) addEventListener(type, hear, { capture: true, signal: over.signal });

  return () => {
    over.abort();
    const hit = hitAt(at);
    // A frame keeps it to itself, and may be another site's.
    if (!arrived && hit?.matches(FRAMES)) met ??= targetOf(hit);
    // A field that loses the focus to the press often shows or hides a message, which moves what stands below.
    const { x, y } = middleOf(element) ?? at;
    return { met, x, y };
  };
}
