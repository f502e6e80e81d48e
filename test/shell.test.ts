// A window's ways between its views, and the side panel's frame.
import { execFileSync } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { allItems } from "../src/shared/session";
import { BOX, say, startSession } from "../src/testing/composer";
import { allowRefusal, openApp } from "../src/testing/open-app";
import { secondWindow, showProjectSession } from "../src/testing/panes";
import { addSession, CURRENT_ROW, DIALOG, listedSession, row } from "../src/testing/sidebar";

// One walk through the history: One, Two, back to One, forward to Two, back to One, then a new
// session. Buttons and keys take turns, so both have to move through the same list.
test("back and forward follow the history, by button and by key", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  await addSession(app, workspaceId, "One");
  await addSession(app, workspaceId, "Two");
  // Called without titles, it waits until no row is marked as current, which is how the view of a
  // new session looks in the sidebar.
  const shows = (...titles: string[]) => expect.poll(() => page.texts(CURRENT_ROW)).toEqual(titles);
  await page.see({ label: "Back", selector: ":disabled" });

  await page.click(row("One"));
  await shows("One");
  await page.click(row("Two"));
  await shows("Two");
  await page.click({ label: "Back" });
  await shows("One");
  await page.press("Alt+ArrowRight");
  await shows("Two");
  await page.press("Alt+ArrowLeft");
  await shows("One");
  // At this point the history stands on One with Two still ahead. Going somewhere new drops what
  // lay ahead, so Forward has to be disabled afterwards although Two was reachable a moment ago.
  await app.driver.choose(app.window, "New Session");
  await shows();
  await page.see({ label: "Forward", selector: ":disabled" });

  await page.click({ label: "Toggle sidebar" });
  await page.gone({ label: "Projects and sessions" });
  // With the sidebar gone the main area has to move over to the window's left edge, not leave an
  // empty column there.
  expect((await page.box("main")).x).toBeLessThan(10);
});

test("going back opens a session again that was closed meanwhile", async () => {
  // The extension gives the test a command that replaces the running session with a new one from
  // inside, without a click in the sidebar.
  const extension = `export default (api) => api.registerCommand("anew", { handler: (_, ctx) => ctx.newSession() });`;
  const app = await openApp({ files: { ".tolvan/agent/extensions/anew.js": extension } });
  await startSession(app);
  await say(app, "/anew ");
  await expect.poll(() => app.page.texts(CURRENT_ROW)).toEqual(["New session"]);
  await app.page.see(row("Hello"));
  await app.page.click({ label: "Back" });
  // The text comes from the transcript of the first session, so it shows only when going back has
  // loaded the conversation again and not just marked its row.
  await app.page.see({ text: "At your service." });
});

test("back passes a session that does not open any more", async () => {
  // Declared before the app starts, because the first Back below makes session.open fail on
  // purpose.
  allowRefusal("session.open", "");
  const extension = `export default (api) => api.registerCommand("anew", { handler: (_, ctx) => ctx.newSession() });`;
  const app = await openApp({ files: { ".tolvan/agent/extensions/anew.js": extension } });
  await startSession(app);
  await say(app, "/anew ");
  await expect.poll(() => app.page.texts(CURRENT_ROW)).toEqual(["New session"]);
  await app.page.see(row("Hello"));
  // The files may go only after the new session is showing and the old one is listed. Back then
  // has an entry to go to, but nothing to load for it.
  rmSync(join(app.agentDir, "sessions"), { recursive: true });
  await app.page.click({ label: "Back" });
  await app.page.see({ text: /^session.open failed/, within: "main" });
  await app.screenshots("session-gone");
  // The failed entry still took a place in the history, so a second Back is needed to pass it.
  // That one lands on the start with its message box, where Back has nothing left and is disabled.
  await app.page.click({ label: "Back" });
  await app.page.see({ label: "Back", selector: ":disabled" });
  await app.page.see(BOX);
});

test("Settings opens in a main window that is left when a newer one has closed", async () => {
  const app = await openApp();
  await app.driver.choose(app.window, "New Window");
  // The second window has to have loaded before it is closed, so that it really was the newest one
  // in use.
  await (await secondWindow(app)).see(BOX);
  app.shell.windows()[1]?.close();
  await app.driver.choose(app.window, "Settings…");
  await app.page.see({ text: /Back to sessions/ });
  // No polling is needed, as the settings have already been seen in the first window. A count of
  // two would mean that the menu had opened another window for them.
  expect(app.shell.windows()).toHaveLength(1);
});

