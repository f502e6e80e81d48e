// Keys on their way from a window's world, past the app's listeners, into a page.
import type { Session } from "./engine";
import type { KeyPress } from "./types";
import type { EditCommand, KeyStroke, Modifiers } from "./world-messages";

const ON_KEYPAD = 3;

export function modifierBits({ alt, control, meta, shift }: Modifiers): number {
  return Number(alt) + 2 * Number(control) + 4 * Number(meta) + 8 * Number(shift);
}

/** True when a listener has kept it from the page. */
export function isKept(stroke: KeyStroke, announce: (press: KeyPress) => void): boolean {
  const { type, repeat, key, code, shift, control, alt, meta } = stroke;
  let kept = false;
  const keep = () => {
    kept = true;
  };
  announce({ type, repeat, key, code, shift, control, alt, meta, keep });
  return kept;
}

/** The parameters of `Input.dispatchKeyEvent`. */
export function keyEvent(stroke: KeyStroke): object {
  const { type, key, code, keyCode, location, repeat, text } = stroke;
  const down = text ? { type: "keyDown", text } : { type: "rawKeyDown" };
  return {
    ...(type === "up" ? { type: "keyUp" } : down),
    key,
    code,
    ...(location === ON_KEYPAD ? { isKeypad: true } : { location }),
    windowsVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    modifiers: modifierBits(stroke),
  };
}

/** As a key without a name, so that the page gets the same events as from the user's own keys. */
export async function edit(session: Session, command: EditCommand): Promise<void> {
  await Promise.all([
    session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Unidentified", commands: [command] }),
    session.send("Input.dispatchKeyEvent", { type: "keyUp", key: "Unidentified" }),
  ]);
}
