// Processes die, disks fill, folders go and files break: what the user wrote stays, and a sentence says what to do.
import {
  copyFileSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { createHold, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { describe, expect, test } from "vitest";
import { BOX, DOCK, IDLE, inTranscript, say } from "../src/testing/composer";
import { DATA, fillDisk, killBrowser, mountSmallDisk } from "../src/testing/faults";
import { tempFolder, writeFiles } from "../src/testing/folders";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { editFile, inPanel, showProjectSession } from "../src/testing/panes";
import { addSession, DIALOG, NOTICE, row } from "../src/testing/sidebar";

/**
 * The tests bring the app to a state worth keeping, such as a draft, an unsaved edit or an open
 * approval, cause a fault from outside the page, and read the result from the page, the disk and
 * the requests that reached the scripted model server. A restart keeps the same home folder, so
 * what is back afterwards must have been stored there. Holds and a plain request to the app fix
 * the moment of the fault, because text still on its way from the page would be lost for another
 * reason.
 */
const DISK_FULL = /The disk is full\. Free some space/;

const notice = (text: RegExp) => ({ text, selector: NOTICE });
/**
 * Returns the poll without a matcher; the caller adds one and awaits it, as in
 * inBox(app).toBe("Half").
 */
const inBox = (app: RunningApp) => expect.poll(() => app.page.text(BOX));

/**
 * Kills one part of the browser and waits for a window that is not the lost one. Comparing objects
 * matters: the old window may still be listed for a moment, so a count could be met too early.
 */
async function loseWindow(app: RunningApp, part: Parameters<typeof killBrowser>[1]): Promise<void> {
  const lost = app.window;
  await app.request("app.info", {}); // what the page has sent before has arrived
  killBrowser(app.home, part);
  await expect.poll(() => app.shell.windows().some((window) => window !== lost)).toBe(true);
}

describe.runIf(process.platform === "linux")("a window", () => {
  test.each(["engine", "pages", "helper"] as const)(
    "comes back as it was when the browser loses its %s",
    async (part) => {
      // A temporary folder of the test's own makes it possible to check at the end that the lost
      // browser left nothing behind.
      const temporary = tempFolder();
      const app = await openApp({ environment: { TMPDIR: temporary } });
      // Under this setting the app quits when its last window is closed, so a window lost in a
      // crash must not be taken for one that the user closed.
      await app.request("settings.setDesktop", { change: { kind: "closeLastWindow", value: "quit" } });
      const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one" });
      await editFile(app, sessionId, "a.txt", " two");
      // The reply waits until the draft has been typed. After the release three things are at
      // stake together: the draft, the unsaved edit and the open approval.
      const hold = createHold();
      app.server.reply({ ...toolCall("write", { path: "b.txt", content: "b" }), hold }, "Written.");
      await say(app, "Write b");
      await app.page.insertText("Half a thought");
      hold.release();
      await app.page.see(DOCK);

      await loseWindow(app, part);
      await app.page.see(notice(/was opened again/));
      await app.page.see(inPanel("one two"));
      await inBox(app).toBe("Half a thought");
      await app.screenshot(`lost-${part}`);
      // The run did not live in the lost window: the approval asked for before the fault can still
      // be answered, and the file gets written.
      await app.page.click({ label: /^Allow/, within: DOCK });
      await app.page.see(inTranscript("Written."));
      expect(readFileSync(join(folder, "b.txt"), "utf8")).toBe("b");
      await app.quit();
      // The folder of the app's own lock stays: there is one for each user.
      expect(readdirSync(temporary).filter((name) => !name.startsWith("tolvan-desktop-"))).toEqual([]);
    },
  );

  test("that is lost again and again gives way to a notification, which leads back", async () => {
    const app = await openApp();
    await app.page.fill(BOX, "Still here");
    // Two losses are made good by a new window; the third, below, is not.
    for (const _ of [1, 2]) {
      await loseWindow(app, "pages");
      await inBox(app).toBe("Still here");
    }
    await app.request("app.info", {});
    // Killed directly, because the helper would wait for a new window and this time none may come.
    killBrowser(app.home, "pages");
    await expect.poll(() => app.driver.notices()).toMatchObject([{ title: "Tolvan's window keeps stopping" }]);
    expect(app.shell.windows()).toEqual([]);
    // The click leads back to a window, and the draft has outlasted all three losses.
    app.driver.notices()[0]?.click();
    await inBox(app).toBe("Still here");
  });
});

test("drafts, attachments, edits and queued messages outlast a closed window and a quit, and go once sent", async () => {
  const app = await openApp({ files: { "notes.txt": "Attached words" } });
  await app.page.fill(BOX, "A new idea");
  // The Windows line end is there for the save further down, which has to keep it.
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one\r\n" });
  await editFile(app, sessionId, "a.txt", "two");
  const hold = createHold();
  // The reply begins and then stays open, so the next message has to queue.
  app.server.reply({ text: "Working on it", hold, holdAfter: 1 });
  await say(app, "First");
  await hold.reached;
  await say(app, "Queued");
  await app.page.see({ text: "Queued", within: ".queue" });
  await app.page.insertText("Half");
  const comment = { path: "a.txt", side: "new", start: 1, end: 1, text: "Why one?", code: ["one"] } as const;
  await app.request("session.addComment", { sessionId, comment });
  await app.page.dropFiles(BOX, [join(app.home, "notes.txt")]);
  await app.page.see({ label: "Remove notes.txt" });

  // The new window comes before the close, so the app is never without one. It must show the draft
  // of the new-session page.
  await app.request("window.new", {});
  app.window.close();
  await inBox(app).toBe("A new idea");
  await app.restart();
  await inBox(app).toBe("A new idea");
  await app.page.click(row("Refunds"));
  // The queue does not resume by itself after a quit: its message is back in the box, together
  // with the words that were half typed.
  for (const words of ["Half", "Queued"]) await inBox(app).toContain(words);
  const { comments } = await app.session(sessionId);
  expect(comments).toMatchObject([{ ...comment, sent: false }]);
  await app.request("session.removeComment", { sessionId, commentId: comments[0]?.id ?? "" });
  await app.page.see(inPanel("two"));
  await app.screenshot("after-quit");

  await app.page.click(".cm-content");
  await app.page.press("Control+S");
  // The editor came back with its unsaved text, and saving adds to the line without changing the
  // file's \r\n.
  await expect.poll(() => readFileSync(join(folder, "a.txt"), "utf8")).toBe("one\r\ntwo");
  // Only now: a notice about what was restored could come late.
  expect(await app.page.texts(NOTICE)).toEqual([]);
  app.server.reply("Read.");
  // Nothing is typed, since the box already holds the restored text; the attachment goes along
  // with it.
  await say(app, "");
  await app.page.see(inTranscript("Read."));
  expect(app.server.requests.at(-1)?.lastText).toContain("Attached words");
  // The one draft left is "A new idea", which was never sent. The session's own must go after the
  // send, and the quit below must not write them again.
  await expect.poll(() => readdirSync(join(app.home, DATA, "drafts"))).toHaveLength(1);
  await app.quit();
  expect(readdirSync(join(app.home, DATA, "drafts"))).toHaveLength(1);
});

test("a window for one session leaves what was typed elsewhere to the next main window", async () => {
  const app = await openApp();
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  app.server.reply("Done.");
  // Sent by request, so the page stays on the new-session view and the finished run is told by a
  // notification. Its click opens a window for that one session.
  await app.request("session.prompt", { sessionId, text: "Go", images: [] });
  await expect.poll(() => app.driver.notices()).toHaveLength(1);
  await app.page.fill(BOX, "A new idea");
  await app.request("app.info", {}); // what the page has sent before has arrived
  app.window.close();
  app.driver.notices()[0]?.click();
  await app.page.see(inTranscript("Done."));

  app.driver.clickTray("Open Tolvan");
  // The session's window is open already, so the main window is the second, and its box has to be
  // read through its own page.
  const [, main] = app.shell.windows();
  await expect.poll(() => main && app.driver.page(main).text(BOX)).toBe("A new idea");
});

test("a first message that waits for the question of trust outlasts a quit", async () => {
  const app = await openApp();
  // A settings file in the project is what raises the question of trust. The quit comes while the
  // dialog is open, before the message has gone anywhere.
  await app.addProject({ ".tolvan/settings.json": "{}" });
  await app.page.reload();
  await say(app, "A long first thought");
  await app.page.see(DIALOG);
  await app.restart();
  await inBox(app).toBe("A long first thought");
});

test("a first task outlasts a quit, without a model on the new-session page, and in a session that has no file", async () => {
  const app = await openApp({ provider: false });
  const { workspaceId } = await app.addProject();
  await app.page.see({ text: "No models yet." });
  await say(app, "My first task");
  await app.page.see(".home [role=alert]");
  // With no model the message is refused: the text returns to the box, and no empty session may be
  // left over.
  await inBox(app).toBe("My first task");
  expect(await app.snapshot("workspaces")).toMatchObject({ sessions: [] });
  await app.screenshots("first-task-without-model");

  const sessionId = await app.createSession(workspaceId);
  await app.request("drafts.keep", { draft: { kind: "text", sessionId, text: "Never sent" } });
  await app.restart();
  // The session did not outlast the restart, so its draft joins the one of the new-session page,
  // with a blank line between them. Sorting makes the order of the two irrelevant.
  await expect
    .poll(async () => (await app.page.text(BOX)).split("\n\n").sort())
    .toEqual(["My first task", "Never sent"]);
});

test("a data folder that is gone is named at the start, and not made anew", async () => {
  const folder = join(tempFolder(), "drive");
  // The pointer names a folder that was never made, as if its drive were not connected.
  const app = await openApp({ files: { [`${DATA}/location.json`]: JSON.stringify({ folder }) } });
  await app.page.see({ text: /^Your data folder .*drive is missing.*location\.json/, selector: NOTICE });
  await app.screenshots("data-folder-gone");
  const pointer = join(app.home, DATA, "location.json");
  // Making the folder would start the app with empty data in the wrong place, and dropping the
  // pointer would lose the way back to the real data.
  expect([existsSync(folder), existsSync(pointer)]).toEqual([false, true]);

  // The data to copy from there is as far away.
  const source = { agent: join(folder, "agent"), desktop: join(folder, "desktop") };
  // Now the data folder itself exists and the source is missing. The start has to name the source
  // and must not create it either.
  writeFileSync(pointer, JSON.stringify({ folder: tempFolder(), source }));
  await app.restart();
  await app.page.see({ text: /^Your data folder .*drive.agent is missing/, selector: NOTICE });
  expect(existsSync(folder)).toBe(false);
});

test("a refused key gives back what waits; a model server that dies in the middle of a reply does not", async () => {
  // Without retries the first refusal is final, so the test need not wait through further
  // attempts.
  const app = await openApp({ settings: { retry: { enabled: false } } });
  await showProjectSession(app);
  const hold = createHold();
  // The tool call keeps the run open while a message is queued. The refusal answers the request
  // that follows the tool, and so it meets a message that is still waiting.
  app.server.reply(
    { ...toolCall("todo_write", { todos: [] }), hold },
    { error: { status: 401, message: "Unknown key" } },
  );
  await say(app, "Look");
  await hold.reached;
  await say(app, "👍 Then test", "Alt+Enter");
  await app.page.see({ text: "👍 Then test", within: ".queue" });
  await app.page.insertText("👀 And");
  hold.release();
  await app.page.see(inTranscript(/Check its API key/));
  // The queued message comes first, then a blank line, then what was being typed.
  await inBox(app).toBe("👍 Then test\n\n👀 And");
  // Each emoji takes two UTF-16 units. A cursor placed by another count would put the new word
  // somewhere other than the end.
  await app.page.insertText(" lint");
  await inBox(app).toBe("👍 Then test\n\n👀 And lint");
  await app.screenshot("key-refused");
  await app.page.fill(BOX, "");
  // Nothing ever releases this hold, so the reply stays half sent until the server is closed.
  app.server.reply({ text: ["So far", " so good"], hold: createHold(), holdAfter: 1 });
  await say(app, "First");
  await app.page.see(inTranscript("So far"));
  await say(app, "Second");
  await app.page.see({ text: "Second", within: ".queue" });
  await app.server.close();

  await app.page.see(inTranscript(/nothing answers at its address\. Check that it is running/));
  // Here the queued message goes into the conversation and not back to the box, and the part of
  // the reply that had arrived is kept.
  for (const text of ["First", "So far", "Second"]) await app.page.see(inTranscript(text));
  await app.screenshot("server-gone");
});

test("a project folder that goes during a run is not made again, and the conversation and the panes say so", async () => {
  allowRefusal("files.list", "no longer exists");
  allowErrors(/^Could not watch \S+ Error: ENOENT/);
  const app = await openApp();
  const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one" });
  await editFile(app, sessionId, "a.txt", " two");
  // The path has a folder of its own, so a write that simply made missing parents would bring the
  // whole project folder back.
  app.server.reply(toolCall("write", { path: "src/b.txt", content: "b" }), "I could not.");
  await say(app, "Write b");
  await app.page.see(DOCK);
  // The folder goes while the approval is open, that is after the call was made and before it
  // runs.
  renameSync(folder, `${folder}-moved`);
  await app.page.click({ label: /^Allow/, within: DOCK });

  const gone = /no longer exists\. Put it back/;
  await app.page.see(inTranscript(gone));
  expect(existsSync(folder)).toBe(false);
  await app.page.see(inPanel("one two"));
  await app.screenshot("folder-gone-editor");
  await app.request("panel.open", { sessionId, pane: "changes" });
  await app.page.see(inPanel(gone));
  await app.screenshot("folder-gone-changes");
  await app.request("panel.open", { sessionId, pane: "files" });
  await app.page.see(inPanel(gone));
  await app.screenshot("folder-gone-files");

  renameSync(`${folder}-moved`, folder);
  // Once the folder is back, the unsaved edit can still be written, so the editor has kept its
  // text through the fault.
  await app.request("files.open", { sessionId, path: "a.txt", lines: null });
  await app.page.click({ label: "Save" });
  await expect.poll(() => readFileSync(join(folder, "a.txt"), "utf8")).toBe("one two");
});

describe("a full disk", () => {
  // 2,000 times five characters less the last space: 9,999 characters, meant not to fit on a disk
  // that has been filled.
  const LONG = "word ".repeat(2000).trim();

  test("under the project leaves the file whole and the edits in the editor", async ({ skip }) => {
    const app = await openApp();
    const { sessionId, folder } = await showProjectSession(app, { "a.txt": "one" });
    // Where the small disk cannot be mounted the test is skipped, since filling the real disk is
    // no alternative.
    if (!mountSmallDisk(folder, 1)) skip();
    await editFile(app, sessionId, "a.txt", LONG);
    // The result is a function that frees the space again.
    const free = fillDisk(folder);
    await app.page.press("Control+S");
    await app.page.see(notice(DISK_FULL));
    // A save that emptied the file before writing would leave it short or blank; the old text must
    // be whole.
    expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("one");
    await app.screenshot("full-project");
    free();
    await app.page.press("Control+S");
    await expect.poll(() => readFileSync(join(folder, "a.txt"), "utf8")).toBe(`one${LONG}`);
  });

  test("under the agent folder keeps a message that cannot be stored", async ({ skip }) => {
    const app = await openApp();
    if (!mountSmallDisk(app.agentDir, 1)) skip();
    await showProjectSession(app);
    const free = fillDisk(app.agentDir);
    await app.page.fill(BOX, LONG);
    await app.page.press("Enter");
    await app.page.see(inTranscript(DISK_FULL));
    await app.page.see(IDLE);
    await app.screenshot("full-agent");
    free();
    // The message that could not be stored waits in the queue, and Edit brings it back to the box.
    await app.page.click({ label: /^Edit/, within: ".queue" });
    app.server.reply("Stored.");
    await inBox(app).toBe(LONG);
    await app.page.press("Enter");
    await app.page.see(inTranscript("Stored."));
    // The failed attempt must not stay in the history, or the model would read the same message
    // twice.
    expect(app.server.requests.at(-1)?.messages.filter(({ text }) => text === LONG)).toHaveLength(1);
  });

  test("under the data folder is told of, does not keep the app from starting, and drafts catch up", async ({
    skip,
  }) => {
    const app = await openApp();
    // The app is stopped first, so the disk is mounted on a folder that nothing is using.
    await app.quit();
    const data = join(app.home, DATA);
    if (!mountSmallDisk(data, 64)) skip();
    const free = fillDisk(data);
    await app.restart();
    // Filled once more after the start, so that any space the start has freed cannot take the
    // draft.
    fillDisk(data);
    await app.page.fill(BOX, "Kept in the end");
    await app.page.see(notice(DISK_FULL));
    await app.screenshot("full-data");
    free();
    await app.restart();
    // The text was typed while nothing could be written and is not typed again: the app has to
    // store it once there is room.
    await inBox(app).toBe("Kept in the end");
  });
});

describe("a broken file", () => {
  const BROKEN = '{"half": ';

  test("that the app itself reads is named in the first window and never overwritten", async () => {
    const own = ["desktop-state.json", "location.json", "drafts/a.json"].map((name) => join(DATA, name));
    const agents = ["settings.json", "models.json", "auth.json", "trust.json"].map((name) => `.tolvan/agent/${name}`);
    const app = await openApp({ files: Object.fromEntries([...own, ...agents].map((name) => [name, BROKEN])) });
    const told = await app.page.text(NOTICE);
    await app.screenshot("broken-start");
    await app.quit();
    for (const name of [...own, ...agents]) {
      // Looks up the path the notice gives for each file, either under its own name or set aside
      // as name.invalid or name.invalid-2. Wherever it is, the content must be untouched. A file
      // the notice leaves out gives no path, and the name in the compared pair then tells which
      // one it was.
      const [file = ""] = new RegExp(`\\S*${name}(\\.invalid(-\\d+)?)?`).exec(told) ?? [];
      expect([name, existsSync(file) && readFileSync(file, "utf8")]).toEqual([name, BROKEN]);
    }
  });

  test("that lies on a drive which is away is named and left alone, and comes back with the drive", async () => {
    const app = await openApp();
    await addSession(app, (await app.addProject()).workspaceId, "Hello");
    await app.page.fill(BOX, "Half a thought");
    await app.quit();
    const drive = tempFolder();
    // Lists files only: a plain file stands for itself, a folder for the files at any depth in it.
    // The folders stay real, and just their contents become links.
    const moved = [`${DATA}/desktop-state.json`, `${DATA}/drafts`, ".tolvan/agent"].flatMap((place) => {
      const path = join(app.home, place);
      if (!statSync(path).isDirectory()) return path;
      const inside = readdirSync(path, { recursive: true, encoding: "utf8" }).map((name) => join(path, name));
      return inside.filter((name) => statSync(name).isFile());
    });
    for (const [index, file] of moved.entries()) {
      // Numbers serve as names on the drive, so files of the same name from different folders
      // cannot overwrite each other.
      copyFileSync(file, join(drive, String(index)));
      rmSync(file);
      symlinkSync(join(drive, String(index)), file);
    }
    // Every link now points at nothing, as when a drive is unplugged.
    renameSync(drive, `${drive}-away`);
    await app.restart();
    for (const name of ["settings.json", "models.json", "auth.json", "desktop-state.json", "drafts"])
      await app.page.see(notice(new RegExp(`${name}.* is a link to .*Put that right`)));
    await app.screenshots("drive-away");
    // These steps give the app reasons to write to the files that are away. It must not put new
    // ones in their place.
    await app.request("settings.setDesktop", { change: { kind: "accent", value: "pink" } });
    await app.addProject({}, "other");
    await app.quit();
    renameSync(`${drive}-away`, drive);
    await app.restart();
    await inBox(app).toBe("Half a thought");
    await app.page.see(row("Hello"));
    expect(await app.page.texts(NOTICE)).toEqual([]);
    // Replacing a file by renaming a new one over it would turn a link into a plain file and cut
    // the user's data off from the drive; the list names each link lost that way.
    expect(moved.filter((file) => !lstatSync(file).isSymbolicLink())).toEqual([]);
  });

  test("that a session reads is named in the session, which still works", async () => {
    const app = await openApp();
    const { workspaceId, folder } = await app.addProject();
    // Without trust the project's settings file would not be read, and its fault could not be
    // told.
    await app.request("trust.decide", { folder, choice: "trust" });
    const { file } = await app.request("session.details", {
      sessionId: await addSession(app, workspaceId, "Headless"),
    });
    await addSession(app, workspaceId, "Hello");
    await app.quit();
    // The r+ flag writes over the beginning without emptying the file, so the head of the first
    // line is damaged and the rest stays.
    writeFileSync(file ?? "", BROKEN, { flag: "r+" });
    // The bracket is never closed, so this front matter cannot be parsed.
    const head = "---\nname: [x\n---\n";
    const files = { "mcp.json": BROKEN, "skills/x/SKILL.md": head, "agents/x.md": head, "extensions/x.ts": BROKEN };
    writeFiles(app.agentDir, files);
    writeFiles(folder, { ".tolvan/settings.json": BROKEN });

    await app.restart();
    await app.page.see(notice(/first line of .*\.jsonl is damaged/));
    await app.page.click(row("Hello"));
    // Each broken file must be named along with what to do about it. The s flag lets the two stand
    // on different lines.
    for (const name of [...Object.keys(files), "settings.json"])
      await app.page.see(inTranscript(new RegExp(`${name}.*Put that right`, "s")));
    // After all these faults the session still has to send a message and receive its reply.
    app.server.reply("Fine.");
    await say(app, "Go on");
    await app.page.see(inTranscript("Fine."));
    await app.screenshot("broken-session");
  });
});
