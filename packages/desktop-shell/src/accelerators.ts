// Accelerators such as "CmdOrCtrl+Shift+N": which chord they mean, and how they are printed.
import type { Chord } from "./world-messages";

export type CommandKey = "control" | "meta";
type Accelerator = Omit<Chord, "code">;

const ALIASES: Readonly<Record<string, string>> = {
  Plus: "+",
  Space: " ",
  Esc: "Escape",
  Return: "Enter",
  Left: "ArrowLeft",
  Right: "ArrowRight",
  Up: "ArrowUp",
  Down: "ArrowDown",
};

function parse(accelerator: string, commandKey: CommandKey): Accelerator {
  const names = accelerator.split("+");
  const key = names.pop() ?? "";
  const held = (role: CommandKey, ...own: string[]) =>
    names.some((name) => own.includes(name) || (name === "CmdOrCtrl" && role === commandKey));
  return {
    key: ALIASES[key] ?? key,
    control: held("control", "Ctrl", "Control"),
    meta: held("meta", "Cmd", "Meta"),
    shift: names.includes("Shift"),
    alt: names.includes("Alt"),
  };
}

/** The key as a Latin layout has it: with a Cyrillic one, Ctrl+N must still be Ctrl+N. */
export function latinKey({ key, code }: Pick<Chord, "key" | "code">): string {
  const place = /^(?:Key|Digit)(.)$/.exec(code)?.[1];
  return (place && /[^ -~]/.test(key) ? place : key).toLowerCase();
}

export function matches(accelerator: string, chord: Chord, commandKey: CommandKey): boolean {
  const wanted = parse(accelerator, commandKey);
  if (wanted.control !== chord.control || wanted.meta !== chord.meta || wanted.alt !== chord.alt) return false;
  // "+" takes Shift on some layouts and not on others, and "=" shares its key on most.
  if (wanted.key === "+") return chord.key === "+" || chord.key === "=";
  return wanted.shift === chord.shift && wanted.key.toLowerCase() === latinKey(chord);
}

export function printed(accelerator: string, commandKey: CommandKey): string {
  const { key, control, meta, shift, alt } = parse(accelerator, commandKey);
  const mac = commandKey === "meta";
  const name = key === " " ? "Space" : key.replace("Arrow", "");
  return [meta && (mac ? "⌘" : "Super"), control && "Ctrl", alt && (mac ? "⌥" : "Alt"), shift && "Shift", name]
    .filter(Boolean)
    .join(" ");
}
