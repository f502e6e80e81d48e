// The start of the process. This module stays light, so that the page engine starts while the rest still loads.
import { readFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { errorMessage } from "@tolvan-ai/base";
import { createShell, type Shell, type ShellOptions } from "desktop-shell";
import manifest from "../../../package.json" with { type: "json" };
import { applyDataLocation, type DataPlace } from "../frame/data-location";
import { loginShellPath } from "../frame/shell-path";
import type { StartOptions } from "./system";

export type { StartOptions } from "./system";

const APP_ID = "ai.tolvan.desktop";
const LOGIN_SHELL_TIMEOUT_MS = 3000;

export interface AppShellOptions
  extends Pick<ShellOptions, "appFolder" | "installed" | "arguments" | "display" | "lean" | "end"> {
  readonly pagesFolder: string;
}

/** Where the windows' pages come from. A development server counts only while the app runs from its sources. */
export function pageSource(folder: string, installed: boolean, server: string | undefined): ShellOptions["pages"] {
  // With its slash the origin is a safe prefix: "http://localhost:5173" alone would also admit port 51730.
  return server && !installed ? { address: `${new URL(server).origin}/` } : { folder };
}

export function createAppShell({ pagesFolder, ...options }: AppShellOptions): Shell {
  const resourcesFolder = join(options.appFolder, "resources");
  return createShell({
    ...options,
    name: "tolvan-desktop",
    title: "Tolvan",
    appId: APP_ID,
    version: manifest.version,
    resourcesFolder,
    icon: readFileSync(join(resourcesFolder, "icons", "app.png")),
    pages: pageSource(pagesFolder, options.installed, process.env["TOLVAN_PAGE_SERVER"]),
    schemes: ["tolvan-visual"],
  });
}

/**
 * Takes the data folder and the single-instance lock, then starts the app. Settles when the first window was asked for,
 * or when the shell was told to end.
 */
export async function startApp(shell: Shell, options: StartOptions): Promise<void> {
  let quitting = false;
  shell.on("about-to-quit", () => {
    quitting = true;
  });
  try {
    const data = await findData(shell);
    if (!data) {
      shell.exit(0);
      return;
    }
    shell.dataFolder = data.folder;
    if (!(await shell.takeLock())) {
      console.log("Tolvan is already running; its window was brought forward.");
      shell.exit(0);
      return;
    }
    if (!shell.facts.display) console.log("There is no display: Tolvan runs with its windows drawn off screen.");
    const ready = shell.ready();
    const loaded = Promise.all([import("./start"), importLoginPath(shell)]);
    await Promise.all([ready, loaded.then(([{ start }]) => start(shell, data, options))]);
  } catch (error) {
    // A quit that comes while the engine starts ends the engine: that is no failure.
    if (quitting) return;
    console.error("Tolvan failed to start", error, `\n\n${errorMessage(error)}`);
    shell.exit(1);
  }
}

/** Null when the data is away and the user would rather quit than start without it. */
async function findData(shell: Shell): Promise<DataPlace | null> {
  const defaultFolder = shell.dataFolder;
  const look = () => applyDataLocation(defaultFolder, (folder) => shell.isTaken(folder), process.env);
  const place = await look();
  return place.problem ? (await import("../frame/missing-data")).reachData(shell, place, look) : place;
}

async function importLoginPath(shell: Shell): Promise<void> {
  if (shell.facts.platform !== "darwin") return;
  const loginShell = process.env["SHELL"] || userInfo().shell || "/bin/zsh";
  process.env["PATH"] = await loginShellPath(loginShell, process.env["PATH"] ?? "", LOGIN_SHELL_TIMEOUT_MS);
}
