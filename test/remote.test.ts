// Servers and the projects on them, in the real window and against OpenSSH's own server.
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import type { MessageOptions } from "desktop-shell";
import { expect } from "vitest";
import type { ServersView } from "../src/shared/servers";
import type { WorkspacesSnapshot } from "../src/shared/workspaces";
import { panelControl } from "../src/testing/changes";
import { BOX, DOCK, IDLE, inMenu, SUGGESTIONS, say } from "../src/testing/composer";
import { asked, branchOf } from "../src/testing/entries";
import { DATA } from "../src/testing/faults";
import { writeFiles } from "../src/testing/folders";
import { writeScript } from "../src/testing/git";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { inPanel } from "../src/testing/panes";
import { serverAsking, sshTerminalTest, sshTest, testSshd } from "../src/testing/remote";
import { addSession, DIALOG, focused, inDialog } from "../src/testing/sidebar";
import { makeKey, SSH_USER, type Sshd } from "../src/testing/sshd";
import { storeSession } from "../src/testing/stored-session";

/**
 * The space lets the last test type it in two halves. It is also what the first test looks for in
 * the files left on disk, so it should not be a text that turns up there for another reason.
 */
const PASSPHRASE = "open sesame";
/**
 * Twenty lines keep a change at the top and one at the bottom further apart than git's three lines
 * of context, so they become two hunks and one can be staged alone.
 */
const LINES = Array.from({ length: 20 }, (_, index) => `line ${index + 1}\n`).join("");
const NO_AGENT = { SSH_AUTH_SOCK: "" };

const inPage = (text: string | RegExp) => ({ text, within: "main" });
const said = (text: string | RegExp) => ({ text, within: DIALOG });

/**
 * Lays out the project directly on the server's disk. src/total.sh gives -1 while test.sh wants 3,
 * so the test passes only after the edit to 1 + 2. The server sets SSH_CONNECTION for what it
 * runs, so "over there" in the output proves where the command ran. The space in the folder's name
 * tries the quoting of paths on the way.
 */
function makeLedger(home: string) {
  const folder = join(home, "my ledger");
  writeFiles(home, { ".bash_profile": "PS1='$ '", "backups/old": "" });
  writeFiles(folder, { "src/total.sh": "echo $((1 - 2))\n", "notes.txt": LINES });
  writeScript(
    folder,
    "test.sh",
    '[ "$(sh src/total.sh)" = 3 ] && echo "Passed $(test -n "$SSH_CONNECTION" && echo over there)"',
  );
  // The last line break is cut off, so whoever compares a file's content with this has to trim the
  // expected text as well.
  const git = (...args: string[]) => execFileSync("git", args, { cwd: folder, encoding: "utf8" }).trimEnd();
  git("init", "-q", "-b", "main");
  // git refuses to commit without an identity. Kept in the repository, it also serves the commit
  // made from the window later.
  git("config", "user.name", "Ada");
  git("config", "user.email", "ada@example.com");
  git("add", "-A");
  git("commit", "-qm", "Start");
  // Reads past the application, so a test sees what really reached the server.
  return { folder, git, read: (path: string) => readFileSync(join(folder, path), "utf8") };
}

/** From the sidebar to the new project's page, by keyboard alone. */
async function importAndOpen(app: RunningApp, target: Sshd): Promise<void> {
  const { page } = app;
  await page.click({ text: "SSH", within: "nav" });
  await page.see(inPage("No servers yet"));
  await app.screenshots("servers-empty");
  await page.click({ label: "Add server" });
  await page.see(said("atlas"));
  await page.press("Space");
  await app.screenshots("import");
  await page.press("Enter");
  await page.gone(DIALOG);
  await page.see(inPage(`atlas · SSH config · 127.0.0.1:${target.port}`));

  await page.press("Tab", "Enter");
  await page.see(said("Unknown host key"));
  await page.see(said(/^SHA256:/));
  await app.screenshots("host-key");
  // Enter alone would refuse the unknown key. Accepting it takes a Tab first, which the next step
  // does.
  expect(await focused(app)).toBe("Cancel");
  await page.press("Tab", "Enter");
  await page.see(said(/^Enter the passphrase of /));
  // The line break submits. A wrong passphrase must bring the same question again and not end the
  // attempt.
  await page.type("wrong\n");
  await page.see(said("That passphrase did not open the key. Try again."));
  await app.screenshots("passphrase");
  await page.type(`${PASSPHRASE}\n`);

  await page.see(said("my ledger"));
  await page.press("ArrowDown", "ArrowDown", "Enter");
  await page.see(said("src"));
  await app.screenshots("folder-picker");
  await page.press("Tab", "Tab", "Enter");
  // Both fields come filled in: the address from the server's name and the chosen path, the name
  // from the folder and the server.
  await expect
    .poll(() => page.texts(`${DIALOG} input`))
    .toEqual([`atlas:${target.home}/my ledger`, "my ledger (atlas)"]);
  await app.screenshots("remote-workspace");
  await page.press("Enter");
  await page.see({ label: "Workspace: my ledger (atlas)" });
}

