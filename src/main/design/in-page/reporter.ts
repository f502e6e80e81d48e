// Runs in the pages of designs and visuals, before their own scripts: tells the window of their height and errors.
import type { DesignMessage, VisualMessage } from "../../../shared/frame-messages";

const LOOKS_AFTER_LOAD_MS = [0, 100, 400];

export type Post = (message: DesignMessage | VisualMessage) => void;

export function poster(tag: string): Post {
  // Taken now: a page's own `var parent` replaces the global.
  const window = parent;
  return (message) => window.postMessage({ tag, ...message }, "*");
}

/** `above`: what counts besides the body's own height. */
export function reportHeight(post: Post, above: (bodyTop: number) => number = () => 0): void {
  let reported: number | undefined;
  function measure(): void {
    const { body } = document;
    // A frame in a process of its own may be parsed before it has been told its size.
    if (!body || innerWidth === 0) return;
    const box = body.getBoundingClientRect();
    const height = Math.ceil(Math.max(body.scrollHeight, box.height) + above(box.top + scrollY));
    if (height !== reported) post({ kind: "height", height });
    reported = height;
  }
  addEventListener("DOMContentLoaded", () => {
    const observer = new ResizeObserver(measure);
    for (const element of [document.body, document.documentElement]) if (element) observer.observe(element);
    measure();
  });
  // Out of sight a frame is not drawn, and its observer is silent: what its scripts build late is looked for.
  addEventListener("load", () => {
    for (const ms of LOOKS_AFTER_LOAD_MS) setTimeout(measure, ms);
  });
}

export function reportErrors(post: Post): void {
  let reported: string | undefined;
  /** A timer that throws at every tick is told of once: the window stops a page that floods it. */
  function report(error: unknown): void {
    const message = String(error);
    if (message !== reported) post({ kind: "error", message });
    reported = message;
  }
  addEventListener("error", ({ message, error }) => report(message || error || "Error"));
  addEventListener("unhandledrejection", ({ reason }) => report(reason?.message || reason));
}

/** Only links within the page lead anywhere. */
export function holdLinks(): void {
  const hold = (event: Event) => {
    const link = event.composedPath().find((node) => node instanceof Element && node.matches("a[href]"));
    if (link instanceof Element && !link.getAttribute("href")?.startsWith("#")) event.preventDefault();
  };
  addEventListener("click", hold, true);
}
