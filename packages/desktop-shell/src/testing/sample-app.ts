// A small app for the shell's own tests.
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import { afterAll, afterEach, onTestFinished } from "vitest";
import { deferred } from "../deferred";
import { DesktopShell } from "../shell";
import type { ShellOptions, WindowOptions } from "../types";
import { driveShell } from "./index";

/** One pixel: red 255, green 0, blue 0, half transparent. */
export const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);

const BRIDGE = `const { request, send, listen, platform } = shellPort;
shellPort.expose("app", { request, send, listen, platform });`;

type Files = Readonly<Record<string, string>>;

/** Starts a small app on the shell. For one test. */
export function sampleApp(files: Files = {}, options: Partial<ShellOptions> = {}) {
  const app = makeApp(files, options);
  onTestFinished(app.stop);
  return app;
}

/** Starts one sample app. For all tests of a file; the windows of each close after it. */
export function sharedApp(files: Files = {}) {
  const app = makeApp(files, {});
  afterEach(() => {
    for (const window of app.shell.windows()) window.destroy();
  });
  afterAll(app.stop);
  return app;
}

/** `files` lie in the app's folder, which is also the user's home; its pages are those below "pages". */
function makeApp(files: Files, options: Partial<ShellOptions>) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "shell-test-")));
  for (const [path, content] of Object.entries({ "bridge.js": BRIDGE, "pages/index.html": "<p>Hello", ...files })) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), path.endsWith(".html") ? `<!doctype html>${content}` : content);
  }
  const ended = deferred<number>();
  const shell = new DesktopShell({
    name: "sample",
    title: "Sample",
    appId: "test.sample",
    version: "1.0.0",
    installed: false,
    appFolder: folder,
    resourcesFolder: folder,
    icon: PNG,
    pages: { folder: join(folder, "pages") },
    schemes: ["sample-visual"],
    arguments: [],
    display: "none",
    end: ended.resolve,
    ...options,
    environment: {
      PATH: process.env["PATH"],
      TOLVAN_BROWSER: process.env["TOLVAN_BROWSER"],
      TMPDIR: process.env["TMPDIR"],
      HOME: folder,
      ...options.environment,
    },
  });
  const driver = driveShell(shell);

  /** A window that has loaded the page and shows. */
  async function open(page = "index.html", wish: Partial<WindowOptions> = {}) {
    const window = shell.createWindow({
      title: "Sample",
      size: { width: 900, height: 700 },
      background: "#F7F7F9",
      bridge: join(folder, "bridge.js"),
      ...wish,
    });
    await window.page.load(shell.appPrefix + page);
    window.show();
    return { window, page: driver.page(window) };
  }

  async function stop(): Promise<void> {
    shell.exit(0);
    await shell.closeEngines();
    discardFolder(folder);
  }

  return { shell, driver, folder, ended: ended.promise, open, stop };
}
