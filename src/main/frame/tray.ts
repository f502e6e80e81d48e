// The icon in the system tray and its menu.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { MenuItem, Shell, Tray } from "desktop-shell";
import { hasLineAbove, type TrayEntry, trayLabel } from "../../shared/app-shell";
import type { Translate } from "../../shared/strings";

export interface TrayActions {
  openSession(sessionId: string): void;
  newSession(): void;
  open(): void;
  pauseGoals(): void;
  quit(): void;
}

export function createSystemTray(shell: Shell, onClick: () => void): Tray {
  const icon = (size: number) => readFileSync(join(shell.facts.resourcesFolder, "icons", `tray-${size}.png`));
  const mac = shell.facts.platform === "darwin";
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
      return { click: actions.pauseGoals, enabled: entry.goals > 0 };
    case "quit":
      return { click: actions.quit };
    default:
      return { enabled: false };
  }
}
