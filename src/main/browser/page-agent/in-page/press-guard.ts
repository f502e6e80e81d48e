// Keeps the agent's press of the mouse button from all but the element that it is for: the page may have moved since.
import type { ElementTarget } from "../methods";
import { hitAt, type Point } from "./acting";
import { FRAMES, targetOf } from "./elements";

export class PressGuard {
  private listening: AbortController | undefined;
  private at: Point = { x: 0, y: 0 };
  private state: "waiting" | "arrived" | { readonly met: ElementTarget } = "arrived";

  listen(at: Point, isMeant: (hit: Element) => boolean): void {
    this.end();
    this.at = at;
    this.state = "waiting";
    this.listening = new AbortController();
    const hear = (event: Event) => {
      const [hit] = event.composedPath();
      if (this.state === "waiting" && hit instanceof Element)
        this.state = isMeant(hit) ? "arrived" : { met: targetOf(hit) };
      if (this.state === "arrived") return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    for (const type of ["pointerdown", "mousedown"])
      addEventListener(type, hear, { capture: true, signal: this.listening.signal });
  }

  /** Gives what the press met instead. */
  end(): ElementTarget | null {
    const { state } = this;
    this.listening?.abort();
    this.state = "arrived";
    if (state === "arrived") return null;
    if (state !== "waiting") return state.met;
    // A frame keeps it to itself, and may be another site's.
    const hit = hitAt(this.at);
    return hit?.matches(FRAMES) ? targetOf(hit) : null;
  }
}
