// The icon in the system tray and its menu.
import type { MenuItem, Shell, Tray } from "desktop-shell";
import { hasLineAbove, type TrayEntry, trayLabel } from "../../shared/app-shell";
import type { Translate } from "../../shared/strings";

/**
 * All but openSession are handed to the menu items as bare functions, so an implementation must
 * not depend on `this`.
 */
export interface TrayActions {
  openSession(sessionId: string): void;
  newSession(): void;
  open(): void;
  pauseGoals(): void;
  quit(): void;
}

/** Gives the logo as a PNG image. */
type DrawLogo = (size: number, variant: "small" | "template") => Uint8Array;

/**
 * The logo is drawn at 16 and 32 pixels for scales 1 and 2, so it keeps one size on screen. The
 * template variant and `tinted` go together, both on macOS alone.
 */
export function createSystemTray(shell: Shell, drawLogo: DrawLogo, onClick: () => void): Tray {
  const mac = shell.facts.platform === "darwin";
  const icon = (size: number) => drawLogo(size, mac ? "template" : "small");
  return shell.createTray({
    images: [
      { scale: 1, png: icon(16) },
      { scale: 2, png: icon(32) },
    ],
    tinted: mac,
    tooltip: "Tolvan",
    // On macOS a click opens the menu.
    ...(!mac && { onClick }),
  });
}

/**
 * Keeps the order of the entries; flatMap lets one entry give two items, a separator and itself.
 * The first entry has no predecessor, so hasLineAbove gets undefined for it.
 */
export function trayTemplate(entries: readonly TrayEntry[], t: Translate, actions: TrayActions): MenuItem[] {
  return entries.flatMap((entry, index): MenuItem[] => {
    const item = { label: trayLabel(entry, t), ...entryAction(entry, actions) };
    return hasLineAbove(entry, entries[index - 1]) ? [{ separator: true }, item] : [item];
  });
}

function entryAction(entry: TrayEntry, actions: TrayActions): MenuItem {
  switch (entry.kind) {
    case "waiting":
      return { click: () => actions.openSession(entry.sessionId) };
    case "new-session":
      return { click: actions.newSession, accelerator: "CmdOrCtrl+N", shownOnly: true };
    case "open":
      return { click: actions.open };
    case "pause-goals":
      // With no goals to pause the item stays in the menu but is disabled.
      return { click: actions.pauseGoals, enabled: entry.goals > 0 };
    case "quit":
      return { click: actions.quit };
    default:
      // Entries of other kinds are plain lines of text: a label that cannot be clicked.
      return { enabled: false };
  }
}
