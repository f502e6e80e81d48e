// The windows that show a design's page by itself: their guard, and the one that presents a deck.
import type { AppWindow, Point, Screen, Shell, WebPage } from "desktop-shell";
import type { Design, DesignTheme } from "../../shared/design";
import { presentUrl } from "./design-pages";
import { slideCount } from "./designs";

const SLIDE_STEPS = new Map([
  ...["ArrowRight", "ArrowDown", "PageDown", " "].map((key) => [key, 1] as const),
  ...["ArrowLeft", "ArrowUp", "PageUp"].map((key) => [key, -1] as const),
  ["Home", Number.NEGATIVE_INFINITY],
  ["End", Number.POSITIVE_INFINITY],
]);

/** Keeps the page where the function that this gives has last sent it. */
export function guardDesignWindow(page: WebPage): (address: string) => Promise<void> {
  let allowed: string | undefined;
  page.on("navigation", (navigation) => {
    if (navigation.address !== allowed) navigation.refuse();
  });
  return (address) => {
    allowed = address;
    return page.load(address);
  };
}

/** The slide to show after a key; nothing for a key that is the page's. */
function presentKey(key: string, slide: number, count: number): number | "close" | undefined {
  if (key === "Escape") return "close";
  const step = SLIDE_STEPS.get(key);
  return step && Math.min(count, Math.max(1, slide + step));
}

export interface Presentation {
  readonly token: string;
  readonly design: Design;
  readonly slide: number;
  readonly theme: DesignTheme;
}

export function openPresentWindow(shell: Shell, { token, design, slide: first, theme }: Presentation): AppWindow {
  const screen = nearestScreen(shell.screens(), shell.pointer());
  if (!screen) throw new Error("There is no screen to present on.");
  const window = shell.createWindow({
    title: design.title,
    size: { width: screen.bounds.width, height: screen.bounds.height },
    background: "#000000",
    fullScreen: screen,
    menuBar: "on-call",
    auxiliary: true,
  });
  const load = guardDesignWindow(window.page);
  const count = Math.max(1, slideCount(design.html));
  let current = 0;

  function show(slide: number): void {
    if (slide === current) return;
    current = slide;
    // The talk goes on with the next key; a notice would stand behind the slides.
    load(presentUrl(token, design.name, slide, theme)).catch(() => {});
  }

  window.page.on("key", (press) => {
    const next = press.type === "down" ? presentKey(press.key, current, count) : undefined;
    if (next === undefined) return;
    press.keep();
    if (next === "close") window.close();
    else show(next);
  });
  show(Math.min(first, count));
  window.show();
  return window;
}

function nearestScreen(screens: readonly Screen[], point: Point): Screen | undefined {
  const distance = ({ bounds: { x, y, width, height } }: Screen) =>
    Math.hypot(Math.max(x - point.x, 0, point.x - x - width + 1), Math.max(y - point.y, 0, point.y - y - height + 1));
  return screens.toSorted((a, b) => distance(a) - distance(b))[0];
}
