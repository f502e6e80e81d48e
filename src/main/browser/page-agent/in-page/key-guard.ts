// Keeps the agent's key presses from secret fields, also when the page moves the focus while they arrive.
import type { ElementTarget, PageAgent } from "../methods";
import { focused, isEditable, isSecret, takesText, targetOf } from "./elements";
import { bringIntoView, markElement } from "./mark";

const GUARDED = ["keydown", "keypress", "keyup", "beforeinput"];
/** Each may hold a document of its own, where no listener of this one hears the keys. */
const FRAMES = "iframe, frame, object, embed";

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
    this.end();
    this.listening = new AbortController();
    for (const type of GUARDED)
      addEventListener(type, (event) => this.stop(event), { capture: true, signal: this.listening.signal });
    return { kind: "ready", target };
  }

  end(): { blocked: boolean } {
    const { blocked } = this;
    this.listening?.abort();
    this.blocked = false;
    return { blocked };
  }

  private stop(event: Event): void {
    if (!takesSecret(event.composedPath()[0])) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.blocked = true;
  }
}
