// The application's frame, in real windows.
import { expect, test } from "vitest";
import type { DesktopSettings } from "../src/shared/settings-schemas";
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { openApp } from "../src/testing/open-app";

const STATE_FILE = ".config/tolvan-desktop/desktop-state.json";
/**
 * The extra keys are spread last, so a test can also replace one of the defaults.
 */
const stateWith = (more: object) =>
  JSON.stringify({ version: 3, settings: { language: "en" }, workspaces: [], sessions: {}, ...more });

test("follows the system's language, and a change of language or theme reaches page, menu and tray at once", async () => {
  // LANGUAGE is a list in order of preference, so the Chinese entry wins over the English one
  // after it.
  const app = await openApp({ environment: { LANGUAGE: "zh_TW:en_US" } });
  const labels = async () => ({
    menu: app.shell.menu?.[0]?.label,
    tray: app.driver.trayItems()[0]?.label,
    workspace: (await app.snapshot<WorkspacesSnapshot>("workspaces")).workspaces[0]?.name,
  });
  // Takes the first number of a colour such as "rgb(24, 24, 27)", here 24. The red part alone is
  // enough to tell a dark background from a light one.
  const brightness = async () => {
    const color = await app.page.evaluate<string>("getComputedStyle(document.body).backgroundColor");
    return Number(/\d+/.exec(color)?.[0]);
  };
  await app.page.see({ label: "新建会话" });
  expect(await labels()).toEqual({ menu: "文件", tray: "新建会话", workspace: "默认" });

  await app.setLook({ language: "en", theme: "dark" });
  await app.page.see({ label: "New session" });
  // The workspace's name changes too, so the default name is translated when it is shown and not
  // fixed in the first language.
  expect(await labels()).toEqual({ menu: "File", tray: "New session", workspace: "Default" });
  expect(await brightness()).toBeLessThan(60);
  await app.setLook({ theme: "light" });
  expect(await brightness()).toBeGreaterThan(200);
  await app.screenshots("frame");
});

