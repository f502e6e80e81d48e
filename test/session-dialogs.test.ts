// The dialogs that act on a whole session.
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { allowRefusal, openApp } from "../src/testing/open-app";
import { editFile, popOut, showProjectSession } from "../src/testing/panes";
import {
  addSession,
  CURRENT_ROW,
  chooseForSession,
  DIALOG,
  focused,
  inDialog,
  listedSession,
  NOTICE,
  ROWS,
  row,
} from "../src/testing/sidebar";

async function appWithSession(...messages: string[]) {
  const app = await openApp();
  const project = await app.addProject();
  return { app, ...project, sessionId: await addSession(app, project.workspaceId, ...messages) };
}

test("renaming needs a new name, and the Enter of an input method saves nothing", async () => {
  const { app } = await appWithSession("Refunds");
  const { page } = app;
  await chooseForSession(app, "Refunds", "Rename");
  await page.insertText(" Refunds ");
  await page.press("Enter");
  await page.see({ label: "Save", selector: ":disabled" });
  await page.press("CmdOrCtrl+A");
  await page.compose("tui");
  await page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
  await page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Escape", windowsVirtualKeyCode: 229 });
  await page.insertText("退款");
  await app.screenshots("rename");
  await page.press("Enter");
  await expect.poll(() => page.texts(ROWS)).toEqual(["退款"]);
  await page.gone(DIALOG);
});

test("deleting starts on Keep, and a refusal stays in the notice until dismissed", async () => {
  allowRefusal("session.delete", "Stop the run before deleting");
  const { app, sessionId } = await appWithSession("Refunds");
  const { page } = app;
  const hold = createHold();
  app.server.reply({ text: "Later.", hold });
  await app.request("session.prompt", { sessionId, text: "More", images: [] });
  await hold.reached;

  await chooseForSession(app, "Refunds", "Delete…");
  await expect.poll(() => focused(app)).toBe("Keep");
  await app.screenshots("delete");
  await page.click({ label: "Delete", within: DIALOG });
  await expect.poll(() => page.text(NOTICE)).toBe("session.delete failed: Stop the run before deleting the session.");
  await page.gone(DIALOG);
  await page.click({ label: "Dismiss" });
  await page.gone(NOTICE);

  hold.release();
  await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ state: "idle" });
  await chooseForSession(app, "Refunds", "Delete…");
  await page.click({ label: "Delete", within: DIALOG });
  await page.gone(ROWS);
});

test("deleting tells of the files whose unsaved changes go with the session, and leaves none of them", async () => {
  const app = await openApp();
  const { page } = app;
  const { sessionId } = await showProjectSession(app, { "a.txt": "disk" });
  await editFile(app, sessionId, "a.txt", ", typed here");
  await popOut(app);
  await chooseForSession(app, "Refunds", "Delete…");
  await page.see({ text: /^Your unsaved changes to a\.txt/, within: DIALOG });
  await page.press("Escape");
  app.shell.windows()[1]?.close();
  await page.see(".cm-content");

  await chooseForSession(app, "Refunds", "Delete…");
  await page.click({ label: "Delete", within: DIALOG });
  await page.gone(ROWS);
  await app.quit();
  expect(readdirSync(join(app.home, ".config/tolvan-desktop/drafts"))).toEqual([]);
});

test("what is exported comes back by import; leaving the save dialog keeps the export dialog", async () => {
  const { app } = await appWithSession("Refunds");
  const { page } = app;
  const file = join(app.home, "refunds.jsonl");
  await app.addProject({}, "newer");
  await chooseForSession(app, "Refunds", "Export…");
  await page.click({ label: "JSONL" });
  await app.screenshots("export");
  await page.click({ label: "Save as…" });
  await app.driver.answer(app.window, null);
  await page.click({ label: "Save as…" });
  await app.driver.answer(app.window, file);
  await page.gone(DIALOG);
  expect(readFileSync(file, "utf8")).toContain('"Refunds"');

  await app.driver.choose(app.window, "Import Session…");
  await app.driver.answer(app.window, file);
  await page.see({ text: "refunds.jsonl · 2 messages" });
  expect(await page.evaluate(`document.querySelector("${DIALOG} option:checked").label`)).toMatch(/^project · /);
  await app.screenshots("import");
  await page.click({ label: "Import" });
  await expect.poll(() => page.texts(ROWS)).toEqual(["Refunds", "Refunds"]);
  await page.see(CURRENT_ROW);
});

test("the information counts the session, and a fork keeps what came before the message", async () => {
  const { app, sessionId } = await appWithSession("Refunds", "Second\nline", "Third");
  const { page } = app;
  await chooseForSession(app, "Refunds", "Session info");
  await page.see({ text: /6 messages · 3 user · 3 assistant · 0 tool calls/ });
  await app.screenshots("session-info");
  await page.click({ label: "Copy ID" });
  await expect.poll(() => app.driver.clipboardText()).toBe(sessionId);
  await page.press("Escape");

  await chooseForSession(app, "Refunds", "Fork from a message…");
  await expect.poll(() => page.texts("[aria-label=Messages] button")).toEqual(["Refunds", "Second", "Third"]);
  await app.screenshots("fork");
  await page.click({ label: "Second", within: DIALOG });
  await page.click(CURRENT_ROW, { button: "right" });
  await page.click({ text: "Session info" });
  await page.see({ text: /2 messages · 1 user/ });
});

test("a session whose folder is gone goes on in another project", async () => {
  const { app, folder, sessionId } = await appWithSession("Refunds");
  await app.addProject({}, "other");
  await app.restart();
  await app.page.see(row("Refunds"));
  rmSync(folder, { recursive: true });
  await app.page.click(row("Refunds"));
  await app.page.see({ text: folder, within: DIALOG });
  expect(await app.page.evaluate(`document.querySelector("${DIALOG} select").textContent`)).not.toContain(folder);
  await app.screenshots("missing-folder");
  await app.page.click({ label: "Open", within: DIALOG });
  await app.page.see(CURRENT_ROW);
  expect(await app.request("session.details", { sessionId })).toMatchObject({ cwd: join(app.home, "other") });
});

test("a desktop command leaves the attachments alone, and a fork gives them back as attachments", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  const sessionId = await app.createSession(workspaceId);
  app.server.reply("It is not.");
  const text = 'Why is it red?\n\n<file name="icons.qrc">\n<file>a.png</file>\n<file>b.png</file>\n</file>';
  await app.request("session.prompt", { sessionId, text, images: [] });
  await page.click(row("Why is it red?"));
  await page.see({ text: "It is not." });
  await page.fill({ label: "Message" }, "/fork ");
  await page.press("Enter");
  await page.click(inDialog("Why is it red?"));
  await page.gone({ text: "It is not." });
  await page.see({ text: "icons.qrc" });
  await app.screenshots("forked-with-attachment");

  await page.fill({ label: "Message" }, "/name Hello");
  await page.press("Enter");
  await page.see(row("Hello"));
  await page.see({ text: "icons.qrc" });
});
