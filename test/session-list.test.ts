// The requests on workspaces and whole sessions that reach the user's desktop: dialogs, clipboard, file manager.
import { readFileSync, truncateSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { HostedSession } from "../src/main/session/session-host/hosted-session";
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { answered, asked, branchOf } from "../src/testing/entries";
import { openApp } from "../src/testing/open-app";
import { editFile, panelTab } from "../src/testing/panes";
import { openStoredSession, storeSession } from "../src/testing/stored-session";

test("a session outlives a restart, and travels through an export and a picked import", async () => {
  const app = await openApp();
  const { workspaceId } = await app.addProject();
  const sessionId = await app.createSession(workspaceId);
  const sessions = async () => (await app.snapshot<WorkspacesSnapshot>("workspaces")).sessions;
  app.server.reply("Hello.");
  await app.request("session.prompt", { sessionId, text: "a/b: c", images: [] });
  await expect.poll(sessions).toMatchObject([{ title: "a/b: c", state: "idle", messageCount: 2, unread: true }]);

  await app.restart();
  await expect.poll(sessions).toMatchObject([{ id: sessionId, unread: true }]);
  const file = join(app.home, "out.jsonl");
  const save = vi.spyOn(app.shell.dialogs, "saveFile").mockResolvedValueOnce(null).mockResolvedValueOnce(file);
  expect(await app.request("session.export", { sessionId, format: "html" })).toBeNull();
  expect(await app.request("session.export", { sessionId, format: "jsonl" })).toEqual({ file });
  expect(save.mock.calls.map(([, options]) => options.path)).toEqual(["a-b- c.html", "a-b- c.jsonl"]);

  const importing = () => app.request("session.import", { file, workspaceId });
  await expect(importing()).rejects.toThrow("Pick the session file to import first.");
  vi.spyOn(app.shell.dialogs, "pickFile").mockResolvedValue(file);
  expect(await app.request("session.importPick", {})).toMatchObject({ file, messages: 2 });
  const imported = await importing();
  await expect(importing()).rejects.toThrow("Pick the session file to import first.");

  const reply = (await app.request("session.tree", imported)).entries.find(({ kind }) => kind === "assistant");
  await app.request("session.copyEntry", { ...imported, entryId: reply?.id ?? "" });
  expect(await app.driver.clipboardText()).toBe("Hello.");
  await app.request("session.delete", { sessionId });
  expect(await sessions()).toMatchObject([{ id: imported.sessionId, title: "a/b: c" }]);
});

test("a long conversation that was closed behind the settings is all there on the way back", async () => {
  const app = await openApp();
  const { page } = app;
  const branch = branchOf(asked("Read the notes"), answered("They are short."));
  const { sessionId, folder } = await openStoredSession(app, branch, { "notes.md": "Notes" });
  const other = storeSession(folder, branchOf(asked("Another"), answered("Yes.")));
  await editFile(app, sessionId, "notes.md", " unsaved");
  await page.fill("textarea", "A draft");
  await page.press("Control+,");
  await page.gone("textarea");

  const file = (await app.request("session.details", { sessionId })).file ?? "";
  const { length } = readFileSync(file);
  truncateSync(file, 130 * 2 ** 20);
  const closing = vi.spyOn(HostedSession.prototype, "dispose");
  await app.request("session.open", { sessionId: other });
  await expect.poll(() => closing.mock.calls.length).toBe(1);
  truncateSync(file, length);

  await page.click({ text: "← Back to sessions" });
  await page.see({ text: "They are short." });
  await page.see(panelTab("notes.md"));
  await page.see({ label: "Not saved" });
  await page.see({ text: "Notes unsaved", selector: ".cm-line" });
  expect(await page.evaluate(`document.querySelector("textarea").value`)).toBe("A draft");
});

test("a project needs a folder, and only what lies in it is revealed", async () => {
  const app = await openApp({ files: { "secret.txt": "" } });
  const { workspaceId, folder } = await app.addProject({ "src/a.ts": "" });
  const gone = join(app.home, "gone");

  await expect(
    app.request("workspace.create", { folder: gone, name: "G", icon: "G", color: "#000000" }),
  ).rejects.toThrow(`${gone} does not exist.`);
  await expect(app.request("file.reveal", { workspaceId, path: "../secret.txt" })).rejects.toThrow(
    "../secret.txt is outside the session's folder.",
  );
  await app.request("file.reveal", { workspaceId, path: "src/a.ts" });
  await app.request("workspace.reveal", { workspaceId });
  await expect.poll(() => app.driver.revealedPaths()).toEqual([join(folder, "src/a.ts"), folder]);
});
