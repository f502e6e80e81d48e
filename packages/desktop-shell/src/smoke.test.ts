/*
 * Drives a sample app through its menu, a picking dialog and a saving dialog, once in light and
 * once in dark, with three screenshots a round. It compares no results: it fails only when a step
 * throws, and the dialogs' answers are just printed. Both rounds share one app and window, so each
 * has to answer its dialogs before the next begins.
 */
import { test } from "vitest";
import { shellTexts } from "../../../src/shared/strings/shell-texts";
import { sampleApp } from "./testing/sample-app";

test("smoke", async () => {
  const app = sampleApp({
    "pages/index.html": `<style>:root{color-scheme:light dark;--shell-font:Inter,system-ui}body{padding-top:env(safe-area-inset-top);background:light-dark(#f7f7f9,#14151b)}</style><input aria-label=F><p id=o></p>`,
    "Documents/notes.md": "",
    "Documents/weather/a": "",
    "Documents/payments-service/a": "",
    "Documents/.hid": "",
    "Documents/session 2.jsonl": "",
    "Documents/session 10.jsonl": "",
    "Downloads/x": "",
  });
  const { shell, driver } = app;
  shell.menu = [
    {
      label: "File",
      submenu: [
        { label: "New Session", accelerator: "CmdOrCtrl+N" },
        { label: "New Window", accelerator: "CmdOrCtrl+Shift+N" },
        { separator: true },
        { label: "Recent", submenu: [{ label: "One" }, { label: "Two" }] },
        { label: "Import Session…", enabled: false },
        { label: "Settings…", accelerator: "CmdOrCtrl+," },
        { separator: true },
        { role: "close-window" },
        { role: "quit" },
      ],
    },
    { label: "Edit", submenu: [{ role: "copy" }] },
    { label: "View", submenu: [{ role: "zoom-in" }] },
    { label: "Help", submenu: [{ label: "About" }] },
  ];
  const { page, window } = await app.open("index.html#x", { menuBar: "shown", size: { width: 800, height: 560 } });
  const o = await driver.overlay(window);
  for (const t of ["light", "dark"] as const) {
    shell.theme.source = t;
    window.setColors(t == "dark" ? "#14151B" : "#F7F7F9");
    // The dialogs are in Chinese from here on, which the click on a Chinese label below relies on.
    // The menu keeps its English labels, as they were given in `shell.menu`.
    if (t == "dark") shell.texts = shellTexts("zh-CN");
    await o.click({ label: "File" });
    await o.hover({ label: "Recent" });
    await page.screenshot(`/tmp/shell/${t}-1.png`);
    await page.press("Tab");
    // Not awaited yet: the promise settles only once the dialog is answered further down.
    let p: Promise<unknown> =
      t == "dark"
        ? shell.dialogs.pickFile(window, { filter: { name: "Session", extensions: ["jsonl"] }, hidden: true })
        : shell.dialogs.pickFolder(window, { create: true });
    await o.see("dialog");
    await page.press("Down");
    await page.screenshot(`/tmp/shell/${t}-2.png`);
    await driver.answer(window, null);
    console.log(await p);
    p = shell.dialogs.saveFile(window, { path: "notes.md" });
    await o.see("dialog");
    // Only the light round accepts the name and waits for `.replacing`; the sample files already
    // hold a notes.md.
    if (t == "light") {
      await o.click("footer .accept");
      await o.see(".replacing");
    } else await o.click({ text: "新建文件夹" });
    await page.screenshot(`/tmp/shell/${t}-3.png`);
    await page.press("Escape");
    await driver.answer(window, "~/Documents/notes.md");
    console.log(await p);
  }
  await app.stop();
});
