// Drives a shell from a test in the same process: its pages, its own menus and dialogs, and the desktop around it.
import { DesktopShell } from "../shell";
import type { AppWindow, MenuItem, Rect, Shell } from "../types";
import { ShellWindow } from "../windows";
import { PageDriver } from "./page-driver";
import { insist } from "./patience";
import { viewSubject, windowSubject } from "./subjects";

export { withEnginePolicy } from "../serving/policies";
export { startFeed } from "./feed";
export type { Modifier } from "./keyboard";
export type { ClickOptions, Spot } from "./page-driver";
export { type Display, installed, startDisplay } from "./system";
export type { Target } from "./target";
export type { PageDriver };

export interface ShellDriver {
  page(window: AppWindow): PageDriver;
  /** The same for the menus and dialogs that the shell draws there; null: in the window of a dialog that had none. */
  overlay(window: AppWindow | null): Promise<PageDriver>;
  /** Listens to every window that opens from now on. Gives the function that tells their errors, of closed ones too. */
  collectErrors(): () => Promise<string[]>;
  /**
   * A driver of the site in the view that the window shows, once it shows one; "tools": for the developer tools.
   * Keys and clicks go through the window, as the user's do.
   */
  view(window: AppWindow, which?: "site" | "tools"): Promise<PageDriver>;
  /** The bounds of the views that the window shows now, sites first. */
  viewBounds(window: AppWindow): Rect[];
  /** The open ones, oldest first. */
  auxiliaryWindows(): AppWindow[];
  /** The labels of the open popup. */
  menus(window: AppWindow): Promise<string[]>;
  /** Clicks an item of the open popup, else of one of the menu bar's menus. */
  choose(window: AppWindow, label: string): Promise<void>;
  /** Answers the next dialog: with a path (agreeing to replace a file), a button's number, or null to cancel. */
  answer(window: AppWindow | null, value: string | number | null): Promise<void>;
  trayItems(): readonly MenuItem[];
  /** An item of the tray's menu, or the icon itself. */
  clickTray(label?: string): void;
  clipboardText(): Promise<string>;
  /** This and the next three: what was asked of the desktop while there is no display. */
  notices(): { title: string; body: string; click(): void }[];
  openedAddresses(): string[];
  openedPaths(): string[];
  revealedPaths(): string[];
}

function driverOf(window: AppWindow, layer: "page" | "shell"): PageDriver {
  if (!(window instanceof ShellWindow)) throw new Error("Only a window of the shell can be driven.");
  return new PageDriver(windowSubject(window, layer));
}

function collectErrors(windowList: DesktopShell["windowList"]): () => Promise<string[]> {
  const loaded = new Set<ShellWindow>();
  // A window may close, or lose its engine, before it could be listened to.
  const heardFrom = (window: ShellWindow) =>
    windowSubject(window, "page")
      .inspector()
      .then(
        ({ errors }) => errors,
        () => [],
      );
  windowList.on("created", (window) => {
    window.page.on("loaded", () => {
      loaded.add(window);
      void heardFrom(window);
    });
  });
  const errorsOf = (window: ShellWindow) =>
    driverOf(window, "page")
      .errors()
      .catch(() => heardFrom(window));
  return async () => (await Promise.all([...loaded].map(errorsOf))).flat();
}

/** The items that lead to the one with that label, itself last. */
function wayTo(items: readonly MenuItem[], label: string): MenuItem[] {
  for (const item of items) {
    if (item.label === label) return [item];
    const rest = wayTo(item.submenu ?? [], label);
    if (rest.length > 0) return [item, ...rest];
  }
  return [];
}

