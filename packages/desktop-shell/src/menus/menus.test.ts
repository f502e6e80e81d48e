/*
 * Drives real windows of a sample app to check how menus are drawn, chosen from and reached by
 * keys. Before each test the shell gets the same menu and the shared `ran` list is emptied; items
 * made by `action` add their label to it when they run. The tests then choose by mouse, keyboard
 * or driver and poll `ran`, the page or the window for the outcome. Two tests need no window and
 * check chord matching and the filtering of items directly.
 */
import { beforeEach, expect, test } from "vitest";
import { matches } from "../accelerators";
import { sharedApp } from "../testing/sample-app";
import type { MenuItem } from "../types";
import { usableItems } from "./entries";

/**
 * The page's three listeners set up the chord tests. The first listens on the window in the
 * capture phase, so it records each key that the page hears, even those stopped further down. The
 * second prevents the default of Ctrl+K, which claims it for the page. The third stops "n" from
 * leaving the input without preventing its default.
 */
const { shell, driver, open } = sharedApp({
  "pages/index.html": `<meta http-equiv="Content-Security-Policy" content="style-src-elem 'none'">
    <body style="margin: 0; padding-top: env(safe-area-inset-top)"><input><p>Words</p>
    <iframe src="https://frame.sample-visual.invalid/"></iframe><script>
      keys = [];
      addEventListener("keydown", (event) => keys.push(event.key), true);
      addEventListener("keydown", (event) => event.ctrlKey && event.key === "k" && event.preventDefault());
      document.querySelector("input").addEventListener("keydown", (event) => event.key === "n" && event.stopPropagation());
    </script>`,
});
// On focus the frame sends itself a scripted Ctrl+N, which must not run "New": a menu answers the
// user's keys, not those that a page makes up. Its message then tells the parent that the focus
// has arrived.
shell.answerScheme("sample-visual", () => ({
  status: 200,
  headers: { "Content-Type": "text/html" },
  body: `<script>onfocus = () => {
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "n", ctrlKey: true, bubbles: true }));
    parent.postMessage("", "*");
  }</script>Frame`,
}));

const ran: string[] = [];
/**
 * `more` is spread last, so a test can add an accelerator or replace the label and the click.
 */
const action = (label: string, more: MenuItem = {}): MenuItem => ({ label, click: () => ran.push(label), ...more });
const withBar = () => open("index.html", { menuBar: "shown" });

beforeEach(() => {
  // Emptied in place, because the closures made by `action` hold this very array.
  ran.length = 0;
  shell.menu = [
    {
      label: "File",
      submenu: [
        action("New", { accelerator: "Ctrl+N" }),
        action("Search", { accelerator: "Ctrl+K" }),
        action("Off", { accelerator: "Ctrl+O", enabled: false }),
        { separator: true },
        { label: "Recent", submenu: [action("First"), action("Second")] },
        { label: "Close", role: "close-window" },
      ],
    },
    { label: "Edit", submenu: (["copy", "paste", "select-all"] as const).map((role) => ({ role, label: role })) },
    { label: "View", submenu: [{ role: "zoom-in" }, { role: "actual-size" }, { role: "developer-tools" }] },
  ];
});

// A key that types a Cyrillic letter is matched by its place, so "т" on KeyN counts as N, while a
// Latin "b" on KeyN stays a B. Shift must agree with the accelerator, except that a "+" typed with
// it still matches Plus. A digit also matches by its place, as "à" on Digit0 shows.
test.each([
  ["CmdOrCtrl+N", { key: "т", code: "KeyN" }, true],
  ["CmdOrCtrl+N", { key: "b", code: "KeyN" }, false],
  ["CmdOrCtrl+N", { key: "N", code: "KeyN", shift: true }, false],
  ["CmdOrCtrl+N", { key: "n", code: "KeyN", control: false, meta: true }, false],
  ["CmdOrCtrl+Plus", { key: "+", code: "Equal", shift: true }, true],
  ["CmdOrCtrl+0", { key: "à", code: "Digit0" }, true],
])("%s and %j", (accelerator, pressed, expected) => {
  // `pressed` comes last so that a row can switch off the Control that is held by default.
  const chord = { control: true, shift: false, alt: false, meta: false, ...pressed };
  expect(matches(accelerator, chord, "control")).toBe(expected);
});

test("roles that cannot be played go, with the separators that they leave behind", () => {
  const line = { separator: true } as const;
  // The leading separator goes, the one after "A" stays, the one after "hide" would be a second in
  // a row, and the last has nothing after it.
  const items = usableItems([line, { label: "A" }, line, { role: "hide" }, line, { role: "quit" }, line]);
  expect(items).toEqual([{ label: "A" }, line, { role: "quit" }]);
});

test("the user's chord goes to the page first, then to the menu, also from a frame of another site", async () => {
  const { page } = await open();
  await page.click("input");
  // The page claims Ctrl+K and the item of Ctrl+O is disabled, so neither runs anything. Ctrl+N
  // does run, because stopping its propagation in the input does not prevent its default.
  await page.press("Control+K", "Control+O", "Control+N");
  await expect.poll(() => ran).toEqual(["New"]);

  // Set before the click, or the frame's message could arrive with nobody listening.
  await page.evaluate("onmessage = () => (self.frameHasFocus = true)");
  await page.click("iframe");
  await page.waitFor("self.frameHasFocus");
  // The page's own listeners do not hear keys pressed in the frame, so this time nobody claims
  // Ctrl+K and "Search" runs.
  await page.press("Control+K");
  await expect.poll(() => ran).toEqual(["New", "Search"]);
});

