// Key and mouse events as plain data.
import type { Chord, KeyStroke, Modifiers } from "../world-messages";
import { isBrowsersChord, isSystemsChord } from "./chords";

const COMMAND_KEY = navigator.platform.startsWith("Mac") ? "meta" : "control";

/** A chord that the browser would take for itself. */
export function isBrowsers(event: KeyboardEvent): boolean {
  return !event.isComposing && !event.getModifierState("AltGraph") && isBrowsersChord(chordOf(event), COMMAND_KEY);
}

/** A chord that no page may keep from the system. */
export function isSystems(event: KeyboardEvent): boolean {
  return isSystemsChord(chordOf(event), COMMAND_KEY);
}

export function modifiersOf({ ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent | MouseEvent): Modifiers {
  return { control: ctrlKey, shift: shiftKey, alt: altKey, meta: metaKey };
}

export function chordOf(event: KeyboardEvent): Chord {
  return { key: event.key, code: event.code, ...modifiersOf(event) };
}

function textOf(event: KeyboardEvent): string {
  if (event.key === "Enter") return "\r";
  const chord = event.ctrlKey || event.metaKey || (event.altKey && COMMAND_KEY === "control");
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
