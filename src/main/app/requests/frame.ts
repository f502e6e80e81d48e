// The frame's own requests: the app, its windows and the desktop settings.
import { join } from "node:path";
import { trayEntries } from "../../../shared/app-shell";
import { locationFor, writeDataLocation } from "../../frame/data-location";
import { popupMenu } from "../../frame/menu";
import type { RequestHandlers } from "../../frame/requests";
import type { DesktopState } from "../../frame/store";
import type { Services } from "../wiring";

/**
 * Answers for the app, its windows and drafts in one table and for the desktop settings in
 * another. Requests that act on the asking window get it as their second argument. A setting kept
 * in the store takes one path: `change` updates the store, applies the effect to the running app
 * and then publishes to the windows. The data folder and the start at login are kept outside the
 * store, so their handlers write and publish on their own.
 */
export function frameHandlers(services: Services) {
  const { shell, system, windows } = services;
  const { host } = services.sessions;
  return {
    "app.info": () => ({
      version: shell.facts.version,
      platform: shell.facts.platform,
      language: services.language(),
      onboarding: services.support.onboarding.due(),
    }),
    "app.menu": ({ menu, x, y }, window) => {
      if (shell.menu) popupMenu(shell.menu, menu, window, x, y);
    },
    "app.copy": ({ text }) => system.copy(text),
    "app.trayMenu": () => trayEntries(host.activity()),
    "window.new": () => void windows.openMainWindow(),
    "window.resume": (_, window) => services.recovery.resume(window),
    "drafts.keep": ({ draft }, window) => services.recovery.drafts.keep(window.page.id, draft),
    "drafts.editedPaths": ({ sessionId }) => services.recovery.drafts.editedPaths(sessionId),
    "drafts.takePanel": ({ sessionId }, window) => {
      const taken = services.recovery.drafts.takePanel(sessionId, window.page.id);
      for (const { draft, from } of taken) {
        // Drafts are kept under a page's id, so a number here names the page that held this one.
        // Its window is told that the draft has moved; it may be closed by now, hence the optional
        // call.
        const left = typeof from === "number" ? windows.streamsOf(from) : undefined;
        left?.commands.send({ kind: "taken", sessionId, path: draft.kind === "edits" ? draft.path : null });
      }
      return taken.map(({ draft }) => draft);
    },
    "workspace.pickFolder": (_, window) => system.dialogs.pickFolder(window),
    "servers.pickKey": (_, window) => system.dialogs.pickKeyFile(window, join(shell.folder("home"), ".ssh")),
    "panel.popOut": ({ sessionId }, window) => services.sessions.popOut(sessionId, window),
    "session.mention": ({ sessionId, text }) => {
      for (const window of shell.windows()) {
        // A panel window is passed over even when it follows the session. An unknown session is
        // followed by no window, so the request then does nothing.
        if (windows.isPanelWindow(window) || !host.find(sessionId)?.stream.follows(window.page.id)) continue;
        windows.sendCommand({ kind: "mention", sessionId, text }, window);
      }
    },
  } satisfies RequestHandlers;
}

/**
 * Each handler that goes through `change` gives only the top-level parts it replaces. The merge is
 * shallow, so a handler has to spread the nested values it wants to keep.
 */
export function desktopSettingsHandlers(services: Services) {
  const { shell, store } = services;
  const { publish: publishSettings } = services.settings;

  /** The windows hear of the change even when it could not be saved: it holds for this run. */
  function change(next: (state: DesktopState) => Partial<DesktopState>, apply?: () => void): void {
    try {
      store.update((state) => ({ ...state, ...next(state) }));
    } finally {
      // The effect comes before the publishing, and both read the store after its update. An error
      // from the update still reaches the page once they are done.
      apply?.();
      publishSettings();
    }
  }

  function applySetting(kind: string): void {
    if (kind === "appearance") shell.theme.source = store.settings.appearance;
    if (kind !== "language") return;
    // The language switches first, so that whatever texts the refreshes below draw up are in the
    // new one. Kinds other than appearance and language need no step here.
    services.applyLanguage();
    services.sessions.directory.stream.publishAll();
    services.remote.servers.refresh();
    services.desktop.refreshTray();
  }

  return {
    "settings.setDesktop": ({ change: { kind, value } }) =>
      change(
        ({ settings }) => ({ settings: { ...settings, [kind]: value } }),
        () => applySetting(kind),
      ),
    "settings.setTranscriptDetail": ({ detail }) =>
      change(({ settings }) => ({ settings: { ...settings, transcriptDetail: detail } })),
    "panel.setWidth": ({ width }) =>
      change(({ panel }) => ({ panel: { ...panel, widths: { ...panel?.widths, panel: width } } })),
    "browser.setDock": ({ side, size }) =>
      change(({ panel }) => {
        // For side "right" and size 400 this is a width of 400; for another side it is a height. A
        // null size makes it `false`, which spreads to nothing, so the stored size stays.
        const sized = size !== null && { [side === "right" ? "width" : "height"]: size };
        // The empty `widths` stands in only when no panel was stored, since `...panel` comes after
        // it.
        return { panel: { widths: {}, ...panel, devtools: { ...panel?.devtools, side, ...sized } } };
      }),
    "settings.setDataFolder": async ({ folder, copy }) => {
      const inUse = { agent: services.agentDir, desktop: shell.dataFolder };
      // A null folder skips the check and is written as null. The running app stays where it is:
      // `shell.dataFolder` is set at the start, not here.
      const location = folder === null ? null : await locationFor(folder, copy, inUse);
      writeDataLocation(services.data.defaultFolder, location);
      publishSettings();
    },
    "app.setStartAtLogin": ({ open }) => {
      // The shell has no login item in every run, and failing here keeps the page from showing a
      // switch that did nothing.
      if (!shell.loginItem) throw new Error("Start at login works in the installed app.");
      shell.loginItem.set(open);
      publishSettings();
    },
  } satisfies RequestHandlers;
}
