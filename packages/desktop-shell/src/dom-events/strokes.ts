// Key and mouse events as plain data.
import { latinKey } from "../accelerators";
import type { Chord, KeyStroke, Modifiers } from "../world-messages";

const MAC = navigator.platform.startsWith("Mac");
const EDITING = "a c v x z y insert backspace delete arrowleft arrowright arrowup arrowdown home end".split(" ");
/** With Ctrl and Shift these open the browser's developer tools and its settings. */
const NOT_WITH_SHIFT = ["c", "delete"];

/** A chord that the browser would take for itself. */
export function isBrowsers(event: KeyboardEvent): boolean {
  if (event.isComposing || event.getModifierState("AltGraph")) return false;
  const key = latinKey(event);
  if (key === "f4" && event.altKey) return false; // closes any window
  if (key === "f10" && event.shiftKey) return false; // asks the page for a context menu
  if (/^(f\d+|browser\w+)$/.test(key)) return true;
  if (MAC && !event.metaKey) return false; // there Ctrl and Alt edit text
  if (event.ctrlKey || event.metaKey) return !EDITING.includes(key) || (event.shiftKey && NOT_WITH_SHIFT.includes(key));
  if (event.altKey && event.shiftKey && /^[a-z]$/.test(key)) return true;
  return event.altKey ? /^(arrowleft|arrowright|home)$/.test(key) : event.shiftKey && key === "escape";
}

export function modifiersOf({ ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent | MouseEvent): Modifiers {
  return { control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey };
}

export function chordOf(event: KeyboardEvent): Chord {
  return { key: event.key, code: event.code, ...modifiersOf(event) };
}

function textOf(event: KeyboardEvent): string {
  if (event.key === "Enter") return "\r";
  const chord = event.ctrlKey || event.metaKey || (event.altKey && !MAC);
  return [...event.key].length === 1 && (!chord || event.getModifierState("AltGraph")) ? event.key : "";
}

export function strokeOf(event: KeyboardEvent): KeyStroke {
  const { repeat, keyCode, location } = event;
  return {
    ...chordOf(event),
    type: event.type === "keyup" ? "up" : "down",
    repeat,
    keyCode,
    location,
    text: textOf(event),
  };
}

/** An input method, or a dead key, is making a character of it. */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229 || event.key === "Dead";
}
