// What stands before any service: the store, the language, the theme, the windows and their menu.
import { join } from "node:path";
import { MAKER, type Maker } from "@tolvan-ai/base";
import { getAgentDir } from "@tolvan-ai/cli";
import type { Page, Shell } from "desktop-shell";
import { type Language, type Translate, translate } from "../../shared/strings";
import type { DataPlace } from "../frame/data-location";
import { resolveLanguage } from "../frame/language";
import { buildMenu } from "../frame/menu";
import { shellTexts } from "../frame/shell-texts";
import { DesktopStore } from "../frame/store";
import { Windows } from "../frame/windows";
import { type StartOptions, type System, systemOf } from "./system";

const STATE_FILE = "desktop-state.json";

export interface Frame {
  readonly shell: Shell;
  readonly system: System;
  readonly store: DesktopStore;
  readonly windows: Windows;
  readonly agentDir: string;
  readonly maker: Maker;
  readonly data: DataPlace;
  /** Follows the interface language. */
  readonly t: Translate;
  language(): Language;
  /** Resolves the language again from its setting and relabels the menu. */
  applyLanguage(): void;
}

export function createFrame(shell: Shell, data: DataPlace, { bridge, maker = MAKER }: StartOptions): Frame {
  const system = systemOf(shell);
  const store = openStore(shell.dataFolder);
  const windows = new Windows({ shell, store, bridge });
  let language: Language = "en";

  function applyLanguage(): void {
    language = resolveLanguage(store.settings.language, shell.languages());
    shell.texts = shellTexts(language);
    const site = maker.site?.[language];
    shell.menu = buildMenu(language, shell.facts, {
      newWindow: () => windows.openMainWindow(),
      settings: (page) => windows.showMainWindow({ kind: "settings", page }),
      sendCommand: (command, window) => windows.sendCommand(command, window),
      openWebsite: site ? () => system.openIfWeb(site) : undefined,
    });
  }

  applyLanguage();
  shell.theme.source = store.settings.appearance;
  shell.on("page-created", (page) => guardNavigation(page, shell.appPrefix, system));
  shell.on("no-window-left", () => {
    // On Windows there is no tray, and no dock as on macOS.
    if (shell.facts.platform === "win32" || store.settings.closeLastWindow === "quit") shell.quit();
    // Not every desktop has a tray, and the terminal that started the app would only seem to hang.
    else console.log("Tolvan keeps running without a window: start it again to get one back, or press Ctrl+C to quit.");
  });

  return {
    shell,
    system,
    store,
    windows,
    agentDir: getAgentDir(),
    maker,
    data,
    t: (key, values) => translate(language, key, values),
    language: () => language,
    applyLanguage,
  };
}

function openStore(dataFolder: string): DesktopStore {
  const store = DesktopStore.open(join(dataFolder, STATE_FILE));
  const { opening } = store;
  if (opening.kind === "newer")
    console.warn(`${STATE_FILE} is from a newer Tolvan (version ${opening.version}); not saving to it.`);
  if (opening.kind === "invalid") console.warn(`${STATE_FILE} could not be read; moved it to ${opening.movedTo}.`);
  return store;
}

/** A page never leaves the app's own addresses; links to the web open in the user's browser. */
function guardNavigation(page: Page, appPrefix: string, system: System): void {
  page.on("new-window", ({ address }) => {
    if (!address.startsWith(appPrefix)) system.openIfWeb(address);
  });
  page.on("navigation", (navigation) => {
    if (navigation.address.startsWith(appPrefix)) return;
    navigation.refuse();
    system.openIfWeb(navigation.address);
  });
}
