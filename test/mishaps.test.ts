// What goes wrong around the user's work must not cost them any of it.
import { mkdirSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { BOX } from "../src/testing/composer";
import { openApp } from "../src/testing/open-app";
import { popOut, secondWindow, showProjectSession } from "../src/testing/panes";
import { addSession, listedSession, row } from "../src/testing/sidebar";

test("with a state file that cannot be written, sessions still end and show, and the app quits and starts again", async () => {
  const app = await openApp();
  const { workspaceId } = await app.addProject();
  const state = join(app.home, ".config/tolvan-desktop/desktop-state.json");
  // A folder in the file's place makes each write to that path fail, whatever rights the user
  // running the test has. The real file is set aside rather than deleted, so that it can come back
  // before the restart.
  renameSync(state, `${state}.aside`);
  mkdirSync(state);
  allowErrors(/desktop-state\.json is a folder/);

  const sessionId = await addSession(app, workspaceId, "Unseen");
  await expect.poll(() => app.driver.notices()).toMatchObject([{ body: "Unseen" }]);
  await app.page.click(row("Unseen"));
  await app.page.see({ text: "Done." });
  // Opening the row marks the session read, although nothing about it could be written to disk.
  expect(await listedSession(app, sessionId)).toMatchObject({ unread: false });

  await app.quit();
  // rmdirSync takes away only an empty folder, so this also fails if anything was put inside it
  // meanwhile.
  rmdirSync(state);
  renameSync(`${state}.aside`, state);
  await app.restart();
  await app.page.see(row("Unseen"));
});

test("a reloaded page no longer counts as showing the session that it showed", async () => {
  const app = await openApp();
  const sessionId = await addSession(app, (await app.addProject()).workspaceId, "Shown");
  await app.page.click(row("Shown"));
  await app.page.see({ text: "Done." });
  await app.page.reload();
  // The row is only looked at, not clicked: a click would show the session again and spoil the
  // check.
  await app.page.see(row("Shown"));

  app.server.reply("Again.");
  await app.request("session.prompt", { sessionId, text: "More", images: [] });
  // Two messages from the first exchange and two from this one make 4, so the count proves the new
  // reply has arrived before unread is judged.
  await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ messageCount: 4, unread: true });
});

test("a panel in a window of its own does not count as showing its session", async () => {
  const app = await openApp();
  const { sessionId } = await showProjectSession(app);
  await app.request("panel.open", { sessionId, pane: "files" });
  await popOut(app);
  // The main window leaves the session, so that the panel's window is the only one still tied to
  // it.
  await app.page.click({ text: "New session", within: "nav" });
  await app.page.see({ text: "Start with an idea" });

  app.server.reply("Again.");
  await app.request("session.prompt", { sessionId, text: "More", images: [] });
  await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ messageCount: 4, unread: true });
});

test("a message that the agent refuses is back in the message box", async () => {
  const app = await openApp();
  await addSession(app, (await app.addProject()).workspaceId, "Hello");
  await app.page.click(row("Hello"));
  await app.page.see({ text: "Done." });
  // Signing out after the first reply leaves the next prompt without an account to run with.
  await app.request("auth.signOut", { providerId: "scripted" });

  await app.page.fill("textarea", "A long thought");
  await app.page.press("Enter");
  await app.page.see({ text: /scripted/i, within: ".transcript" });
  await app.page.waitFor(`document.querySelector("textarea").value === "A long thought"`);
});

test("a message that is refused after its window has closed is back in another one", async () => {
  // The hook reads the prompt from its input. "Hello" has no "thought" in it and passes at once
  // with 0; "A long thought" waits for the file named closed and is then refused with 2.
  const command = `grep -q thought || exit 0; while [ ! -e "$HOME/closed" ]; do sleep 0.1; done; exit 2`;
  const hooks = { UserPromptSubmit: [{ hooks: [{ type: "command", command }] }] };
  const app = await openApp({ settings: { hooks } });
  await addSession(app, (await app.addProject()).workspaceId, "Hello");
  await app.page.click(row("Hello"));
  await app.request("window.new", {});
  const other = await secondWindow(app);
  await other.click(row("Hello"));
  await other.fill(BOX, "A long thought");
  await other.press("Enter");
  // The emptied box shows that the message was taken. Closing the window earlier would test an
  // unsent draft instead.
  await expect.poll(() => other.text(BOX)).toBe("");

  app.shell.windows()[1]?.close();
  await expect.poll(() => app.shell.windows()).toHaveLength(1);
  // Only now may the hook end, so the refusal comes when the first window is the only one left to
  // take the text.
  writeFileSync(join(app.home, "closed"), "");
  await expect.poll(() => app.page.text(BOX)).toBe("A long thought");
});
