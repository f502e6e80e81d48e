import { DesktopShell } from "./shell";
import type { Shell, ShellOptions } from "./types";

export { MAC_COMMANDS } from "./mac-commands";
export { DEFAULT_TEXTS, type ShellTexts } from "./texts";
export type * from "./types";

/** Makes the app's shell. Made once for each start. Nothing runs until `takeLock` or `ready` is called. */
export function createShell(options: ShellOptions): Shell {
  return new DesktopShell(options);
}
