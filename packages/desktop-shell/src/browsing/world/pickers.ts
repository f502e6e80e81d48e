// Pickers of dates, times and colors, and lists that a site opens by itself: the engine draws them where nobody sees them.
import type { Picked } from "../../world-messages";
import { PICK } from "../messages";
import { spotOf, tell } from "./main-process";

const OPEN = ":is(input, select):open";

type Field = HTMLInputElement | HTMLSelectElement;

const isOpen = (target: unknown): target is Field => target instanceof Element && target.matches(OPEN);

export function servePickers(offerList: (list: HTMLSelectElement) => void): void {
  if (!CSS.supports(`selector(${OPEN})`)) return;
  let field: HTMLInputElement | undefined;
  function look(event: Event): void {
    if (!event.isTrusted) return;
    const [target] = event.composedPath();
    setTimeout(() => {
      // A button of the site's may have opened it.
      const found = isOpen(target) ? target : event.type === "click" && document.querySelector<Field>(OPEN);
      if (!found || getComputedStyle(found).appearance === "base-select") return; // that one is drawn in the page
      tell({ kind: "unseen" });
      if (found instanceof HTMLSelectElement) return offerList(found);
      field = found;
      const { type, value, min, max, step } = found;
      const { left, top, width, height } = found.getBoundingClientRect();
      tell({ kind: "picker", at: spotOf(left, top), field: { type, value, min, max, step, width, height } });
    });
  }
  for (const type of ["click", "keydown"] as const) addEventListener(type, look, { capture: true, passive: true });
  const pick = ({ event, value }: Picked) => {
    if (!field) return;
    field.value = value;
    field.dispatchEvent(new Event(event, { bubbles: true, composed: event === "input" }));
  };
  Object.assign(globalThis, { [PICK]: pick });
}