async function letTheAgentWork(app: RunningApp): Promise<void> {
  const { page, server } = app;
  // One reply is used up for each request: four tool calls, then the closing text. They have to be
  // queued before the prompt is sent.
  server.reply(
    toolCall("grep", { pattern: "echo \\$" }),
    toolCall("read", { path: "src/total.sh" }),
    toolCall("edit", { path: "src/total.sh", edits: [{ oldText: "1 - 2", newText: "1 + 2" }] }),
    toolCall("bash", { command: "./test.sh" }),
    "It adds up.",
  );
  await page.click(BOX);
  await page.insertText("Mend @tot");
  await page.see({ text: "src/total.sh", within: SUGGESTIONS });
  // The first Enter takes the suggested file, the second sends the message.
  await page.press("Enter", "Enter");
  // The edit and the command each wait for an approval. The search and the reading before them go
  // through without one.
  await page.see({ text: "Edit src/total.sh?" });
  await page.see({ text: /1 \+ 2/, within: DOCK });
  await page.click({ label: /^Allow once/, within: DOCK });
  await page.see({ text: /test\.sh/, within: DOCK });
  await page.click({ label: /^Allow once/, within: DOCK });
  await page.see({ text: "It adds up." });
  await page.see(IDLE);
  // Request 0 is the prompt itself, and requests 1 to 4 each bring back the result of the tool
  // call before. This holds only if nothing has asked the model earlier, so this function has to
  // come first in a test.
  expect(server.requests.slice(1, 5).map(({ lastText }) => lastText.trim())).toEqual([
    "src/total.sh:1: echo $((1 - 2))",
    "echo $((1 - 2))",
    "Applied 1 edit to src/total.sh.",
    "Passed over there",
  ]);
}

/**
 * xterm draws blanks as non-breaking spaces, which would never match an ordinary text. The result
 * is a promise and has to be awaited.
 */
function terminalShows({ page }: RunningApp, text: string) {
  return expect.poll(async () => (await page.texts(".xterm-rows")).join().replaceAll("\u00a0", " ")).toContain(text);
}