test("a panel's window goes when a move in the tree takes its last tab", async () => {
  const app = await openApp();
  const sessionId = await app.createSession((await app.addProject()).workspaceId, "yolo");
  // One prompt uses up two replies: the first asks for the command, the second answers once its
  // output is there.
  app.server.reply(toolCall("bash", { command: "echo built" }), "Built.");
  await app.request("session.prompt", { sessionId, text: "Build it", images: [] });
  // The run has to be over before its tool step is looked up and before the tree is moved.
  await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ state: "idle" });
  const step = allItems((await app.session(sessionId)).items).find(({ kind }) => kind === "tool");
  await app.request("terminal.showCommand", { sessionId, source: { kind: "step", id: step?.id ?? "" } });
  await app.request("panel.popOut", { sessionId });
  await (await secondWindow(app)).see(".terminal-screen");
  // The first fork point belongs to the only prompt, which stands before the tool step. Moving
  // there leaves the step off the current branch, so the tab that shows its output goes, and as it
  // was the panel's only tab, the window goes too.
  const [first] = await app.request("session.forkPoints", { sessionId });
  await app.request("session.navigateTree", { sessionId, entryId: first?.entryId ?? "", summary: { kind: "none" } });
  await expect.poll(() => app.shell.windows()).toHaveLength(1);
});

test("the appearance settings reach the page without a reload", async () => {
  const app = await openApp();
  // Reads the computed value of a CSS custom property in the live page, so a change shows here
  // only if it arrived without a reload.
  const token = (name: string) => app.page.evaluate(`getComputedStyle(document.body).getPropertyValue("${name}")`);
  const before = await token("--accent");
  await app.request("settings.setDesktop", { change: { kind: "accent", value: "cyan" } });
  await expect.poll(() => token("--accent")).not.toBe(before);
  await app.setLook({ language: "zh-CN" });
  // The language has a say in the type sizes too. The value is read once, without polling, so
  // setLook has to have reached the page when it resolves.
  expect(await token("--t-micro")).toBe("12px");
});

test("a popped-out panel is named after its tab and session, and goes with its last tab", async () => {
  const app = await openApp();
  const sessionId = await addSession(app, (await app.addProject()).workspaceId, "Refunds");
  await app.request("panel.open", { sessionId, pane: "files" });
  await app.request("panel.open", { sessionId, pane: "side-task" });
  await app.request("panel.popOut", { sessionId });
  const panel = await secondWindow(app);
  // The pane opened last is the one in front, so the title names the side task and not the files.
  // Waiting for the title also makes the next check count: a page that had not loaded would have
  // no such buttons either.
  await panel.waitFor(`document.title === "Side task · Refunds"`);
  expect(await panel.texts({ label: /^(Resize|Maximize) the panel/ })).toEqual([]);

  await panel.click({ label: "Files", selector: "[role=tab]" });
  await panel.see({ text: "Files · Refunds" });
  await app.screenshots("panel-window", panel);
  // Closing the tab in front must leave the window open with the other one. Only the close after
  // it, of the last tab, brings the number of windows back to one.
  await panel.click({ label: "Close Files" });
  await expect.poll(() => panel.texts("[role=tab]")).toEqual(["Side task"]);
  await panel.click({ label: "Close Side task" });
  await expect.poll(() => app.shell.windows()).toHaveLength(1);
});

test("a window hears what it was told before its page had loaded", async () => {
  const app = await openApp();
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one\n" });
  // The folder becomes a repository without a commit, so a.txt is a change that the changes pane
  // can offer to commit.
  execFileSync("git", ["init", "-q"], { cwd: folder });
  await app.request("panel.open", { sessionId, pane: "changes" });
  // Both requests start together, so the wish to commit is passed on while the new window's page
  // is still loading. Awaiting the first would give the page time and test nothing.
  await Promise.all([
    app.request("panel.popOut", { sessionId }),
    app.request("panel.passChanges", { sessionId, options: { commit: true } }),
  ]);
  await (await secondWindow(app)).see({ label: "Message", within: DIALOG });
});

test("with no window open, the tray opens a session in a window of its own, without a sidebar or settings", async () => {
  const app = await openApp();
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  // A single reply is enough: the run stops at the approval for make and never gets as far as
  // asking the model again.
  app.server.reply(toolCall("bash", { command: "make" }));
  await app.request("session.prompt", { sessionId, text: "Build it", images: [] });
  await app.page.see({ text: "waiting" });
  app.window.close();
  await expect.poll(() => app.shell.windows()).toEqual([]);

  // The tray's entry is made of the session's title and what it waits for. From here on app.page
  // has to stand for the window that this click opens, as the first one is closed.
  app.driver.clickTray("Build it · approval");
  await expect.poll(() => app.shell.windows()).toHaveLength(1);
  await app.page.see({ label: "Back" });
  await app.page.press("CmdOrCtrl+K");
  await app.page.see({ label: "Search sessions and files" });
  // The window began with this session, so there is nothing to go back to, although the button
  // itself is there.
  await app.page.see({ label: "Back", selector: ":disabled" });
  expect(await app.page.texts({ label: /^(Toggle sidebar|Projects and sessions)$/ })).toEqual([]);
  // Escape first closes the search. The shortcut for the settings then has to open a second
  // window, because this one shows a session and nothing else.
  await app.page.press("Escape", "CmdOrCtrl+,");
  await (await secondWindow(app)).see({ label: "Language" });
});
