// On a real X display with a window manager, and with keys that come through the X server.
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { promisify } from "node:util";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { sampleApp } from "./testing/sample-app";
import { installed, startServer } from "./testing/system";

describe.runIf(installed("Xvfb", "openbox", "xdotool", "xclip"))("on a display", () => {
  const servers: ChildProcess[] = [];
  const environment = { PATH: process.env["PATH"], DISPLAY: "" };
  const run = async (program: string, ...values: string[]) =>
    (await promisify(execFile)(program, values, { env: environment })).stdout.trim();
  const start = () =>
    sampleApp(
      {
        "pages/index.html": "<input autofocus><script>firstPlace = screenX; onkeyup = () => (keyHeard = true)</script>",
      },
      { display: "auto", environment },
    );

  beforeAll(async () => {
    const [number, server] = await startServer("Xvfb", ["-displayfd", "1", "-noreset", "-screen", "0", "1600x1000x24"]);
    environment.DISPLAY = `:${number}`;
    const manager = spawn("openbox", ["--startup", "echo started"], {
      env: environment,
      stdio: ["ignore", "pipe", "ignore"],
    });
    servers.push(manager, server);
    await new Promise((resolve) =>
      manager.stdout.on("data", (words) => String(words).includes("started") && resolve(null)),
    );
  });

  afterAll(() => {
    for (const server of servers) server.kill();
  });

  test("windows load out of sight, show at their place, take the focus, and follow the user", async () => {
    const { shell, open } = start();
    const place = { x: 120, y: 90, width: 700, height: 500 };
    const one = await open("index.html", { position: place, size: place });
    await one.page.waitFor("screenX === 120 && screenY === 90 && outerWidth === 700");
    expect(await one.page.evaluate("firstPlace")).toBeGreaterThan(1400);
    await expect.poll(() => one.window.isFocused()).toBe(true);

    const two = await open();
    await expect.poll(() => shell.windows().map((window) => window.isFocused())).toEqual([false, true]);
    // The first key of a display changes its key map, and may pass the window manager while that reads it anew.
    await run("xdotool", "key", "shift");
    await two.page.waitFor("self.keyHeard");
    await run("xdotool", "key", "alt+F4");
    await expect.poll(() => [two.window.isDestroyed(), one.window.isFocused()]).toEqual([true, true]);

    await run("xdotool", "getactivewindow", "windowsize", "800", "600");
    await expect.poll(() => one.window.normalBounds().width).toBeGreaterThan(790);
    const resized = one.window.normalBounds();
    one.window.maximize();
    await one.page.waitFor("outerWidth === 1600");
    await run("xdotool", "getactivewindow", "windowminimize");
    await expect.poll(() => one.window.isMinimized()).toBe(true);
    one.window.restore();
    one.window.focus();
    await expect.poll(() => one.window.isFocused()).toBe(true);
    expect([one.window.isMaximized(), one.window.normalBounds()]).toEqual([true, resized]);
  });

  test("real keys reach the page and the menu, never the browser; another program gets what was copied", async () => {
    const { shell, open } = start();
    const ran: string[] = [];
    shell.menu = [
      {
        label: "View",
        submenu: [{ role: "full-screen" }, { label: "New", accelerator: "CmdOrCtrl+N", click: () => ran.push("new") }],
      },
    ];
    const { window, page } = await open("index.html", { menuBar: "shown" });
    await expect.poll(() => window.isFocused()).toBe(true);
    await page.waitFor("document.hasFocus() && document.activeElement.localName === 'input'");

    await run("xdotool", "key", "a", "ctrl+w", "F5", "ctrl+t", "ctrl+n", "alt", "Down", "Down", "Return", "b");
    await expect.poll(async () => [await page.text("input"), ran]).toEqual(["ab", ["new", "new"]]);
    await run("xdotool", "key", "F11");
    await page.waitFor("innerWidth === 1600 && innerHeight === 1000");
    expect(window.isFullScreen()).toBe(true);
    await run("xdotool", "key", "F11");
    await page.waitFor("outerWidth === 900");

    await shell.clipboard.writeText("text 世界");
    await expect.poll(() => run("xclip", "-o", "-selection", "clipboard")).toBe("text 世界");
  });

  test("without a session bus the engine draws a notice, and its click is heard", async () => {
    const { shell } = start();
    let clicked = false;
    shell.notifications.show({ title: "Done", body: "All tests pass." }).on("clicked", () => (clicked = true));
    const clickCorner = () => run("xdotool", "mousemove", "1350", "950", "click", "1").then(() => clicked);
    await expect.poll(clickCorner, { interval: 300, timeout: 40_000 }).toBe(true);
  });
});