sshTerminalTest(
  "a folder behind a jump host is a project like any other, also after the link was cut",
  { timeout: 180_000 },
  async () => {
    const [gate, target] = await Promise.all([testSshd(), testSshd()]);
    const { folder, git, read } = makeLedger(target.home);
    // Only the gate has a key file here and an entry in known_hosts. The target's host key is
    // therefore unknown, and its own key has to be found under OpenSSH's default name, which is
    // where the passphrase comes in.
    const config = `Host atlas\n HostName 127.0.0.1\n Port ${target.port}\n ProxyJump gate
    Host gate\n HostName 127.0.0.1\n Port ${gate.port}\n IdentityFile ${gate.keyFile}`;
    const app = await openApp({
      files: { ".ssh/config": config, ".ssh/known_hosts": gate.knownHost },
      settings: { defaultTools: ["read", "edit", "grep", "bash"] },
      environment: NO_AGENT,
    });
    const { page, home } = app;
    await page.resize(1500, 900);
    target.authorize(makeKey(join(home, ".ssh/id_ed25519"), { passphrase: PASSPHRASE }));

    await importAndOpen(app, target);
    // The accepted key is added behind the entry that was there, and nothing else in the file
    // changes.
    expect(readFileSync(join(home, ".ssh/known_hosts"), "utf8")).toBe(gate.knownHost + target.knownHost);
    await letTheAgentWork(app);
    await page.see({ text: "Connected", within: ".session-title" });
    await page.click({ label: "Overview" });
    await page.see('[aria-description="Changes in src/total.sh"]');
    await page.see({ text: "Remote", within: ".overview" });
    await app.screenshots("remote-session");
    await page.click('[aria-description="Changes in src/total.sh"]');
    await page.see(inPanel(/1 \+ 2/));

    await page.click({ label: "Files", within: ".session-title" });
    await page.click(inPanel("notes.txt"));
    await page.click(".cm-content");
    await page.press("Control+Home");
    await page.insertText("first\n");
    await page.press("Control+End");
    await page.insertText("last\n");
    await page.press("Control+S");
    // Compared on the server's disk, so the save has gone through the connection. The two
    // insertions lie twenty lines apart.
    await expect.poll(() => read("notes.txt")).toBe(`first\n${LINES}last\n`);

    await page.press("Control+Shift+D");
    await page.click(".changes-scope");
    await page.see(inMenu(/^Uncommitted/));
    // For a project on a server the scope of the last turn must not be offered.
    expect(await page.texts("[role^=menuitem]")).not.toContainEqual(expect.stringContaining("Last turn"));
    await page.press("Escape");
    await page.click(panelControl("notes.txt"));
    await page.click(panelControl("Stage hunk"));
    await page.see({ text: /^Partly staged/ });
    // This reads the index: the first hunk is in it, while "last" is still only in the working
    // file.
    expect(git("show", ":notes.txt")).toBe(`first\n${LINES}`.trimEnd());
    await app.screenshots("remote-changes");
    await page.press("Control+Shift+D");
    await page.click(panelControl(/^Commit/));
    await page.fill(`${DIALOG} textarea`, "Note the first");
    await page.press("Control+Enter");
    await expect.poll(() => git("log", "-1", "--format=%s")).toBe("Note the first");
    await page.gone(DIALOG);

    await page.press("Control+`");
    await page.see(".xterm-rows");
    await page.type('echo "in $PWD"\n');
    await terminalShows(app, `in ${folder}`);

    // The target is reached only through the gate, so cutting the gate loses the link although the
    // target still runs.
    gate.cut();
    await page.see({ text: "Connection lost", within: ".session-title" });
    await app.screenshots("remote-lost");
    app.server.reply(toolCall("read", { path: "src/total.sh" }), "Still there.");
    await say(app, "Look again");
    // Sending a message brings the link up again, and the passphrase is asked for anew because the
    // earlier answer was not kept.
    await page.see(said(/^Enter the passphrase of /));
    await page.type(`${PASSPHRASE}\n`);
    await page.see({ text: "Still there." });
    expect(app.server.requests.at(-1)?.lastText).toContain("1 + 2");
    await page.click({ label: "Terminal", within: ".session-title" });
    // Exactly one terminal, and without the earlier command: it is a new shell and not the old one
    // with its output.
    await expect.poll(() => page.texts(".xterm-rows")).toEqual([expect.not.stringContaining("PWD")]);
    // The typed text holds the sum and not 42, so "again 42" can come only from the shell's
    // answer.
    await page.type("echo again $((6 * 7))\n");
    await terminalShows(app, "again 42");

    const { workspaces, sessions } = await app.snapshot<WorkspacesSnapshot>("workspaces");
    const copy = await app.request("session.clone", { sessionId: sessions[0]?.id ?? "" });
    // A clone of a remote session works in the folder on the server, while its file lies on this
    // machine under sessions/remote.
    expect(await app.request("session.details", copy)).toMatchObject({
      cwd: folder,
      file: expect.stringContaining(join(app.agentDir, "sessions", "remote")),
    });
    const mirror = workspaces.find(({ remote }) => remote)?.folder ?? "";
    // The project has a local folder too, but nothing of the work on the server may end up in it.
    expect([mirror.startsWith(join(home, DATA, "remote")), readdirSync(mirror)]).toEqual([true, []]);

    // The page may be asking git something as the application quits.
    allowErrors(/The connection (to atlas was lost|closed)/);
    // As the window comes back, its panes bring up no link for which the user would be asked.
    await page.click({ label: "Changes", within: ".session-title" });
    // The pane has to have loaded before the cut, so that it is there to react when the focus
    // event comes.
    await page.see(panelControl(/^Commit/));
    gate.cut();
    await page.see({ text: "Connection lost", within: ".session-title" });
    await page.evaluate(`dispatchEvent(new Event("focus"))`);
    await app.request("app.info", {}); // what the page has sent before has arrived
    // Had the pane asked for a new link, the state would no longer be "disconnected".
    expect((await app.snapshot<ServersView>("servers")).servers[0]?.state.kind).toBe("disconnected");

    await app.restart();
    await app.page.click({ text: /^Mend/, within: "nav" });
    await app.page.see(said(/^Enter the passphrase of /));
    await app.page.type(`${PASSPHRASE}\n`);
    await app.page.see({ text: "Still there." });

    // A session that waits for an answer in order to open does not hold a quit up.
    allowRefusal("session.open", "Tolvan is quitting.");
    await app.restart();
    await app.page.click({ text: /^Mend/, within: "nav" });
    await app.page.see(said(/^Enter the passphrase of /));
    // This quit comes while the question for the passphrase is still open, and has to go through
    // all the same.
    await app.quit();
    const stored = readdirSync(home, { recursive: true, encoding: "utf8" }).map((path) => join(home, path));
    // existsSync is false for a link that leads nowhere, on which statSync would throw, and isFile
    // leaves out folders and sockets. The search is over raw bytes, so files that are not text
    // count too. It runs after the quit, when the program has written what it writes at its end.
    const holdsSecret = (file: string) =>
      existsSync(file) && statSync(file).isFile() && readFileSync(file).includes(PASSPHRASE);
    expect(stored.filter(holdsSecret)).toEqual([]);
  },
);

