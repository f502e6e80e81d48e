// Shows the main process each key before the page gets it, while the main process wants that.

import { isComposing, isSystems, strokeOf } from "../dom-events";
import { HOLDS_KEYS, type KeyStroke } from "../world-messages";
import { tell } from "./main-process";

/** Gives the function that lets one key event through. */
export function holdKeys(): (stroke: KeyStroke) => void {
  let pass: KeyStroke | undefined;
  const hear = (event: KeyboardEvent) => {
    if (!(HOLDS_KEYS in globalThis) || !event.isTrusted || isComposing(event) || isSystems(event)) return;
    const stroke = strokeOf(event);
    if (pass?.type === stroke.type && pass.code === stroke.code) {
      pass = undefined;
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
    tell({ kind: "key", stroke });
  };
  for (const type of ["keydown", "keyup"] as const) addEventListener(type, hear, true);
  return (stroke) => {
    pass = stroke;
  };
}
