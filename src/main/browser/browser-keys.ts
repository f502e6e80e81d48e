// Turns a key combination that the agent names, such as "Control+A", into the events a keyboard would send.
import { MAC_COMMANDS } from "desktop-shell";

/** In the order in which they go down. */
const MODIFIER_ORDER = ["Shift", "Control", "Alt", "Meta"] as const;
/**
 * Derived from the list, so a modifier added there must also get an entry in `BITS` and
 * `MODIFIER_KEYS` to compile.
 */
type Modifier = (typeof MODIFIER_ORDER)[number];

export interface KeyChord {
  /** In the order in which the text names them. */
  readonly modifiers: readonly Modifier[];
  /** A named key, or one character. */
  readonly key: string;
}

/** The parameters of the debugger's `Input.dispatchKeyEvent`. */
export interface KeyEvent {
  readonly type: "rawKeyDown" | "keyDown" | "keyUp";
  readonly key: string;
  readonly code: string;
  readonly windowsVirtualKeyCode: number;
  /**
   * A sum of `BITS`: Control and Shift together are 10.
   */
  readonly modifiers: number;
  readonly text?: string;
  readonly commands?: readonly string[];
}

/**
 * `text` is what the key types, undefined when it types nothing. A character with no known key has
 * an empty `code` and `keyCode` 0.
 */
interface KeyFacts {
  readonly code: string;
  readonly keyCode: number;
  readonly text: string | undefined;
}

/**
 * Names are in lower case because `parseKeys` lowers them before the lookup. ControlOrMeta is
 * absent, as its meaning depends on the platform.
 */
const MODIFIERS = new Map<string, Modifier>([
  ["alt", "Alt"],
  ["option", "Alt"],
  ["control", "Control"],
  ["ctrl", "Control"],
  ["meta", "Meta"],
  ["cmd", "Meta"],
  ["command", "Meta"],
  ["shift", "Shift"],
]);
const BITS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 } as const;
const MODIFIER_KEYS = { Alt: 18, Control: 17, Meta: 91, Shift: 16 } as const;

/**
 * The spelling matters: `parseKeys` returns it and `keyFacts` sends it as the `code`. F1 is 112
 * and F12 is 112 + 11 = 123.
 */
const NAMED = new Map<string, number>([
  ...Object.entries({ Enter: 13, Escape: 27, Tab: 9, Backspace: 8, Delete: 46, Insert: 45, Space: 32 }),
  ...Object.entries({ ArrowUp: 38, ArrowDown: 40, ArrowLeft: 37, ArrowRight: 39 }),
  ...Object.entries({ Home: 36, End: 35, PageUp: 33, PageDown: 34 }),
  ...Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index] as const),
]);
const NAMED_TEXT: Readonly<Record<string, string>> = { Enter: "\r", Space: " " };

/** Reads modifiers and one key joined by "+". Fails with a sentence for the model. */
export function parseKeys(text: string, platform: NodeJS.Platform): KeyChord {
  const parts = chordParts(text);
  const modifiers = parts.slice(0, -1).map((part) => {
    const name = part.trim().toLowerCase();
    // Must come before the map lookup, which would refuse it.
    if (name === "controlormeta") return platform === "darwin" ? "Meta" : "Control";
    const modifier = MODIFIERS.get(name);
    if (modifier) return modifier;
    throw new Error(`"${part}" in "${text}" is not a modifier: use Control, Shift, Alt, Meta or ControlOrMeta.`);
  });
  // Trimming leaves nothing of a blank, so the space bar has to be asked for as "Space".
  const last = (parts.at(-1) ?? "").trim();
  const named = [...NAMED.keys()].find((name) => name.toLowerCase() === last.toLowerCase());
  // Spreading counts code points, so "😀" is one character although its `length` is 2.
  if (!named && [...last].length !== 1)
    throw new Error(
      `"${last}" is not a key: name one such as Enter, Escape, Tab, Backspace, ArrowDown, PageUp or F5, or give one character.`,
    );
  // Aliases are resolved by now, so the set makes one modifier of Control+Ctrl.
  return { modifiers: [...new Set(modifiers)], key: named ?? last };
}

