// Browser, designs, servers and subagents at once: nothing is lost, runs unasked, or is left behind.
import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { createHold, type Reply, toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import type { PageDriver } from "desktop-shell/testing";
import { expect } from "vitest";
import type { RequestName } from "../src/shared/ipc";
import { ROOT } from "../src/testing/app";
import { serveSite } from "../src/testing/browser";
import { DOCK, IDLE, inDock, inTranscript, say } from "../src/testing/composer";
import { DATA, processesWith } from "../src/testing/faults";
import { writeFiles } from "../src/testing/folders";
import { EVERYTHING } from "../src/testing/mcp-servers";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { inPanel, panelTab, popOut } from "../src/testing/panes";
import { startDriven } from "../src/testing/program";
import { sshTerminalTest, sshTest, testSshd } from "../src/testing/remote";
import { addSession, DIALOG, row } from "../src/testing/sidebar";
import { makeKey, SSH_USER, type Sshd } from "../src/testing/sshd";

/**
 * Six minutes for each of the two tests here; one poll in the second may take 90 seconds by
 * itself.
 */
const LONG = { timeout: 360_000 };
const NO_AGENT = { SSH_AUTH_SOCK: "" };
const PASSPHRASE = "open sesame";
/** The page may be asking git something as the connection ends. */
const LOST = /The connection (to atlas was lost|closed)/;

/**
 * The markup carries two marks that the first test follows to the saved file: the linked
 * files/shop.css, whose rule must end up in the page, and the word Cups, which a script replaces.
 */
const draw = (name: string) =>
  toolCall("design_write", {
    name,
    title: name,
    kind: "prototype",
    viewports: ["phone"],
    html: '<link rel="stylesheet" href="files/shop.css"><h1>Cups</h1>',
  });

/**
 * All prompts become calls of one reply, so the subagents are started together. The prompt doubles
 * as the description and must equal a key of the scripts given to playSubagents, which finds a
 * subagent's replies by it.
 */
const delegate = (prompts: string[], run_in_background: boolean): Reply => ({
  toolCalls: prompts.map((prompt) => ({
    name: "agent",
    arguments: { description: prompt, prompt, run_in_background },
  })),
});

/** The replies of each subagent, by its task. */
function playSubagents({ server }: RunningApp, scripts: Record<string, Reply[]>): void {
  // Each request takes the next reply from the front of its own list, so subagents that run side
  // by side cannot take one another's. The result is undefined when the first text has no script
  // or its list is used up; the main session's replies are queued with server.reply instead.
  server.respond(({ firstText }) => scripts[firstText]?.shift());
}

async function addRemoteProject(app: RunningApp, { port, home }: Sshd, identityFile: string | null): Promise<string> {
  const spec = { kind: "host", host: "127.0.0.1", port, user: SSH_USER, identityFile } as const;
  // The server has to be added first, because the project refers to it by the id that comes back.
  const { serverId } = await app.request("servers.add", { name: "atlas", spec });
  const look = { name: "shop", icon: "S", color: "#7C5CFA" };
  return (await app.request("workspace.createRemote", { machineId: serverId, path: home, ...look })).id;
}

async function designNames(app: RunningApp, sessionId: string): Promise<string[]> {
  return (await app.session(sessionId)).designs.designs.map(({ name }) => name);
}

/** All that was started for the user of this home folder. */
function processesOf(home: string): { id: number; line: string }[] {
  // A process counts if its command line has a path below the home folder or its environment names
  // that folder as HOME. Entries of /proc that are not processes, and processes that end or may
  // not be read, throw while being read and are left out.
  return readdirSync("/proc").flatMap((id) => {
    try {
      const [line, environment] = ["cmdline", "environ"].map((file) => readFileSync(`/proc/${id}/${file}`, "utf8"));
      // Both files separate their values with NUL. The slash and the NUL after the folder keep a
      // home such as /tmp/a from matching the processes of /tmp/ab.
      const isTheirs = line?.includes(`${home}/`) || environment?.includes(`HOME=${home}\0`);
      return isTheirs ? [{ id: Number(id), line: line ?? "" }] : [];
    } catch {
      return [];
    }
  });
}

// One session is carried through the whole test, and the steps build on each other: the cookie,
// the design and the tabs made in the first run are what the script, the move of the data folder
// and the clone are checked against later.
sshTest(
  "subagents and a script browse, draw and work on a server, and all of it moves with the data",
  LONG,
  async () => {
    allowErrors(LOST);
    const sshd = await testSshd();
    // Both files exist on the server only. The word is read by a subagent and by the script, and
    // the style sheet must turn up inside the saved design.
    writeFiles(sshd.home, { "shop.css": "h1{color:teal}", "word.txt": "Plates" });
    // Max-Age makes the cookie a lasting one, about 2.8 hours; a cookie without it would end with
    // the browser's session and could not show that the data survives a restart. The page at /who
    // puts the cookie into its title, where the model gets to see it.
    const site = await serveSite({
      "/sign": (response) => response.setHeader("Set-Cookie", "who=ada; Max-Age=9999").end("Mine"),
      "/who": "<script>document.title = document.cookie</script>",
    });
    const app = await openApp({
      files: { ".ssh/known_hosts": sshd.knownHost },
      settings: { defaultTools: ["read", "codemode"] },
      environment: NO_AGENT,
    });
    const { server, home } = app;
    // The key lies under a default name of ssh, since the project below is added without an
    // identity file. Its passphrase is what makes each new connection ask.
    sshd.authorize(makeKey(join(home, ".ssh/id_ed25519"), { passphrase: PASSPHRASE }));
    const passphraseAsked = () => app.page.see({ text: /^Enter the passphrase of /, within: DIALOG });
    // The line break at the end submits the dialog.
    const unlock = () => passphraseAsked().then(() => app.page.type(`${PASSPHRASE}\n`));
    // Adding the project connects to the server, which waits for the passphrase. Awaiting the two
    // one after the other would never get to the typing.
    const [workspaceId] = await Promise.all([addRemoteProject(app, sshd, null), unlock()]);
    const sessionId = await addSession(app, workspaceId, "Shop");
    await app.page.click(row("Shop"));
    await app.page.see({ text: "Shop", within: ".session-title" });
    const session = () => app.session(sessionId);
    // Sorted, because subagents that run at once may ask in either order.
    const asked = async () => (await session()).decisions.map(({ kind }) => kind).sort();
    const controls = async () => (await session()).browser.tabs.map(({ control }) => control.kind);
    const ends = (text: string) => app.page.see(inTranscript(text)).then(() => app.page.see(IDLE));

    // Three questions at once. An Enter that is held after the passphrase answers neither of the others.
    const working = createHold();
    // Each of the first three runs into a different question: Browse into one about a foreign
    // site, Draw into an approval, and Read into the passphrase, as its file is on the server.
    // Watch is for the later background run, and its last reply stays held.
    playSubagents(app, {
      Browse: [toolCall("browser_open", { url: `${site.foreign}/rival` }), "Seen."],
      Draw: [draw("basket"), "Drawn."],
      Read: [toolCall("read", { path: "word.txt" }), "Read."],
      Watch: [toolCall("browser_open", { url: `${site.local}/stock` }), { text: "Watched.", hold: working }],
    });
    // These replies go to the main run, which opens a tab of its own and then waits for three
    // subagents in the foreground. Its browser_read afterwards must still find its own page,
    // "Mine", and not the one Browse opened.
    server.reply(toolCall("browser_open", { url: `${site.local}/sign` }), delegate(["Browse", "Draw", "Read"], false));
    server.reply(toolCall("browser_read"), "All three are back.");
    // Cutting the connection before the prompt forces a new one during the run, and with it the
    // passphrase dialog on top of the other two questions.
    sshd.cut();
    await app.page.see({ text: /^Connect(ion lost|ing)/, within: ".session-title" });
    await app.request("session.prompt", { sessionId, text: "Share the work", images: [] });
    await passphraseAsked();
    await expect.poll(asked).toEqual(["approval", "site"]);
    // No browser view may be laid out in the window while the dialog is up.
    await expect.poll(() => app.driver.viewBounds(app.window)).toEqual([]);
    await app.screenshots("three-questions");
    await unlock();
    await app.page.gone(DIALOG);
    // Focus is put on the dock's last button, where a held Enter would do harm. The key event
    // after it is marked as a repeat, as if the Enter that closed the dialog had never been let
    // go.
    await app.page.evaluate(`document.querySelector(".dock footer button:last-child").focus()`);
    await app.page.send("Input.dispatchKeyEvent", { type: "keyDown", key: "Enter", text: "\r", autoRepeat: true });
    // "Plates" reaching the model shows that Read got through over the new connection. Only then
    // does it mean something that both other questions are still open, that there is no design and
    // that the foreign site was not asked for its page.
    await expect.poll(() => server.requests.map(({ lastText }) => lastText)).toContain("Plates");
    expect([await asked(), await designNames(app, sessionId)]).toEqual([["approval", "site"], []]);
    expect(site.asked.join()).not.toContain("/rival");
    await app.page.click(inDock(/^Allow once/));
    // The second click has to wait until the count is gone, or it could land on the question that
    // was just answered.
    await app.page.gone({ text: "1 of 2" });
    await app.page.click(inDock(/^Allow once/));
    await ends("All three are back.");
    // The subagent has browsed in a tab of its own, and its design outlasts the run.
    expect(server.requests.at(-1)?.lastText).toContain("Mine");
    expect([await controls(), await designNames(app, sessionId)]).toEqual([["user", "user"], ["basket"]]);

    // The script ties three places together: it reads the word on the server, puts it into the
    // design and prints the page of the session's own tab. So "Mine" in the next request comes
    // from the script's output.
    const code = `const newText = await tools.read({ path: "word.txt" });
    await tools.design_edit({ name: "basket", edits: [{ oldText: "Cups", newText }] });
    console.log(await tools.browser_read({}));`;
    server.reply(toolCall("codemode", { code }), "Scripted.");
    await say(app, "Use the word");
    await app.page.click(inDock(/^Allow once/));
    await ends("Scripted.");
    expect(server.requests.at(-1)?.lastText).toContain("Mine");

    // A tab that the user took from a subagent in the background stays theirs when the run ends.
    const waiting = createHold();
    // With true the main run goes on while Watch works. Its next reply is held, so that the tab is
    // taken over while both are still running.
    server.reply(delegate(["Watch"], true), { text: "It watches.", hold: waiting });
    await say(app, "Watch the stock");
    await working.reached;
    // The tab of Watch is the third, after the main run's and that of Browse. Waiting for the held
    // reply first makes sure that it is open.
    await app.request("browser.takeOver", { sessionId, tabId: "b3" });
    waiting.release();
    await ends("It watches.");
    expect(await controls()).toEqual(["user", "user", "taken-over"]);
    // Going back to before its start stops it.
    const entryId = (await app.request("session.forkPoints", { sessionId })).at(-1)?.entryId ?? "";
    await app.request("session.navigateTree", { sessionId, entryId, summary: { kind: "none" } });
    await expect.poll(controls).toEqual(["user", "user", "user"]);
    // The hold of this reply is never released, so the request can only have ended by being
    // dropped.
    expect(await server.requests.findLast(({ firstText }) => firstText === "Watch")?.ended).toBe("dropped");

    // The data moves, and the user clears the old place.
    mkdirSync(join(home, "drive"));
    await app.request("settings.setDataFolder", { folder: join(home, "drive"), copy: true });
    await app.restart();
    // With the old places gone, whatever still read from them would fail in the steps below, which
    // need the transcript, the cookie, the design and the server.
    for (const old of [".tolvan", `${DATA}/remote`, `${DATA}/desktop-state.json`])
      rmSync(join(home, old), { recursive: true });
    await app.page.click(row("Shop"));
    await unlock();
    await app.page.see(inTranscript("Scripted."));
    server.reply(toolCall("browser_open", { url: `${site.local}/who` }), "Still you.");
    await say(app, "Who am I?");
    await ends("Still you.");
    expect(server.requests.at(-1)?.lastText).toContain("who=ada");
    await app.request("design.save", { sessionId, target: { kind: "design", design: "basket" }, replace: false });
    // The s flag lets the pattern run across lines. It needs both the rule from shop.css and the
    // heading that the script changed from Cups to Plates.
    expect(readFileSync(join(sshd.home, "design/basket.html"), "utf8")).toMatch(/h1{color:teal}.*<h1>Plates</s);
    await app.request("session.clone", { sessionId });
    await expect.poll(() => app.page.texts(row("Shop"))).toHaveLength(2);
  },
);

sshTerminalTest("a delete and a quit leave nothing behind, a kill only a server's commands", LONG, async ({ skip }) => {
  // The counts of processes are read from /proc, which Linux has.
  skip(process.platform !== "linux");
  allowErrors(LOST);
  const [sshd, site] = await Promise.all([testSshd(), serveSite()]);
  const app = await openApp({
    files: {
      ".ssh/known_hosts": sshd.knownHost,
      ".tolvan/agent/mcp.json": JSON.stringify({ mcpServers: { everything: EVERYTHING } }),
    },
    environment: NO_AGENT,
  });
  const { server, home, driver } = app;
  // The shell puts the project folder in place of $PWD, so it appears in the command line and
  // devServers can tell this vite from others. The quotes keep paths with spaces whole.
  const command = `"${process.execPath}" "${join(ROOT, "node_modules/vite/bin/vite.js")}" --port 0 "$PWD"`;
  const { workspaceId, folder } = await app.addProject({
    ".tolvan/launch.json": JSON.stringify({ servers: [{ name: "web", command, port: site.port }] }),
  });
  const local = await addSession(app, workspaceId, "Here");
  const remote = await addSession(app, await addRemoteProject(app, sshd, sshd.keyFile), "There");
  const devServers = () => processesWith("vite.js", folder).length;
  // The whole command line must be equal, so a shell that merely has "sleep 300" in its arguments
  // is not counted.
  const remoteSleepers = () => processesOf(sshd.home).filter(({ line }) => line === "sleep\x00300\0");

  /** Ends in the remote session, whose run waits for an approval. */
  async function openAll(page: PageDriver, here: string, there: string): Promise<void> {
    // Requests go through the page and not through the app object, so that the same steps also
    // work for the separate program that is started at the end.
    const request = (name: RequestName, params: object) =>
      page.evaluate(`tolvan.request("${name}", ${JSON.stringify(params)})`);
    async function run(title: string, allowed: RegExp[], ...replies: Reply[]): Promise<void> {
      // Counted before the prompt is sent. With 5 requests so far and 4 replies, the run's last
      // request has index 8. Waiting for it does not wait for the end of the run, which matters
      // for the one that stops at an approval.
      const last = server.requests.length + replies.length - 1;
      server.reply(...replies);
      await page.click(row(title));
      await page.see({ text: title, within: ".session-title" });
      await say({ page }, "Go");
      for (const text of allowed) {
        await page.see({ text, within: DOCK });
        await page.click(inDock(/^Allow once/));
      }
      await server.request(last);
    }
    const look = toolCall("design_screenshot", { name: "basket" });
    await run("Here", [/design_write/], toolCall("browser_open", { url: site.local }), draw("basket"), look, "Open.");
    await request("browser.startServer", { sessionId: here, name: "web", command });
    // The two patterns pick out the approvals of the two bash calls, by /dev/null and by exec. The
    // write that follows gets no answer, so unasked.txt must never appear. One sleep is put in the
    // background by the shell, the other by the tool, which makes two.
    await run(
      "There",
      [/null/, /exec/],
      toolCall("bash", { command: "sleep 300 >/dev/null 2>&1 &" }),
      toolCall("bash", { command: "exec sleep 300", run_in_background: true }),
      toolCall("write", { path: "unasked.txt", content: "" }),
    );
    await request("terminal.open", { sessionId: there, shell: null });
    // Only some dev server is asked for, as one start may show up as several processes, while the
    // sleeps are exactly two.
    await expect.poll(() => [devServers() > 0, remoteSleepers().length]).toEqual([true, 2]);
  }

  await openAll(app.page, local, remote);
  await app.page.click(row("Here"));
  await app.page.see(inTranscript("Open."));
  await app.page.see(IDLE);

  // The page and the canvas go with the panel into its window.
  const views = () => app.shell.windows().map((window) => driver.viewBounds(window).length);
  const panel = await popOut(app);
  // The page has left the main window for the panel's. Once the panel shows the design instead,
  // neither window has a view.
  await expect.poll(views).toEqual([0, 1]);
  await panel.click(panelTab("Design"));
  await panel.see(inPanel("basket · Phone"));
  await expect.poll(views).toEqual([0, 0]);

  // Copies take the designs along, and start nothing.
  const file = join(home, "here.jsonl");
  const exported = app.request("session.export", { sessionId: local, format: "jsonl" });
  // The request stays open until its file dialog is answered, so both are awaited together; the
  // pick below works the same way.
  await Promise.all([exported, driver.answer(app.window, file)]);
  await Promise.all([app.request("session.importPick", {}), driver.answer(app.window, file)]);
  const imported = await app.request("session.import", { file, workspaceId });
  const cloned = await app.request("session.clone", { sessionId: local });
  for (const { sessionId } of [imported, cloned]) {
    expect(await app.session(sessionId)).toMatchObject({
      designs: { designs: [{ name: "basket" }] },
      browser: { tabs: [] },
      terminals: { tabs: [] },
    });
  }
  await app.request("session.delete", imported);
  await app.request("session.delete", { sessionId: local });
  // Deleting the session closes the window its panel was in and ends its dev server.
  await expect.poll(() => [app.shell.windows().length, devServers()]).toEqual([1, 0]);

  // The delete has just ended the dev server, so the copy starts one again to give the quit
  // something to clear up.
  await app.request("browser.startServer", { sessionId: cloned.sessionId, name: "web", command });
  await app.quit();
  // Everything sits in one flat list, so [0] means no process of either home and no open socket.
  const left = () => [...processesOf(home), ...processesOf(sshd.home), sshd.openSockets()];
  // What watches commands on a server looks once a minute in the end.
  await expect.poll(left, { timeout: 90_000 }).toEqual([0]);

  const program = await startDriven(home);
  // The original and the import are deleted, so "Here" is now the title of the clone alone.
  await openAll(program.page, cloned.sessionId, remote);
  // SIGKILL cannot be caught, so the program gets no chance to clean up. Its local processes and
  // its connections must end all the same.
  program.child.kill("SIGKILL");
  await expect.poll(() => [...processesOf(home), sshd.openSockets()]).toEqual([0]);
  // A server cannot tell a kill from a laptop that sleeps.
  expect(remoteSleepers()).toHaveLength(2);
  const ids = processesOf(sshd.home).map(({ id }) => `${id}`);
  // The sleeps that outlive the kill are ended by the test itself; they would otherwise stay for
  // up to five minutes.
  spawnSync("kill", ids);
  expect(readdirSync(sshd.home)).not.toContain("unasked.txt");
});
