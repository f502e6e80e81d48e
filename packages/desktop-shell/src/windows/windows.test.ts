/*
 * Drives windows of one shared sample app and checks both ends of each behaviour: what the shell
 * reports and what the page in the engine sees. The shell's side is read directly or from arrays
 * that `record` fills; the page's side comes from expressions evaluated in it, many of them over
 * its own `heard` list. The shell notes many changes at once while the engine follows later, so
 * plain `expect` suits the first and waiting or polling the second.
 */
import { expect, test } from "vitest";
import { PNG, sharedApp } from "../testing/sample-app";
import type { AppWindow, WindowEvent } from "../types";

/**
 * `heard` is a global of the page, so expressions sent by a test can read it. A paste is noted by
 * the type of its first file, or by its text when it brings none.
 */
const { shell, driver, open } = sharedApp({
  "pages/index.html": `<div contenteditable>Field</div><script>
    heard = [];
    for (const type of ["blur", "focus", "storage"]) addEventListener(type, () => heard.push(type));
    document.onpaste = ({ clipboardData }) => heard.push(clipboardData.files[0]?.type ?? clipboardData.getData("text"));
  </script>`,
  "pages/other.html": "<title>Other</title>",
});
const WISH = { title: "Sample", size: { width: 600, height: 400 }, background: "#FFFFFF" };

/**
 * The array goes on growing after it is returned, so call this before the action under test. The
 * page's "destroyed" joins the window's events in one list, which makes their order comparable.
 */
function record(window: AppWindow, events: WindowEvent[]): string[] {
  const heard: string[] = [];
  for (const event of events) window.on(event, () => heard.push(event));
  window.page.on("destroyed", () => heard.push("destroyed"));
  return heard;
}

test("windows that are made at once each get their own page, share storage, and have a title", async () => {
  const [one, two] = await Promise.all([open("index.html#one"), open("other.html#two")]);
  await one.page.waitFor("location.hash === '#one' && document.title === 'Sample'");
  await two.page.waitFor("location.hash === '#two' && document.title === 'Other'");
  await two.page.evaluate("localStorage.colour = 'blue'");
  // A storage event goes only to other documents of the same origin, so hearing it here proves
  // that the storage is shared.
  await one.page.waitFor("heard.includes('storage')");
});

test("a page can be loaded late and again; one that is missing or foreign fails, and the window stays", async () => {
  const window = shell.createWindow(WISH);
  const heard = record(window, ["ready"]);
  await driver.page(window).waitFor("document.readyState === 'complete'");
  // A document is complete, but "ready" waits for the page's first "loaded", and nothing has been
  // loaded yet.
  expect(heard).toEqual([]);
  await window.page.load(`${shell.appPrefix}index.html`);
  // Only the fragment differs, so no new document comes; the promise must settle all the same.
  await window.page.load(`${shell.appPrefix}index.html#same-document`);
  await expect(window.page.load(`${shell.appPrefix}missing.html`)).rejects.toThrow("Cannot load");
  await expect(window.page.load("https://example.com/")).rejects.toThrow("not one of the app's own");
  await window.page.load(`${shell.appPrefix}other.html`);
  expect([heard, window.page.address]).toEqual([["ready"], `${shell.appPrefix}other.html`]);
  await expect(open("missing.html")).rejects.toThrow("Cannot load");
});

test("a window keeps its normal bounds while maximized or full screen, even mostly off the screen", async () => {
  // Maximized, the window is 1600 wide; this one reaches from 1400 to 2000, so about 200 pixels of
  // its width are visible.
  const place = { x: 1400, y: 850, width: 600, height: 400 };
  const { window, page } = await open("index.html", { position: place, size: place });
  const heard = record(window, ["enter-full-screen", "leave-full-screen"]);
  await page.waitFor("screenX === 1400 && outerWidth === 600");
  window.maximize();
  await page.waitFor("outerWidth === 1600");
  window.toggleFullScreen();
  await page.waitFor("matchMedia('(display-mode: fullscreen)').matches");
  // Full screen leaves the maximized flag as it was, so this second toggle leads back to
  // maximized, not to normal.
  window.toggleFullScreen();
  await page.waitFor("!matchMedia('(display-mode: fullscreen)').matches");
  expect([window.isMaximized(), window.normalBounds()]).toEqual([true, place]);
  expect(heard).toEqual(["enter-full-screen", "leave-full-screen"]);
});

