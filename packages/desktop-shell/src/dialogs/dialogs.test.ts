/*
 * Drives the file and message dialogs as a user would, with keys and clicks on the overlay that a
 * window draws them in, and checks what the caller's promise gives. A test starts a dialog without
 * awaiting it, works the overlay, and awaits the answer last; awaiting first would hang, as nobody
 * would answer. Most tests share one app and its folder, so the folder that a dialog remembers
 * carries over from one test to the next. In typed paths `~` stands for that shared folder.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { sampleApp, sharedApp } from "../testing/sample-app";
import { processesWith } from "../testing/system";

/**
 * The names serve the checks below: "log 9" and "log 10" tell numeric order from alphabetic, the
 * dot marks a hidden file, and 300 rows make a list that has to be scrolled.
 */
const { shell, driver, folder, open } = sharedApp({
  "pages/index.html": `<input type="file" multiple>`,
  "Documents/notes.md": "",
  "Documents/log 10.jsonl": "",
  "Documents/log 9.jsonl": "",
  "Documents/.secret.jsonl": "",
  "Documents/work/weather/README": "",
  ...Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`many/${index}.jsonl`, ""])),
});
const { dialogs } = shell;
const documents = join(folder, "Documents");
/**
 * `cancel` is an index into `buttons`: 1, "Stay", is the answer of a dialog that closes without a
 * choice.
 */
const QUESTION = { title: "Sample", message: "Quit?", detail: "A session runs.", buttons: ["Quit", "Stay"], cancel: 1 };

async function openWithOverlay() {
  const { window } = await open();
  return { window, overlay: await driver.overlay(window) };
}

test("a folder is chosen, and another made, by keyboard alone; the next dialog starts where the last ended", async () => {
  const { window, overlay } = await openWithOverlay();
  const first = dialogs.pickFolder(window, { folder: documents });
  await overlay.see({ text: "work" });
  // The letter moves to the entry that starts with it, and Enter goes into that folder. Further
  // down, Control+Enter chooses the marked folder without going in.
  await overlay.press("w", "Enter");
  await overlay.see({ text: "weather" });
  await overlay.press("Down", "Control+Enter");
  expect(await first).toBe(join(documents, "work/weather"));

  // No folder is given. The last choice was `work/weather`, so its parent `work` is where this
  // dialog starts, and "weather" is in view again.
  const second = dialogs.pickFolder(window, { create: true });
  await overlay.see({ text: "weather" });
  await overlay.press("Shift+Tab", "Shift+Tab", "Shift+Tab", "Shift+Tab", "Enter");
  await overlay.type("weather\n");
  await expect.poll(() => overlay.text(".problem")).toMatch(/weather” already exists/);
  // The refused name is still in the field, so this makes it "weather-2".
  await overlay.type("-2\n");
  // An empty list shows that the dialog has gone into the new folder, which the next Enter then
  // chooses.
  await overlay.see(".list[data-empty^=Nothing]");
  await overlay.press("Enter");
  expect(await second).toBe(join(documents, "work/weather-2"));
  expect(existsSync(join(documents, "work/weather-2"))).toBe(true);
});

test("files are filtered, hidden ones shown on demand, and a wrong path is refused", async () => {
  const { window, overlay } = await openWithOverlay();
  const picked = dialogs.pickFile(window, { folder: documents, filter: { name: "Logs", extensions: ["JSONL"] } });
  const rows = () => overlay.texts("[role=option]");
  // Folders stay in the list whatever the filter says, "JSONL" matches the lower-case ending, and
  // 9 comes before 10.
  await expect.poll(rows).toEqual(["work", "log 9.jsonl", "log 10.jsonl"]);
  await overlay.click({ label: "Show hidden files" });
  await expect.poll(rows).toContain(".secret.jsonl");

  await overlay.fill({ label: "Path" }, "~/missing");
  await overlay.press("Enter");
  await overlay.see({ text: `“${folder}/missing” does not exist.` });
  await overlay.fill({ label: "Path" }, "~/many");
  await overlay.press("Enter");
  await overlay.wheel({ text: "0.jsonl" }, { y: 100_000 });
  await overlay.click({ text: "299.jsonl" }, { count: 2 });
  expect(await picked).toBe(join(folder, "many/299.jsonl"));
});

