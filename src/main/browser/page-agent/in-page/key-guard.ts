// Keeps the agent's key presses from secret fields, and its texts from all but the field that they are for, also when the
// page moves the focus while they arrive.
import type { ElementTarget, PageAgent } from "../methods";
import { FRAMES, focused, isEditable, isSecret, takesText, targetOf } from "./elements";
import { bringIntoView, markElement } from "./mark";

const GUARDED = ["keydown", "keypress", "keyup", "beforeinput"];

type Readiness = ReturnType<PageAgent["keys"]>;

function takesSecret(element: unknown): boolean {
  return (takesText(element) || isEditable(element)) && isSecret(element);
}

export function focusedTarget(): ElementTarget | null {
  const element = focused();
  return element && !element.matches("body, :root") ? targetOf(element) : null;
}

export class KeyGuard {
  private listening: AbortController | undefined;
  private blocked = false;

  /** Gives the element the focus first. */
  beginOn(element: Element, mark: string): Readiness {
    const target = targetOf(element);
    if (takesSecret(element)) return { kind: "secret", target };
    bringIntoView(element);
    if (element instanceof HTMLElement) element.focus({ preventScroll: true });
    if (focused() !== element) return { kind: "not-focusable", target };
    markElement(element, mark);
    return this.begin();
  }

  begin(): Readiness {
    const element = focused();
    const target = focusedTarget();
    if (target && takesSecret(element)) return { kind: "secret", target };
    if (target && element?.matches(FRAMES)) return { kind: "frame", target };
    this.listen();
    return { kind: "ready", target };
  }

  /** With `only`, nothing else gets the keys. */
  listen(only?: Element): void {
    this.end();
    this.listening = new AbortController();
    const options = { capture: true, signal: this.listening.signal };
    let lastKey = "";
    const stop = (event: Event) => {
      if (event instanceof KeyboardEvent) lastKey = event.key;
      const path = event.composedPath();
      const secret = takesSecret(path[0]);
      if (!secret && (!only || path.includes(only))) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // What a page does with a key may well take the focus elsewhere before the key has come up.
      this.blocked ||= secret || event.type === "keydown" || event.type === "beforeinput";
    };
    for (const type of GUARDED) addEventListener(type, stop, options);
    const leave = () => {
      const frame = focused();
      // Tab goes there as the user's does, and the next key is refused.
      if (lastKey === "Tab" || !(frame instanceof HTMLElement && frame.matches(FRAMES))) return;
      // At this moment the focus is still on its way.
      queueMicrotask(() => frame.blur());
      this.blocked = true;
    };
    addEventListener("blur", leave, options);
  }

  end(): { blocked: boolean } {
    const { blocked } = this;
    this.listening?.abort();
    this.blocked = false;
    return { blocked };
  }
}