sshTest("a server is added by hand, tested, edited and removed, and its project says so", async () => {
  // Both refusals are provoked below, by port 1 and by the path /nowhere.
  allowRefusal("servers.connect", "Could not reach 127.0.0.1:1");
  allowRefusal("servers.listDir", "/nowhere does not exist.");
  const sshd = await testSshd();
  const app = await openApp({ files: { ".ssh/known_hosts": sshd.knownHost }, environment: NO_AGENT });
  const { page } = app;
  // This stands in for the editor and writes its arguments to a file in the folder it is started
  // in. That file turns up in .ssh further down, which shows that the editor was started, and
  // where.
  writeScript(app.home, "code", 'echo "$@" >opened');
  await app.request("settings.setDesktop", { change: { kind: "editor", value: join(app.home, "code") } });
  await page.click({ label: /^Workspace: / });
  await page.click({ text: "+ Open a folder on a server…" });
  await page.click(inDialog("Open SSH"));

  await page.click({ label: "Open SSH config file" });
  await page.see(said(join(app.home, ".ssh/config")));
  await app.screenshots("config-missing");
  await page.press("Enter");
  await page.gone(DIALOG);
  // The mask drops the bits for the file's type. What remains is 0600: the new config can be read
  // and written by its owner alone.
  expect(statSync(join(app.home, ".ssh/config")).mode & 0o777).toBe(0o600);
  await expect.poll(() => readdirSync(join(app.home, ".ssh"))).toContain("opened");

  await page.click({ label: "Add server" });
  await page.click(inDialog("Add directly"));
  await page.type("127.0.0.1\t22.5");
  // The tab moved on to the port, and 22.5 is not a whole number, so the form can't be sent. The
  // next step puts a valid port in its place, though one where nothing answers.
  await page.see({ ...inDialog("Add"), selector: ":disabled" });
  await page.fill({ label: "Port" }, "1");
  await page.fill({ label: "Key file" }, sshd.keyFile);
  await app.screenshots("direct");
  await page.press("Enter");
  await page.gone(DIALOG);
  await page.click({ label: "Connect 127.0.0.1" });
  await page.see(inPage(/^Last error: Could not reach 127.0.0.1:1: /));
  await app.screenshots("servers-failed");
  await page.click({ label: "Edit 127.0.0.1" });
  await page.fill({ label: "Port" }, String(sshd.port));
  // The name changes together with the port, so the buttons are looked up under "office" from here
  // on.
  await page.fill({ label: "Name", within: DIALOG }, "office");
  await page.press("Enter");
  await page.click({ label: "Test office" });
  await page.see(inPage(new RegExp(` · home ${sshd.home}$`)));

  await page.click({ label: "Open a folder on office" });
  await page.see(said("No folders here"));
  await page.fill({ label: "Path", selector: "input" }, "/nowhere");
  await page.press("Enter");
  await page.see(said(/\/nowhere does not exist/));
  // A folder that could not be listed can't be opened either. Only after another try does the
  // button work.
  await page.see({ ...inDialog("Open"), selector: ":disabled" });
  await app.screenshots("folder-picker-failed");
  await page.click(inDialog("Try again"));
  await page.click(inDialog("Open"));
  await page.click(inDialog("Create"));
  await page.click({ label: "Workspace: home (office)" });
  await app.screenshots("workspace-picker");
  await page.press("Escape");

  // Choosing an entry closes the menu, so each call opens it anew on the project's row.
  async function fromMenu(entry: string): Promise<void> {
    await page.click({ text: "home (office)", within: "nav" }, { button: "right" });
    await page.click(inMenu(entry));
  }
  await fromMenu("Disconnect office");
  await page.see({ label: "Not connected", within: "nav" });
  await fromMenu("Files");
  await page.see({ text: "Start a session in this project to browse its files on the server." });
  await fromMenu("Edit server…");
  await page.see(said("Edit server"));
  await app.screenshots("edit-server");
  await page.press("Escape");

  // Nobody knows what changed there without git.
  app.server.reply(toolCall("bash", { command: "touch a.txt" }), "Made.");
  // The server was disconnected from the menu above, so this message also has to bring the link
  // back.
  await say(app, "Make a file");
  await page.click({ label: /^Allow once/, within: DOCK });
  await page.see({ text: "Made." });
  await page.press("Control+Shift+D");
  await page.see(inPanel("This folder isn't a git repository."));

  // A project that was removed, and whose sessions are from before the data was moved.
  const [office] = (await app.snapshot<ServersView>("servers")).servers;
  const serverId = office?.id ?? "";
  const path = join(sshd.home, "garden");
  writeFiles(path, { "fence.txt": "" });
  const place = join("remote", serverId);
  const stored = branchOf(asked("Mend the fence"));
  // The session names a working folder under /before, which is not where the data lies now. Only
  // the end of that path, remote with the server's id and the folder, fits the project. It is
  // stored before the project is created, and has to be listed under it afterwards.
  storeSession(join("/before", place, path), stored, join(app.agentDir, "sessions", place));
  await app.request("workspace.createRemote", {
    machineId: serverId,
    path,
    name: "garden",
    icon: "G",
    color: "#336699",
  });
  await page.see({ text: "Mend the fence", within: "nav" });

  await page.click({ text: "SSH", within: "nav" });
  await page.click({ label: "Remove office" });
  // The first Enter declines: the focus returns to the button and the server stays. The second one
  // opens the question again, and only Shift+Tab and Enter confirm it.
  await page.press("Enter");
  await expect.poll(() => focused(app)).toBe("Remove office");
  await page.press("Enter");
  await app.screenshots("servers-remove");
  await page.press("Shift+Tab", "Enter");
  // The project stays in the sidebar after its server has gone, and says why it can't be used.
  await page.see({ text: "server removed", within: "nav" });
  expect((await app.snapshot<ServersView>("servers")).servers).toEqual([]);
});