test("saving keeps the name's ending, and asks before it replaces", async () => {
  const { window, overlay } = await openWithOverlay();
  const saved = dialogs.saveFile(window, { path: join(documents, "notes.md") });
  await overlay.click({ label: "Save" });
  await overlay.see({ text: "Replace “notes.md”?" });
  // Enter on the question does not replace the file: the question goes, the dialog stays, and
  // Escape then cancels it.
  await overlay.press("Enter");
  await overlay.gone({ label: "Replace" });
  await overlay.press("Escape");
  expect(await saved).toBeNull();

  const renamed = dialogs.saveFile(window, { path: join(documents, "notes.md") });
  await overlay.see({ label: "Save" });
  // Typing replaces "notes" and leaves ".md", which gives "plan.md".
  await overlay.type("plan\n");
  expect(await renamed).toBe(join(documents, "plan.md"));

  const replaced = dialogs.saveFile(window, { path: "other.md" });
  await driver.answer(window, join(documents, "notes.md"));
  expect(await replaced).toBe(join(documents, "notes.md"));
});

test("one window shows its dialogs in turn; a reload or its closing cancels them", async () => {
  const { window, overlay } = await openWithOverlay();
  // All four are asked at once and queue up. The first is answered with 0, the reload cancels the
  // second, and closing the window cancels the third, which is in view, and the fourth, which has
  // not been drawn yet. A cancelled message gives its `cancel` index, 1, and a cancelled file
  // dialog gives null.
  const answers = Promise.all([
    dialogs.message(window, QUESTION),
    dialogs.pickFile(window),
    dialogs.message(window, QUESTION),
    dialogs.pickFolder(window),
  ]);
  await driver.answer(window, 0);
  await overlay.see({ text: "Choose a file" });
  await driver.page(window).reload();
  await overlay.see({ text: "Quit?" });
  window.close();
  expect(await answers).toEqual([0, null, 1, null]);
});

test("a dialog without a window gets one that the app never hears of", async () => {
  const heard: unknown[] = [];
  // Listening starts before the dialog, so that an event from the opening of its window would be
  // caught too.
  for (const event of ["page-created", "window-focused", "no-window-left"] as const)
    shell.on(event, () => heard.push(event));
  const answer = dialogs.message(null, QUESTION);
  await (await driver.overlay(null)).see({ text: "A session runs." });
  expect(shell.windows()).toEqual([]);
  await driver.answer(null, 0);
  expect([await answer, heard]).toEqual([0, []]);
});

test("a page's file input gets the same dialog, in the app's words, and may take several files", async () => {
  const { window, overlay } = await openWithOverlay();
  shell.texts = { ...shell.texts, chooseFileTitle: "选择文件" };
  await driver.page(window).click("input");
  await overlay.see({ text: "选择文件" });
  await overlay.fill({ label: "Path" }, "~/many");
  await overlay.press("Enter");
  await overlay.click({ text: "4.jsonl" });
  // Shift extends the choice from 4 up to 1, and Control then takes 2 out again, which leaves 1, 3
  // and 4.
  await overlay.click({ text: "1.jsonl" }, { modifiers: ["Shift"] });
  await overlay.click({ text: "2.jsonl" }, { modifiers: ["Control"] });
  await overlay.press("Enter");
  const names = "[...document.querySelector('input').files].map(({ name }) => name)";
  // Polled, because the files reach the input some time after the dialog has closed.
  await expect.poll(() => driver.page(window).evaluate(names)).toEqual(["1.jsonl", "3.jsonl", "4.jsonl"]);
});

test("what is asked first leaves the data folder free, and is asked by one start at a time", async () => {
  const { shell: fresh, driver: answering, folder: home } = sampleApp();
  const answer = fresh.askFirst(QUESTION);
  await (await answering.overlay(null)).see({ text: "A session runs." });
  // A second start on the same data folder while the first question is open. It gets the cancel
  // answer without anyone being asked.
  const { shell: later } = sampleApp({}, { arguments: ["--user-data-dir", fresh.dataFolder] });
  expect(await later.askFirst(QUESTION)).toBe(QUESTION.cancel);
  await answering.answer(null, 0);
  // No process of the first start may be left once its question is answered.
  expect([await answer, processesWith(home)]).toEqual([0, []]);
  // The data folder can still be changed after the question, and the lock is then taken on the new
  // one.
  fresh.dataFolder = join(home, "chosen");
  expect(await fresh.takeLock()).toBe(true);
});
