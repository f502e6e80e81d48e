// Builds the app while the page engine starts, then opens the first window.
import type { Shell } from "desktop-shell";
import type { DataPlace } from "../frame/data-location";
import { installChannels } from "./channels";
import { streamFinder } from "./find-stream";
import { createFrame } from "./frame";
import { requestTable } from "./requests";
import type { StartOptions } from "./system";
import { wire } from "./wiring";

export async function start(shell: Shell, data: DataPlace, options: StartOptions): Promise<void> {
  const services = await wire(createFrame(shell, data, options), options);
  const { windows } = services;
  const { directory } = services.sessions;
  installChannels(shell, {
    handlers: requestTable(services),
    t: services.t,
    findStream: streamFinder(services),
    onSessionSeen: (sessionId) => directory.markRead(sessionId),
  });

  // The screens, which decide whether the saved place still counts, are known only now.
  await shell.ready();
  windows.openMainWindow();
  shell.on("second-start", () => windows.showMainWindow());
  shell.on("activated", () => shell.windows().length === 0 && windows.openMainWindow());
  shell.on("window-focused", () => directory.refreshOnFocus());
  services.desktop.refreshTray();
  services.support.startUpdates();
}