sshTerminalTest("neither a disconnection nor a removal ends what runs on a server unasked", async () => {
  const sshd = await testSshd();
  const app = await openApp({ files: { ".ssh/known_hosts": sshd.knownHost }, environment: NO_AGENT });
  const { serverId } = await app.request("servers.add", {
    name: "office",
    spec: { kind: "host", host: "127.0.0.1", port: sshd.port, user: SSH_USER, identityFile: sshd.keyFile },
  });
  const look = { name: "home", icon: "H", color: "#336699" };
  const project = await app.request("workspace.createRemote", { machineId: serverId, path: sshd.home, ...look });
  const sessionId = await addSession(app, project.id, "Nightly");
  const { tabId } = await app.request("terminal.open", { sessionId, shell: null });
  // A carriage return is what the Enter key sends to a terminal. The sleep is long enough to
  // outlast the test unless something ends it.
  await app.request("terminal.write", { sessionId, tabId, data: "sleep 300\r" });
  const runs = () => app.request("terminal.runsProgram", { sessionId, tabId });
  await expect.poll(runs).toBe(true);

  const questions: MessageOptions[] = [];
  // push returns the new length, so questions one and two get the cancelling answer and the third
  // gets button 0, which agrees.
  app.shell.dialogs.message = async (_window, question) => (questions.push(question) < 3 ? question.cancel : 0);
  await app.request("servers.disconnect", { serverId });
  await app.request("servers.remove", { serverId });
  // The list has to match in length too: one question for the disconnection, one for the removal,
  // and none besides.
  expect(questions).toMatchObject([
    { detail: expect.stringContaining("in “Nightly”.") },
    { message: "Disconnect office?" },
  ]);
  // Both requests were declined, so the program on the server goes on. The third question is
  // agreed to, and then it has to end.
  expect(await runs()).toBe(true);
  await app.request("servers.disconnect", { serverId });
  await expect.poll(runs).toBe(false);
});

