// The application menu.
import type { AppWindow, MenuItem, MenuRole } from "desktop-shell";
import { type Language, type StringKey, translate } from "../../shared/strings";
import type { WindowCommand } from "../../shared/window";

export interface MenuActions {
  newWindow(): void;
  settings(page: "general" | "about" | "report"): void;
  sendCommand(command: WindowCommand, window: AppWindow): void;
  /** Absent while there is no web site. */
  readonly openWebsite: (() => void) | undefined;
}

const SEPARATOR: MenuItem = { separator: true };

/**
 * Meant to be spread into a list, where an empty array leaves no gap. The items are arguments, so
 * they are built even when `applies` is false.
 */
function only(applies: boolean, ...items: MenuItem[]): MenuItem[] {
  return applies ? items : [];
}

/**
 * Labels are translated while the menu is built, so another language needs a new menu. The
 * platform decides where settings, about and quit go: into the app menu on "darwin", else into
 * File and Help.
 */
export function buildMenu(
  language: Language,
  { platform, installed }: { readonly platform: string; readonly installed: boolean },
  actions: MenuActions,
): MenuItem[] {
  const mac = platform === "darwin";
  const label = (key: StringKey) => translate(language, key);
  const role = (role: MenuRole, key: StringKey): MenuItem => ({ role, label: label(key) });
  const action = (key: StringKey, click: NonNullable<MenuItem["click"]>, accelerator?: string): MenuItem => ({
    label: label(key),
    click,
    ...(accelerator && { accelerator }),
  });
  // Goes to the window that the click came with; with no window the click does nothing.
  const command = (key: StringKey, kind: "new-session" | "search" | "import", accelerator?: string) =>
    action(key, (window) => window && actions.sendCommand({ kind }, window), accelerator);
  // One item for two places: the app menu, which is shown only on a Mac, and File, which takes it
  // only elsewhere. So a menu bar has it once.
  const settings = action("menu.settings", () => actions.settings("general"), "CmdOrCtrl+,");

  const app = [
    action("menu.app.about", () => actions.settings("about")),
    SEPARATOR,
    settings,
    SEPARATOR,
    role("hide", "menu.app.hide"),
    role("hide-others", "menu.app.hideOthers"),
    role("show-all", "menu.app.unhide"),
    SEPARATOR,
    role("quit", "menu.app.quit"),
  ];
  const file = [
    command("menu.file.newSession", "new-session", "CmdOrCtrl+N"),
    action("menu.file.newWindow", () => actions.newWindow(), "CmdOrCtrl+Shift+N"),
    SEPARATOR,
    command("menu.file.search", "search", "CmdOrCtrl+K"),
    command("menu.file.import", "import"),
    ...only(!mac, SEPARATOR, settings),
    SEPARATOR,
    role("close-window", "menu.file.closeWindow"),
    ...only(!mac, SEPARATOR, role("quit", "menu.file.exit")),
  ];
  const edit = [
    role("undo", "menu.edit.undo"),
    role("redo", "menu.edit.redo"),
    SEPARATOR,
    role("cut", "menu.edit.cut"),
    role("copy", "menu.edit.copy"),
    role("paste", "menu.edit.paste"),
    role("select-all", "menu.edit.selectAll"),
  ];
  const view = [
    ...only(!installed, role("reload", "menu.view.reload"), role("developer-tools", "menu.view.devTools"), SEPARATOR),
    role("actual-size", "menu.view.actualSize"),
    role("zoom-in", "menu.view.zoomIn"),
    role("zoom-out", "menu.view.zoomOut"),
    SEPARATOR,
    role("full-screen", "menu.view.fullScreen"),
  ];
  // The web site needs a conditional instead of `only`, which would build the item even with no
  // function to click.
  const help = [
    ...(actions.openWebsite ? [action("menu.help.website", actions.openWebsite)] : []),
    action("menu.help.report", () => actions.settings("report")),
    ...only(
      !mac,
      SEPARATOR,
      action("menu.help.about", () => actions.settings("about")),
    ),
  ];

  // `popupMenu` finds a menu by these ids. The app and window menus have none, so they cannot be
  // popped up that way.
  return [
    ...only(mac, { label: "Tolvan", submenu: app }),
    { id: "file", label: label("menu.file"), submenu: file },
    { id: "edit", label: label("menu.edit"), submenu: edit },
    { id: "view", label: label("menu.view"), submenu: view },
    ...only(mac, role("window-menu", "menu.window")),
    { id: "help", label: label("menu.help"), submenu: help },
  ];
}

/**
 * Opens one menu of the bar by itself at a point in the window. Fractions are rounded, so 10.6
 * becomes 11.
 */
export function popupMenu(menu: readonly MenuItem[], id: string, window: AppWindow, x: number, y: number): void {
  const submenu = menu.find((item) => item.id === id)?.submenu;
  // Also reached when the id exists but its item has no submenu.
  if (!submenu) throw new Error(`The application menu has no "${id}" menu.`);
  window.popup(submenu, { x: Math.round(x), y: Math.round(y) });
}