test("the bar takes its room, follows the menu, and works by mouse", async () => {
  const { window, page } = await withBar();
  await page.waitFor("getComputedStyle(document.body).paddingTop === '28px'");
  await driver.choose(window, "Second");
  // The bar must be there again in the reloaded document, and must then follow a menu that is
  // replaced while the window is open.
  await page.reload();
  shell.menu = [{ label: "文件", submenu: [action("新建"), { label: "关闭", role: "close-window" }] }];
  await driver.choose(window, "新建");
  await expect.poll(() => ran).toEqual(["Second", "新建"]);
  await driver.choose(window, "关闭");
  await expect.poll(() => window.isDestroyed()).toBe(true);
});

test("the bar works by keyboard, unheard by the page, and gives the focus back", async () => {
  const { window, page } = await withBar();
  await (await driver.overlay(window)).see({ label: "File" });
  await page.click("input");
  // The first Down opens "File" on "New", the next goes to "Search", and the third passes the
  // disabled "Off" and the separator to reach "Recent". Right opens its submenu on "First", Down
  // moves to "Second", and Enter runs it.
  await page.press("F10", "Down", "Down", "Down", "Right", "Down", "Enter");
  // Right moves from "File" to "Edit", Enter opens that menu, Left goes over to "File", and "s"
  // picks "Search".
  await page.press("Alt", "Right", "Enter", "Left", "s", "Enter");
  await page.press("Alt", "Escape", "x");
  await expect.poll(() => ran).toEqual(["Second", "Search"]);
  // The page hears the keys that enter the bar, but none pressed inside it. The "x" lands in the
  // input because Escape has given the focus back.
  expect([await page.text("input"), await page.evaluate("keys")]).toEqual(["x", ["F10", "Alt", "Alt", "x"]]);
});

test("the bar works by mouse while the page shows a modal dialog", async () => {
  const { window, page } = await withBar();
  const overlay = await driver.overlay(window);
  const { x, y } = await overlay.box({ label: "File" });
  // A modal dialog makes the rest of the document inert, yet the bar must still take the click.
  await page.evaluate(`document.body.appendChild(document.createElement("dialog")).showModal()`);
  await page.click({ x: x + 5, y: y + 5 });
  await overlay.click({ label: "New" });
  await expect.poll(() => ran).toEqual(["New"]);
});

test("editing items work on what was selected before the menu opened", async () => {
  const { window, page } = await withBar();
  // The double click selects the single word of the paragraph, and opening the menu must not lose
  // that selection.
  await page.click({ x: 10, y: (await page.box("p")).y + 8 }, { count: 2 });
  await driver.choose(window, "copy");
  await expect.poll(() => driver.clipboardText()).toBe("Words");
  await page.fill("input", "old");
  await driver.choose(window, "select-all");
  // Pasting has to wait for the selection, or the text would be added to "old" instead of
  // replacing it.
  await page.waitFor("document.activeElement.selectionStart === 0");
  await driver.choose(window, "paste");
  await expect.poll(() => page.text("input")).toBe("Words");
});

test("zoom holds for all windows", async () => {
  const other = await open();
  const { page } = await open();
  // The unshifted "=" must count as Plus. One step multiplies the zoom by 1.1, which the other
  // window has to show as well.
  await page.press("CmdOrCtrl+=");
  await other.page.waitFor("Math.abs(devicePixelRatio - 1.1) < 0.01");
  await page.press("CmdOrCtrl+0");
  await other.page.waitFor("devicePixelRatio === 1");
});

test("the developer tools show the page", async () => {
  const { page } = await open();
  await page.press("F12");
  const engine = await shell.engines.get();
  const toolsShow = async () => {
    const { targetInfos } = await page.send<{ targetInfos: { targetId: string; type: string; url: string }[] }>(
      "Target.getTargets",
    );
    // The tools are a target of their own, known by their address. Finding the page's "Words" in
    // their document, shadow trees included, proves that they show the inspected page and have not
    // merely opened.
    const target = targetInfos.find(({ url }) => url.startsWith("devtools:"));
    const tools = target && (await engine.attachAgain(target));
    return JSON.stringify(await tools?.send("DOM.getDocument", { depth: -1, pierce: true })).includes("Words");
  };
  await expect.poll(toolsShow, { timeout: 50_000, interval: 300 }).toBe(true);
});

test("a popup stays inside the window, and a click beside it chooses nothing", async () => {
  const { window, page } = await open();
  const overlay = await driver.overlay(window);
  const items = [action("One"), { separator: true } as const, action("Two")];
  // The point lies 10 pixels from the right and bottom edges of a 900 by 700 window, so the menu
  // has to move to fit.
  window.popup(items, { x: 890, y: 690 });
  expect(await driver.menus(window)).toEqual(["One", "Two"]);
  const { x, y, width, height } = await overlay.box("[role=menu]");
  expect([x + width <= 900, y + height <= 700]).toEqual([true, true]);
  await page.click({ x: 5, y: 5 });
  await overlay.gone("[role=menu]");

  window.popup(items, { x: 10, y: 10 });
  await driver.choose(window, "Two");
  // Just "Two" is in the list, which also proves that the click beside the first popup ran
  // nothing.
  await expect.poll(() => ran).toEqual(["Two"]);
});
