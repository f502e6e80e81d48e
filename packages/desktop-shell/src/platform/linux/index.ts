// Linux, and other systems with its kind of desktop.

import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { pathCandidates } from "@tolvan-ai/base";
import { logAs } from "../../failures";
import { loginFile } from "../login-file";
import type { Platform, PlatformSetting } from "../platform";
import { runOpener } from "../programs";
import { type Bus, connectBus, type Service } from "./bus";
import { openNotifier } from "./notifier";
import { trash } from "./trash";
import { LinuxTray } from "./tray";
import { socketFolder, userFolder, userLanguages } from "./user";
import { XWindows } from "./x-windows";

/**
 * In order of preference: the candidates for an earlier name all come before those for a later
 * one.
 */
const BROWSERS = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];

const FILE_MANAGER: Service = {
  destination: "org.freedesktop.FileManager1",
  path: "/org/freedesktop/FileManager1",
  interface: "org.freedesktop.FileManager1",
};

/**
 * Builds the file that starts the app at login. The order of the replacements matters: the
 * backslashes added for the argument must be doubled for the file in turn. So `a$b` becomes `a\$b`
 * and then `a\\$b`, and a backslash in the path ends up as four. A percent sign would start a
 * field code, so "50%" is written as "50%%".
 */
function autostartEntry({ title, command }: PlatformSetting): string {
  // Escaped twice: as an argument, then as a value of the file.
  const quote = (part: string) =>
    `"${part
      .replace(/["`$\\]/g, "\\$&")
      .replaceAll("\\", "\\\\")
      .replaceAll("%", "%%")}"`;
  return `[Desktop Entry]\nType=Application\nName=${title}\nExec=${command.map(quote).join(" ")}\nStartupWMClass=${title}\n`;
}

/** A service that the desktop lacks fails at once; the caller has another way. */
async function succeeds(call: Promise<unknown> | undefined): Promise<boolean> {
  // Without a bus there is no call at all, which counts as a failure too.
  return call?.then(() => true).catch(() => false) ?? false;
}

export function linux(setting: PlatformSetting): Platform {
  const { environment } = setting;
  const folder: Platform["folder"] = (name) => userFolder(environment, name);
  const open = (target: string) => runOpener("xdg-open", [target], environment);
  let connection: Promise<Bus | undefined> | undefined;
  let notifier: ReturnType<typeof openNotifier> | undefined;
  let windows: XWindows | undefined;
  // Connects on first use and keeps the promise, so callers at the same moment share one
  // connection. The answer that there is no bus is kept as well, and a later call does not try
  // again.
  const sessionBus = () => (connection ??= connectBus(environment["DBUS_SESSION_BUS_ADDRESS"]));

  return {
    hasDisplay: Boolean(environment["DISPLAY"] || environment["WAYLAND_DISPLAY"]),
    commandKey: "control",
    drawsMenuBar: true,
    quitsWithEngine: false,
    browsers: () => BROWSERS.flatMap((name) => pathCandidates(name, { env: environment })),
    folder,
    drives: () => ["/"],
    languages: () => userLanguages(environment),
    lockSocket: (name) => join(socketFolder(environment, setting.name), `${name}.sock`),
    open,
    async reveal(path) {
      const shown = (await sessionBus())?.call(FILE_MANAGER, "ShowItems", "ass", [[pathToFileURL(path).href], ""]);
      // The other way is to open the folder that holds the file, without pointing at the file
      // itself.
      if (!(await succeeds(shown))) await open(dirname(path));
    },
    trash: (path) => trash(path, environment),
    loginItem: loginFile(join(folder("appData"), "autostart", `${setting.appId}.desktop`), autostartEntry(setting)),
    async notify(notice) {
      const bus = await sessionBus();
      // The first notice opens the notifier and later ones reuse it. Without a bus it stays
      // undefined, and the caller gets false.
      if (bus) notifier ??= openNotifier(bus, setting);
      return succeeds(notifier?.then((notify) => notify(notice)));
    },
    createTray: (wish) => new LinuxTray(wish, setting),
    // One watcher serves all callers, whereas each call of `createTray` makes a new tray.
    watchWindows: () => (windows ??= new XWindows(setting)),
    close() {
      windows?.close();
      // If nothing has used the bus, there is no promise to wait for, and closing does not connect
      // just to hang up.
      connection?.then((bus) => bus?.close()).catch(logAs("Failed to leave the session bus"));
    },
  };
}
