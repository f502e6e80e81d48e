/*
 * Runs isBrowsersChord over a table of chords for both command keys, so the rules for either
 * keyboard are checked on one machine.
 */
import { expect, test } from "vitest";
import type { CommandKey } from "../accelerators";
import type { Chord } from "../world-messages";
import { isBrowsersChord } from "./chords";

// Ctrl+Y edits where Control is the command key, hence false; Cmd+Y does not, hence true.
test.each<[CommandKey, Partial<Chord>, boolean]>([
  ["control", { key: "t", control: true }, true],
  ["control", { key: "y", control: true }, false],
  ["control", { key: "F4", alt: true }, false],
  ["meta", { key: "t", meta: true }, true],
  ["meta", { key: "y", meta: true }, true], // shows the history
  ["meta", { key: "a", control: true }, false],
  ["meta", { key: "m", meta: true }, false],
  ["meta", { key: "˙", code: "KeyH", alt: true, meta: true }, false],
  ["meta", { key: "f", control: true, meta: true }, false],
])("where %s is the command key, %j is the browser's: %s", (commandKey, pressed, expected) => {
  // Spread last, so that a row's few fields override the unpressed defaults.
  const chord = { key: "", code: "", control: false, shift: false, alt: false, meta: false, ...pressed };
  expect(isBrowsersChord(chord, commandKey)).toBe(expected);
});