sshTest("the server's own questions and a password are answered in the window, and Escape declines", async () => {
  allowRefusal("servers.connect", "Cancelled.");
  // The answers "1" and "2" join to "1,2", which is still a refusal but leaves the password as the
  // next step. "wrong" falls through to the second condition and is refused, and "right" is
  // accepted by the first. Other answers to the two questions leave no method to go on with.
  const { host, port } = await serverAsking((context) => {
    if (context.method === "password" && context.password === "right") return context.accept();
    if (context.method !== "keyboard-interactive") return context.reject(["keyboard-interactive", "password"]);
    // The second prompt is blank, so its field needs a label of its own, "Answer 2". With echo off
    // it has to hide what is typed.
    const questions = [
      { prompt: "Code: ", echo: true },
      { prompt: " ", echo: false },
    ];
    context.prompt(questions, "Key passphrase", "Two steps:\nlook at your phone.", (answers) =>
      context.reject(answers.join() === "1,2" ? ["password"] : []),
    );
  });
  // The entry is for an RSA key, while the server shows a key of another type, which brings the
  // warning. A port other than 22 is written with the host in brackets.
  const known = `[${host}]:${port} ssh-rsa AAAA\n`;
  const app = await openApp({ files: { ".ssh/known_hosts": known }, environment: NO_AGENT });
  const { page } = app;
  await app.request("servers.add", {
    name: "vault",
    spec: { kind: "host", host, port, user: "ada", identityFile: null },
  });
  await page.click({ text: "SSH", within: "nav" });
  await page.click({ label: "Connect vault" });
  await page.see(said(/ has a key of another type for .*Someone may be intercepting the connection/));
  await page.press("Escape");
  await page.see(inPage("Last error: Cancelled."));

  await page.click({ label: "Connect vault" });
  await page.click(inDialog("Accept"));
  await page.see({ label: "Answer 2", selector: "[type=password]" });
  // The server calls its question "Key passphrase", which reads like one of the program's own. The
  // dialog must still say that the server asks, and which server it is.
  await page.see(said("The server asks"));
  await page.see(said(`vault · ada@${host}:${port}`));
  await page.type("1\t2");
  await app.screenshots("server-asks");
  await page.press("Enter");
  await page.see(said(`Password for ada@${host}:${port}.`));
  await page.type("wrong\n");
  await page.see(said("The server refused that password. Try again."));
  await app.screenshots("password");
  await page.type("right\n");
  // The button to connect has turned into the one to disconnect, and the focus has to be there
  // once the dialogs are gone.
  await page.see({ label: "Disconnect vault", selector: ":focus" });
});

sshTest(
  "whoever types a passphrase as the connection ends goes on in its field, until they close the question",
  async () => {
    allowRefusal("servers.connect", "127.0.0.1 closed the connection.");
    const sshd = await testSshd();
    const app = await openApp({ files: { ".ssh/known_hosts": sshd.knownHost }, environment: NO_AGENT });
    const { page } = app;
    const identityFile = join(app.home, ".ssh/id_ed25519");
    sshd.authorize(makeKey(identityFile, { passphrase: PASSPHRASE }));
    const spec = { kind: "host", host: "127.0.0.1", port: sshd.port, user: SSH_USER, identityFile } as const;
    const { serverId } = await app.request("servers.add", { name: "office", spec });
    // The focus starts in the message box, so that the end of the test can show it returning
    // there.
    await page.click(BOX);
    // The expectation is attached at once, so the refusal is handled whenever it comes. It is
    // awaited only after the cut, because the connection stays open until then, waiting for the
    // passphrase.
    const connecting = expect(app.request("servers.connect", { serverId })).rejects.toThrow("closed the connection");
    await page.see(said(/^Enter the passphrase of /));
    await page.type("open ");
    sshd.cut();
    // The attempt is known to be over before the second half is typed, so those keys meet a
    // question that nothing waits for any more.
    await connecting;
    await page.type("sesame\n");
    await page.see(said("This attempt to connect has ended. Nothing that you type here is sent."));
    await app.screenshots("question-ended");
    // Both halves are in the same field: the dialog kept the focus and the text as the connection
    // ended.
    expect(await page.evaluate("document.activeElement.value")).toBe(PASSPHRASE);
    await page.press("Escape");
    await page.gone(DIALOG);
    // Had the dialog closed by itself, "sesame" would have gone to the message box, and its line
    // break might have sent it.
    expect(await page.evaluate(`document.querySelector("${BOX}").value`)).toBe("");
    expect(await focused(app)).toBe("Message");
  },
);