test("answers requests and subscriptions of its own page, and gives a frame inside it no bridge", async () => {
  const app = await openApp();
  expect(await app.request("app.info", {})).toMatchObject({ platform: "linux", language: "en" });
  await app.request("app.copy", { text: "复制 this" });
  expect(await app.driver.clipboardText()).toBe("复制 this");
  await expect(app.request("panel.setWidth", { width: 279 })).rejects.toThrow("Invalid params for panel.setWidth.");
  // An unknown session fails in two ways: a request says that no such session is open, a
  // subscription that there is no such stream.
  await expect(app.request("session.abort", { sessionId: "12" })).rejects.toThrow("No open session 12.");
  await expect(app.snapshot("session", "12")).rejects.toThrow("Unknown stream: session 12");

  // Each side keeps its own size: moving the dock to the bottom with no height leaves the width of
  // 500 for the right side in place.
  await app.request("browser.setDock", { side: "right", size: 500 });
  await app.request("browser.setDock", { side: "bottom", size: null });
  await app.request("panel.setWidth", { width: 600 });
  expect(await app.snapshot<DesktopSettings>("settings")).toMatchObject({
    panelWidth: 600,
    devtoolsDock: { side: "bottom", width: 500, height: null },
  });

  // A frame made from a blob address shares the page's origin, so the page can look into its
  // window. The type "undefined" there means that the bridge was not handed down.
  const inFrame = await app.page.evaluate(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.src = URL.createObjectURL(new Blob(["<p>frame"], { type: "text/html" }));
    frame.onload = () => resolve(typeof frame.contentWindow.tolvan);
    document.body.append(frame);
  })`);
  expect(inFrame).toBe("undefined");
});

test("links to the web open outside, others nowhere, and the page stays", async () => {
  const app = await openApp();
  const { address } = app.window.page;
  // One address is a local file and two are on the web, opened by new window and by navigation.
  // The exact list below proves that the file went nowhere, and the unchanged address that the
  // navigation was stopped.
  await app.page.evaluate(
    `window.open("file:///etc/passwd"), window.open("https://example.com/new"), location.assign("http://example.com/same")`,
  );
  await expect.poll(() => app.driver.openedAddresses()).toEqual(["https://example.com/new", "http://example.com/same"]);
  expect(await app.page.evaluate("location.href")).toBe(address);
});

test("opens where it was closed, unless that is off every screen", async () => {
  const window = { x: 1550, y: 40, width: 1000, height: 700, maximized: false };
  const app = await openApp({ files: { [STATE_FILE]: stateWith({ window }) } });
  // The stored width of 1000 is not used: the window comes up at 1440 by 900 instead.
  expect(app.window.normalBounds()).toMatchObject({ width: 1440, height: 900 });

  const { windowId } = await app.page.send<{ windowId: number }>("Browser.getWindowForTarget");
  await app.page.send("Browser.setWindowBounds", {
    windowId,
    bounds: { left: 120, top: 60, width: 1100, height: 720 },
  });
  const moved = { x: 120, y: 60, width: 1100, height: 720 };
  // The move reaches the application with a delay. Restarting before its bounds have changed could
  // store the old place.
  await expect.poll(() => app.window.normalBounds()).toEqual(moved);
  await app.restart();
  await app.page.waitFor("screenX === 120 && screenY === 60 && outerWidth === 1100 && outerHeight === 720");
});

test("fits a smaller screen than it was closed on, and so does a second window", async () => {
  const window = { x: 40, y: 40, width: 2400, height: 1300, maximized: false };
  const app = await openApp({ files: { [STATE_FILE]: stateWith({ window }) } });
  expect(app.window.normalBounds()).toMatchObject({ width: 1440, height: 900 });

  const { windowId } = await app.page.send<{ windowId: number }>("Browser.getWindowForTarget");
  // Only the left edge is given, so the window keeps its width of 1440 and now ends at 160 + 1440
  // = 1600.
  await app.page.send("Browser.setWindowBounds", { windowId, bounds: { left: 160 } });
  await expect.poll(() => app.window.normalBounds().x).toBe(160);
  await app.driver.choose(app.window, "New Window");
  // The second window is shifted by 28, from 160 to 188. At full width it would reach past 1600,
  // so it is narrowed to 1412 and ends at the same edge.
  await expect.poll(() => app.shell.windows()[1]?.normalBounds()).toMatchObject({ x: 188, width: 1412 });
});

test("stays in the tray without a window, and quits with the last one when told to", async () => {
  const app = await openApp();
  app.window.close();
  await expect.poll(() => app.shell.windows()).toEqual([]);
  app.driver.clickTray("Open Tolvan");
  await app.page.see({ label: "New session" });

  // By default the program outlived its last window, as shown above. After this change, closing
  // the window has to end the process.
  await app.request("settings.setDesktop", { change: { kind: "closeLastWindow", value: "quit" } });
  await app.page.press("Control+W");
  expect(await app.ended).toBe(0);
});

test("tells of a session that waits unseen, and asks before quitting stops it", async () => {
  const app = await openApp();
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  // The command needs approval, so the session stops at the question and still counts as running,
  // as the tray's "stops 1 session" shows.
  app.server.reply({ toolCalls: [{ name: "bash", arguments: { command: "make" } }] });
  await app.request("session.prompt", { sessionId, text: "Build it", images: [] });
  await expect
    .poll(() => app.driver.notices())
    .toMatchObject([{ title: "Tolvan needs your approval", body: "Build it" }]);
  expect(app.driver.trayItems().map(({ label }) => label)).toContain("Build it · approval");

  app.driver.clickTray("Quit Tolvan (stops 1 session)");
  await (await app.driver.overlay(app.window)).see({ text: "Build it is running; quitting stops it." });
  // Button 1 calls the quit off and the session goes on; button 0, further down, confirms it and
  // the program ends with status 0.
  await app.driver.answer(app.window, 1);
  expect((await app.session(sessionId)).running).toBe(true);

  app.shell.quit();
  await app.driver.answer(app.window, 0);
  expect(await app.ended).toBe(0);
});