export function chordText({ modifiers, key }: KeyChord): string {
  return [...modifiers, key].join("+");
}

/** The events that press the chord and let it go, in the order in which to send them. */
export function keyEvents(chord: KeyChord, platform: NodeJS.Platform): KeyEvent[] {
  // Puts the modifiers into pressing order, whatever order the text had: Control+Shift goes down
  // as Shift, then Control.
  const held = MODIFIER_ORDER.filter((modifier) => chord.modifiers.includes(modifier));
  const facts = keyFacts(chord.key, held.includes("Shift"));
  // A key types only when nothing but Shift is held, which includes no modifier at all.
  // Control+Enter therefore has no text.
  const text = held.every((modifier) => modifier === "Shift") ? facts.text : undefined;
  const named = NAMED.has(chord.key);
  const plain = held.includes("Shift") ? chord.key.toUpperCase() : chord.key.toLowerCase();
  // Without text the letter's case follows Shift alone, so Control+A sends "a" and Meta+Shift+Z
  // sends "Z".
  const value = named ? chord.key.replace("Space", " ") : (text ?? plain);
  const key = { key: value, code: facts.code, windowsVirtualKeyCode: facts.keyCode, modifiers: bitsOf(held) };
  // The table is asked for modifiers in pressing order and an unnamed key in lower case:
  // cmd+Shift+Z looks up `Shift+Meta+z` and finds redo. Off the Mac, or without an entry, the
  // value is falsy and adds no `commands`.
  const command = platform === "darwin" && MAC_COMMANDS[[...held, named ? chord.key : value.toLowerCase()].join("+")];
  // `stillHeld` counts how many of `held` are down once this event has happened.
  const modifierEvent = (type: KeyEvent["type"], modifier: Modifier, stillHeld: number): KeyEvent => ({
    type,
    key: modifier,
    code: `${modifier}Left`,
    windowsVirtualKeyCode: MODIFIER_KEYS[modifier],
    modifiers: bitsOf(held.slice(0, stillHeld)),
  });
  // A press counts the modifier itself (index + 1) and a release does not (index). The main key
  // carries all bits both times, as its modifiers surround it.
  return [
    ...held.map((modifier, index) => modifierEvent("rawKeyDown", modifier, index + 1)),
    { ...key, ...(text ? { type: "keyDown", text } : { type: "rawKeyDown" }), ...(command && { commands: [command] }) },
    { ...key, type: "keyUp" },
    ...held.map((modifier, index) => modifierEvent("keyUp", modifier, index)).reverse(),
  ];
}

function chordParts(text: string): string[] {
  if (text === "+") return ["+"];
  // A final "+" after a separator is the key itself: "ctrl++" becomes "ctrl" and "+". A plain
  // split would leave an empty key.
  return text.endsWith("++") ? [...text.slice(0, -2).split("+"), "+"] : text.split("+");
}

function keyFacts(key: string, shift: boolean): KeyFacts {
  const keyCode = NAMED.get(key);
  if (keyCode !== undefined) return { code: key, keyCode, text: NAMED_TEXT[key] };
  const upper = key.toUpperCase();
  // The key code is that of the capital, 65 for both "a" and "A", but the text keeps the case
  // given unless Shift is held.
  if (/^[a-zA-Z]$/.test(key)) return { code: `Key${upper}`, keyCode: upper.charCodeAt(0), text: shift ? upper : key };
  if (/^\d$/.test(key)) return { code: `Digit${key}`, keyCode: key.charCodeAt(0), text: key };
  return { code: "", keyCode: 0, text: key };
}

/**
 * An empty list gives 0.
 */
function bitsOf(modifiers: readonly Modifier[]): number {
  return modifiers.reduce((bits, modifier) => bits | BITS[modifier], 0);
}