test("a window that the user shrinks too far goes back to its smallest size", async () => {
  const { window, page } = await open("index.html", { smallest: { width: 640, height: 480 } });
  // Each side is raised on its own: 700 exceeds 640 and stays, while 200 becomes 480.
  const bounds = { left: 10, top: 20, width: 700, height: 200 };
  await page.send("Browser.setWindowBounds", { windowId: window.windowId, bounds });
  await expect.poll(() => window.normalBounds()).toEqual({ x: 10, y: 20, width: 700, height: 480 });
  // The window records the corrected size before it asks the engine for it, so the real height
  // needs its own check.
  await page.waitFor("outerHeight === 480");
});

test("the focus follows showing and closing, and pages hear of it", async () => {
  const one = await open();
  const two = await open();
  expect(shell.focusedWindow()).toBe(two.window);
  // Without this wait, a "focus" from before the blur could satisfy the last check.
  await one.page.waitFor("heard.at(-1) === 'blur'");
  two.window.close();
  expect(shell.focusedWindow()).toBe(one.window);
  await one.page.waitFor("heard.at(-1) === 'focus'");
});

test("closing is heard once and in order, whoever closes, and leaves no page in the engine", async () => {
  const { window, page } = await open();
  const other = await open();
  const byUser = record(window, ["closing", "closed"]);
  // Here the engine ends the session first, and the window answers by closing itself.
  await page.send("Page.close");
  await expect.poll(() => byUser).toEqual(["closing", "closed", "destroyed"]);

  const early = shell.createWindow(WISH);
  const heard = record(early, ["closing", "closed"]);
  // The window starts to open in an immediate queued by its constructor. This one runs after it,
  // so the window is destroyed with its opening already begun.
  await new Promise(setImmediate);
  early.destroy();
  early.close();
  // `destroy` skips "closing", and the later `close` finds the window closed and adds nothing.
  expect(heard).toEqual(["closed", "destroyed"]);

  await other.page.send("Target.createTarget", { url: "about:blank", newWindow: true }).catch(() => {});
  const pages = async () => {
    const { targetInfos } = await other.page.send<{ targetInfos: { type: string }[] }>("Target.getTargets");
    return targetInfos.filter(({ type }) => type === "page");
  };
  // The page that remains is that of `other`.
  await expect.poll(pages).toHaveLength(1);
});

test("the theme reaches open and later windows, and is announced only when it changes", async () => {
  const dark = "matchMedia('(prefers-color-scheme: dark)').matches";
  const before = await open();
  let changes = 0;
  shell.on("theme-changed", () => changes++);
  shell.theme.source = "light";
  shell.theme.source = "dark";
  await before.page.waitFor(dark);
  // Two assignments give one announcement, because "light" changed nothing. The second window
  // opens after the change and must start dark.
  expect([await (await open()).page.evaluate(dark), changes]).toEqual([true, 1]);
});

test("the clipboard can be read while something is copied", async () => {
  await shell.clipboard.writeText("0");
  for (let round = 1; round <= 20; round++) {
    const [content] = await Promise.all([shell.clipboard.read(), shell.clipboard.writeText(String(round))]);
    // A read that races a write may see the old text or the new: in round 2, 1 or 2. Missing text
    // counts as 0 and fails from that round on.
    expect([round - 1, round]).toContain(Number(atob(content["text/plain"] ?? "")));
  }
});

test("text and images go to the clipboard; a page itself is refused it", async () => {
  const { page } = await open();
  await page.click({ text: "Field" });
  await shell.clipboard.writeText("text 世界");
  await page.press("CmdOrCtrl+V");
  await page.waitFor("heard.includes('text 世界')");
  // Data that is no image yields false, not a rejection.
  expect(await shell.clipboard.writeImage(Buffer.from("damaged"), "image/png")).toBe(false);
  expect(await shell.clipboard.writeImage(PNG, "image/png")).toBe(true);
  await page.press("CmdOrCtrl+V");
  await page.waitFor("heard.includes('image/png')");
  await expect(page.evaluate("navigator.clipboard.readText()")).rejects.toThrow("denied");
});
