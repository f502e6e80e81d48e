// The application menu and popup menus: their bar, their keys, and what a chosen item does.
import { logAs } from "../failures";
import type { Platform } from "../platform";
import type { MenuItem, Point } from "../types";
import type { ShellWindow } from "../windows";
import { MENU_BAR_HEIGHT, type MenuEntry } from "../world-messages";
import { itemAt, itemFor, toEntries, usableItems } from "./entries";
import { playRole } from "./roles";

interface MenusOptions {
  readonly platform: Platform;
  readonly installed: boolean;
  quit(): void;
}

export class Menus {
  /**
   * The menu as the app handed it over, whereas `items` holds what is left of it after filtering.
   * Chords, the bar and its paths all go by `items`.
   */
  given: readonly MenuItem[] | null = null;
  private items: readonly MenuItem[] = [];

  constructor(private readonly options: MenusOptions) {}

  set(menu: readonly MenuItem[] | null): void {
    this.given = menu;
    this.items = usableItems(menu ?? []);
  }

  /** Makes the application menu's keys and bar work in a window. */
  serve(window: ShellWindow): void {
    const { world } = window.page;
    // Both listeners read `this.items` when an event comes, so a menu set later works in windows
    // that are already served.
    world.on("chord", ({ chord }) => this.run(itemFor(this.items, chord, this.options.platform.commandKey), window));
    world.on("bar-chosen", ({ path }) => this.run(itemAt(this.items, path), window));
  }

  barOf(window: ShellWindow): MenuEntry[] | null {
    const { drawsMenuBar, commandKey } = this.options.platform;
    // Null means no bar: the platform draws none here, the window did not ask for one, or no
    // usable item is left.
    return drawsMenuBar && window.options.menuBar && this.items.length > 0 ? toEntries(this.items, commandKey) : null;
  }

  /** The page reads it as `env(safe-area-inset-top)`. */
  insetsOf(window: ShellWindow): { top: number } {
    return { top: window.options.menuBar === "shown" && this.barOf(window) ? MENU_BAR_HEIGHT : 0 };
  }

  popup(window: ShellWindow, given: readonly MenuItem[], at: Point): void {
    // The same filtered list is drawn and later searched by `itemAt`. Looking in `given` would
    // shift the indices once an item had been dropped.
    const items = usableItems(given);
    if (items.length === 0) return;
    window.page.world
      .call("popup", toEntries(items, this.options.platform.commandKey), at)
      .then((path) => path && this.run(itemAt(items, path), window))
      .catch(logAs("Failed to show a menu"));
  }

  /**
   * Keys, the bar and popups all end here, so the checks for disabled items and for developer
   * tools in an installed app hold for each of them. A role comes before `click`; without a
   * window, a role other than "quit" falls through to `click`.
   */
  run(item: MenuItem | undefined, window: ShellWindow | null): void {
    if (!item || item.enabled === false) return;
    if (item.role === "developer-tools" && this.options.installed) return;
    try {
      if (item.role === "quit") this.options.quit();
      else if (item.role && window) playRole(item.role, window);
      else item.click?.(window);
    } catch (error) {
      logAs(`The menu item "${item.label ?? item.role}" failed`)(error);
    }
  }
}
