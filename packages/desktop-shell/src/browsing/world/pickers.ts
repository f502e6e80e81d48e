// Pickers of dates, times and colors, which the engine opens where nobody sees them.
import type { Picked } from "../../world-messages";
import { PICK } from "../messages";
import { spotOf, tell } from "./main-process";

const OPEN = "input:open";

export function servePickers(): void {
  if (!CSS.supports(`selector(${OPEN})`)) return;
  let field: HTMLInputElement | undefined;
  function look(event: Event): void {
    if (!event.isTrusted) return;
    const [target] = event.composedPath();
    setTimeout(() => {
      const isOpen = target instanceof HTMLInputElement && target.matches(OPEN);
      // A button of the site's may have opened it.
      const found = isOpen ? target : event.type === "click" && document.querySelector<HTMLInputElement>(OPEN);
      if (!found) return;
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
