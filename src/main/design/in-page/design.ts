// The script of a design's page.
import { DESIGN_MESSAGE_TAG, SLIDE_HEIGHT, SLIDE_WIDTH, VIEWPORT_HEIGHT } from "../../../shared/design";
import { alter } from "./as-written";
import { offerPicking } from "./picking";
import { holdLinks, poster, reportErrors, reportHeight } from "./reporter";
import { holdScreen } from "./screen-size";

/** Given by the text that wraps this script. `slide` is 0 for a prototype and -1 for all slides. */
declare const shownView: { readonly slide: number; readonly present: boolean };

const SHOWN = "data-tolvan-shown";

const post = poster(DESIGN_MESSAGE_TAG);
const { slide, present } = shownView;
const proof = window.name;
window.name = "";

function showSlide(): void {
  const shown = document.querySelectorAll("section[data-slide]")[slide - 1];
  if (shown) alter(shown, SHOWN, () => shown.setAttribute(SHOWN, ""));
}

/** Not the page's zoom: the engine keeps one for each host, and all designs have the same. */
function fitWindow(): void {
  const scale = Math.min(innerWidth / SLIDE_WIDTH, innerHeight / SLIDE_HEIGHT);
  if (document.body) document.body.style.transform = `translate(-50%, -50%) scale(${scale})`;
}

/** The wheel's events end at a frame, and an artboard may cover the whole canvas. */
function passWheel(event: WheelEvent): void {
  if (!event.isTrusted || event.defaultPrevented) return;
  const zooms = event.ctrlKey || event.metaKey;
  if (!zooms && event.composedPath().some((node) => scrolls(node, event))) return;
  event.preventDefault();
  post({ kind: "wheel", proof, x: event.clientX, y: event.clientY, deltaX: event.deltaX, deltaY: event.deltaY, zooms });
}

/** Whether the wheel has something to scroll here. */
function scrolls(node: EventTarget, { deltaX, deltaY }: WheelEvent): boolean {
  if (!(node instanceof Element) || node === document.body || node === document.documentElement) return false;
  const { overflowX, overflowY } = getComputedStyle(node);
  const [overflow, delta, before, hidden] =
    Math.abs(deltaX) > Math.abs(deltaY)
      ? [overflowX, deltaX, node.scrollLeft, node.scrollWidth - node.clientWidth]
      : [overflowY, deltaY, node.scrollTop, node.scrollHeight - node.clientHeight];
  return (overflow === "auto" || overflow === "scroll") && (delta < 0 ? before : hidden - before) >= 1;
}

if (slide === 0) {
  holdScreen({ height: VIEWPORT_HEIGHT });
  reportHeight(post, (bodyTop) => Math.max(0, bodyTop));
}
if (slide > 0) addEventListener("DOMContentLoaded", showSlide);
if (present) {
  holdScreen({ height: SLIDE_HEIGHT, width: SLIDE_WIDTH });
  for (const type of ["DOMContentLoaded", "resize"]) addEventListener(type, fitWindow);
}
if (parent !== window) addEventListener("wheel", passWheel, { passive: false });
reportErrors(post);
holdLinks();
offerPicking(post);