async function answerDialog(overlay: PageDriver, value: string | number | null): Promise<void> {
  await overlay.see("dialog.dialog");
  // The next dialog may open the moment this one has closed.
  const id = await overlay.evaluate<string>(`shellRoot().querySelector("dialog.dialog").id`);
  if (value === null) await overlay.press("Escape");
  else if (typeof value === "number") await overlay.click({ selector: `#${id} footer button`, nth: value });
  else {
    await overlay.fill({ selector: `#${id} input.path, #${id} input.name`, nth: -1 }, value);
    await overlay.click(`#${id} .accept`);
  }
  await insist(`The dialog did not take ${JSON.stringify(value)}`, async () => {
    const look = (selector: string) => overlay.texts(selector).catch(() => []); // its window may close with it
    if ((await look(`#${id}`)).length === 0) return;
    if ((await look(".replacing")).length > 0) await overlay.click(".replacing button:last-child");
    throw new Error((await look(`#${id} .problem`))[0] ?? "it stays open.");
  });
}

export function driveShell(shell: Shell): ShellDriver {
  if (!(shell instanceof DesktopShell)) throw new Error("Only what `createShell` gave can be driven.");
  const { desktop, windowList } = shell;

  const ownWindow = () =>
    insist("Waited for a dialog in a window of its own", async () => {
      const all = [...windowList.all, ...(shell.asking?.windowList.all ?? [])];
      const window = all.find((one) => !one.options.auxiliary && !shell.windows().includes(one));
      if (!window) throw new Error("none has opened.");
      return window;
    });
  const overlay: ShellDriver["overlay"] = async (window) => driverOf(window ?? (await ownWindow()), "shell");
  const viewsIn = (window: AppWindow) => [...shell.browsing.views].filter((view) => view.window === window);
  const trayItems = () => [...desktop.trays].at(-1)?.items ?? [];

  return {
    page: (window) => driverOf(window, "page"),
    overlay,
    view: (window, which = "site") =>
      insist(`Waited for a view of the ${which}`, async () => {
        const view = viewsIn(window).find(({ page }) => page.tab && page.showsTools === (which === "tools"));
        if (!view?.window) throw new Error("the window shows none.");
        // The page around it may still move it: it has its place once that page stands still.
        await driverOf(view.window, "page").settle();
        await view.window.page.world.evaluate("0");
        return new PageDriver(viewSubject(view, view.window));
      }),
    viewBounds: (window) =>
      viewsIn(window)
        .sort((a, b) => Number(a.page.showsTools) - Number(b.page.showsTools))
        .map(({ bounds }) => bounds),
    auxiliaryWindows: () => [...windowList.all].filter(({ options }) => options.auxiliary),
    collectErrors: () => collectErrors(windowList),
    async menus(window) {
      const driver = await overlay(window);
      await driver.see("[role=menu]");
      return driver.texts("[role=menu] .label");
    },
    async choose(window, label) {
      const driver = await overlay(window);
      const open = (await driver.texts("[role=menu]")).length > 0;
      const above =
        open || !(await driver.texts("[role=menubar]")).length ? [] : wayTo(shell.menu ?? [], label).slice(0, -1);
      for (const step of [...above.map((item) => item.label ?? ""), label])
        await driver.click({ selector: "[role^=menuitem]", label: step, nth: -1 });
    },
    answer: async (window, value) => answerDialog(await overlay(window), value),
    trayItems,
    clickTray(label) {
      const tray = [...desktop.trays].at(-1);
      if (!tray) throw new Error("There is no tray icon.");
      if (label === undefined) return tray.activate();
      const item = wayTo(tray.items, label).at(-1);
      if (!item)
        throw new Error(`The tray has no "${label}", only: ${tray.items.map((one) => one.label ?? "-").join(" | ")}`);
      shell.menus.run(item, shell.focusedWindow());
    },
    clipboardText: () => shell.clipboard.readText(),
    notices: () => [...desktop.unseen.notices],
    openedAddresses: () => [...desktop.unseen.addresses],
    openedPaths: () => [...desktop.unseen.paths],
    revealedPaths: () => [...desktop.unseen.revealed],
  };
}
