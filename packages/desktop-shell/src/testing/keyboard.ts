// The key events of a US keyboard.

export type Modifier = "Alt" | "Control" | "Meta" | "Shift";

export interface KeyEvent {
  readonly type: "keyDown" | "rawKeyDown" | "keyUp";
  readonly key: string;
  readonly code: string;
  readonly windowsVirtualKeyCode: number;
  readonly modifiers: number;
  readonly text?: string;
}

/**
 * A chord's modifiers are these bits joined with OR, so Control and Shift together give 2 | 8 =
 * 10. The names in this table are also what `isModifier` accepts.
 */
const BITS: Readonly<Record<Modifier, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

const ALIASES: Readonly<Record<string, string>> = {
  Ctrl: "Control",
  Cmd: "Meta",
  CmdOrCtrl: process.platform === "darwin" ? "Meta" : "Control",
  Esc: "Escape",
  Space: " ",
  Plus: "+",
  Left: "ArrowLeft",
  Right: "ArrowRight",
  Up: "ArrowUp",
  Down: "ArrowDown",
  "\n": "Enter",
  "\t": "Tab",
};

/**
 * Looked up before `TYPING`. The last line adds F1 to F12 as 112 to 123. Apart from Enter, a key
 * found here is sent without text.
 */
const NAMED: Readonly<Record<string, number>> = {
  Backspace: 8,
  Tab: 9,
  Enter: 13,
  Shift: 16,
  Control: 17,
  Alt: 18,
  Escape: 27,
  PageUp: 33,
  PageDown: 34,
  End: 35,
  Home: 36,
  ArrowLeft: 37,
  ArrowUp: 38,
  ArrowRight: 39,
  ArrowDown: 40,
  Insert: 45,
  Delete: 46,
  Meta: 91,
  ContextMenu: 93,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
};

/** What a key types without and with Shift, its code and its number. */
const TYPING: readonly (readonly [string, string, number])[] = [
  ...[..."ABCDEFGHIJKLMNOPQRSTUVWXYZ"].map((big) => [big.toLowerCase() + big, `Key${big}`, big.charCodeAt(0)] as const),
  ...[...")!@#$%^&*("].map((sign, digit) => [`${digit}${sign}`, `Digit${digit}`, 48 + digit] as const),
  ["  ", "Space", 32],
  [";:", "Semicolon", 186],
  ["=+", "Equal", 187],
  [",<", "Comma", 188],
  ["-_", "Minus", 189],
  [".>", "Period", 190],
  ["/?", "Slash", 191],
  ["`~", "Backquote", 192],
  ["[{", "BracketLeft", 219],
  ["\\|", "Backslash", 220],
  ["]}", "BracketRight", 221],
  ["'\"", "Quote", 222],
];

const isModifier = (name: string): name is Modifier => Object.hasOwn(BITS, name);

export function modifierBits(held: readonly Modifier[]): number {
  return held.reduce((bits, name) => bits | BITS[name], 0);
}

function keyOf(name: string, held: number): Omit<KeyEvent, "type"> {
  const number = NAMED[name];
  if (number !== undefined) {
    const code = isModifier(name) ? `${name}Left` : name;
    return { key: name, code, windowsVirtualKeyCode: number, modifiers: held };
  }
  if ([...name].length !== 1) throw new Error(`There is no key "${name}".`);
  // A character that no US key types, such as "é", gets the defaults: an empty code, number 0 and
  // itself as the key.
  const [signs = name + name, code = "", windowsVirtualKeyCode = 0] =
    TYPING.find(([both]) => both.includes(name)) ?? [];
  // In "Control+K" the capital is only how the key is written.
  const asWritten = code.startsWith("Key") && held !== 0;
  // "A" alone counts as shifted, because `signs` is "aA" and starts with another sign: key "A",
  // modifiers 8. In "Control+K" something is held, so the key is "k" with modifiers 2. That
  // exception is for letters: the plus of "Control++" still brings Shift, 2 | 8 = 10.
  const shifted = (held & BITS.Shift) !== 0 || (!asWritten && code !== "" && signs[0] !== name);
  const key = code === "" ? name : signs.charAt(shifted ? 1 : 0);
  return { key, code, windowsVirtualKeyCode, modifiers: held | (shifted ? BITS.Shift : 0) };
}

/**
 * The key events of a chord. For "a", "Enter", "Control+Shift+K" or "Control++": the modifiers go down, the key is
 * struck, they come up.
 */
export function chordEvents(chord: string): KeyEvent[] {
  // A plus separates unless it starts the chord or follows another plus: "Control++" gives
  // "Control" and "+".
  const names = chord.split(/(?<!^|\+)\+/).map((name) => ALIASES[name] ?? name);
  const downs: KeyEvent[] = [];
  const ups: KeyEvent[] = [];
  let held = 0;
  for (const [index, name] of names.entries()) {
    if (index < names.length - 1 && !isModifier(name)) throw new Error(`"${name}" in "${chord}" is no modifier.`);
    // Built before the name's own bit joins `held`, so a modifier's release does not report itself
    // as held. Putting each in front reverses the order: "Control+Shift+K" comes up as K with 10,
    // Shift with 2, Control with 0.
    ups.unshift({ type: "keyUp", ...keyOf(name, held) });
    if (isModifier(name)) held |= BITS[name];
    const key = keyOf(name, held);
    const typed = key.key === "Enter" ? "\r" : key.key;
    // With more than Shift held there is no text, or a shortcut would also type its letter. Enter
    // passes because "\r" is not in `NAMED`.
    const types = NAMED[typed] === undefined && (held & ~BITS.Shift) === 0;
    downs.push(types ? { type: "keyDown", text: typed, ...key } : { type: "rawKeyDown", ...key });
  }
  return [...downs, ...ups];
}
