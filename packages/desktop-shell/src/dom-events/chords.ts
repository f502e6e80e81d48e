// Which of the user's chords the browser or the system would take for itself. Without the DOM, so that the keys of other
// systems can be tried too.
import { type CommandKey, latinKey, matches } from "../accelerators";
import type { Chord } from "../world-messages";

const EDITING = "a c v x z insert backspace delete arrowleft arrowright arrowup arrowdown home end".split(" ");
/** With Ctrl and Shift these open the browser's developer tools and its settings. */
const NOT_WITH_SHIFT = ["c", "delete"];

/** They close, hide or fill the screen with a window, or open the picker of signs. Nobody else is to keep them. */
const SYSTEMS: Readonly<Record<CommandKey, readonly string[]>> = {
  control: ["Alt+F4"],
  meta: ["Cmd+M", "Cmd+H", "Alt+Cmd+H", "Ctrl+Cmd+F", "Ctrl+Cmd+Space"],
};

export function isSystemsChord(chord: Chord, commandKey: CommandKey): boolean {
  return SYSTEMS[commandKey].some((accelerator) => matches(accelerator, chord, commandKey));
}

export function isBrowsersChord(chord: Chord, commandKey: CommandKey): boolean {
  if (isSystemsChord(chord, commandKey)) return false;
  const { control, shift, alt, meta } = chord;
  const mac = commandKey === "meta";
  const key = latinKey(chord);
  if (key === "f10" && shift) return false; // asks the page for a context menu
  if (/^(f\d+|browser\w+)$/.test(key)) return true;
  if (mac && !meta) return false; // there Ctrl and Alt edit text
  const edits = EDITING.includes(key) || (key === "y" && !mac);
  if (control || meta) return !edits || (shift && NOT_WITH_SHIFT.includes(key));
  if (alt && shift && /^[a-z]$/.test(key)) return true;
  return alt ? /^(arrowleft|arrowright|home)$/.test(key) : shift && key === "escape";
}
