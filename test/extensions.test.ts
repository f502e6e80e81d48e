// The Extensions view in the real window, with the real npm, git and MCP reference server.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { IDLE, say } from "../src/testing/composer";
import { writeScript } from "../src/testing/git";
import { EVERYTHING } from "../src/testing/mcp-servers";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { serveRepository, startRegistry } from "../src/testing/package-sources";
import { storedJson } from "../src/testing/providers";
import { addSession, DIALOG, focused, inDialog, row } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

/** For what npm or a server's start takes on a busy machine. */
const SLOW_MS = 60_000;
const MENU = "[role=menu]";
/**
 * Each word is quoted, so a path with spaces stays one argument, both in the dialog's command
 * field and in the shell script that runs this line.
 */
const START_EVERYTHING = [EVERYTHING.command, ...EVERYTHING.args].map((word) => `"${word}"`).join(" ");
/**
 * Refunds is the title of the session the tests open. The number of tools is left open, since it
 * belongs to the reference server.
 */
const CONNECTED = { text: /^Refunds registered \d+ of its tools/ };

const skill = (name: string) => `---\ndescription: Tells how to do ${name} work in this house.\n---\nDo it.`;
const note = (text: string | RegExp) => ({ text, selector: ".ui-note-words" });

/**
 * Waits for the heading before it looks for a tab, so the click cannot land on the view that was
 * shown before. Without a tab argument the view stays as it opened.
 */
async function showExtensions({ page }: RunningApp, tab?: RegExp): Promise<void> {
  await page.click({ text: "Extensions", within: "nav" });
  await page.see({ text: "Extensions", selector: "h1" });
  if (tab) await page.click({ text: tab, selector: "[role=tab]" });
}

/**
 * Presses Tab until the focused element has the given name, and not at all if it has it already.
 * After 80 presses it gives up, and the failed comparison tells where the focus stood. It moves
 * forward only, so the target must lie ahead.
 */
async function tabTo(app: RunningApp, name: string): Promise<void> {
  for (let presses = 0; presses < 80 && (await focused(app)) !== name; presses++) await app.page.press("Tab");
  expect(await focused(app)).toBe(name);
}

/** By keyboard alone, from anywhere before the source field. */
async function install(app: RunningApp, source: string, picture?: string): Promise<void> {
  await tabTo(app, "Package source");
  await app.page.insertText(source);
  await app.page.press("Enter");
  // The first Enter only asks for the plan; nothing is installed until the button that names the
  // source is pressed.
  await app.page.see({ text: `Install ${source}` });
  if (picture) await app.screenshots(picture);
  await tabTo(app, `Install ${source}`);
  // Returns once the install is confirmed, not when it is done. The caller waits for the outcome,
  // which may be a package, a failure or a run to cancel.
  await app.page.press("Enter");
}

test("packages from npm and git are installed, switched, updated and removed, and the open session follows", async () => {
  const npm = await startRegistry();
  const files = { "skills/review/SKILL.md": skill("review"), "skills/release/SKILL.md": skill("release") };
  npm.publish("@house/rules", "1.0.0", files);
  const repository = await serveRepository({ "prompts/triage.md": "---\nargument-hint: <issue>\n---\nTriage $1." });
  // The environment points the app's npm at the registry started above, so packages published by
  // the test can be found.
  const app = await openApp({ environment: npm.env });
  const { page } = app;
  await page.resize(1440, 1200);
  const sessionId = await app.createSession((await app.addProject()).workspaceId);
  // Asks the session itself for its commands, so the checks below show that the open session has
  // followed and not just the page.
  const commands = async () => (await app.request("session.commands", { sessionId })).map(({ name }) => name);
  const rules = "npm:@house/rules";

  await showExtensions(app);
  await page.see({ text: /^No packages yet/ });
  // The keyboard walk starts from here, ahead of the source field, as the helper needs.
  expect(await focused(app)).toBe("Packages");
  await install(app, rules);
  await page.see(note(/^Installed npm:@house\/rules\./), SLOW_MS);
  await install(app, repository.url, "packages-plan");
  await page.see({ text: "1 prompt" }, SLOW_MS);
  // A session has other commands too, so only the presence of these three is checked.
  expect(await commands()).toEqual(expect.arrayContaining(["skill:review", "skill:release", "triage"]));

  await tabTo(app, "Load skill review");
  await page.press("Space");
  // Of the package's two skills, release is the one left on.
  await page.see({ text: "1 skill" });
  await page.click({ label: `Choose resources of ${repository.url}` });
  await page.click(inDialog("triage.md"));
  await app.screenshots("choose");
  await page.click(inDialog("Save"));
  await page.see({ label: "Load prompt template triage", selector: "[aria-checked=false]" });
  await page.click({ label: "Goals" });
  await page.see({ label: "Goals", selector: "[aria-checked=false]" });
  // Three ways of switching off, by a skill's own switch, by the choice dialog and by a built-in's
  // switch, must all reach the session without its being opened again.
  for (const name of ["skill:review", "triage", "goal"]) expect(await commands()).not.toContain(name);

  // Published while 1.0.0 is installed. The view is then left and opened again, and must notice
  // the newer version.
  npm.publish("@house/rules", "1.1.0", { ...files, "skills/audit/SKILL.md": skill("audit") });
  await page.click({ text: "New session", within: "nav" });
  await showExtensions(app);
  await page.see({ text: "update available" }, SLOW_MS);
  await app.screenshots("packages");
  await page.click({ label: `Update ${rules}` });
  await page.see({ text: "1.1.0", within: "table" }, SLOW_MS);
  await page.gone({ text: "update available" });
  expect(await commands()).toContain("skill:audit");
  // The update brings the new skill but must not undo the user's choice: review was switched off
  // under 1.0.0 and is still in the package.
  expect(await commands()).not.toContain("skill:review");

  for (const source of [rules, repository.url]) {
    await page.click({ label: `Remove ${source}` });
    // Removing asks first. The focus begins just after the button that confirms, so one step back
    // and Enter accept it.
    await page.press("Shift+Tab", "Enter");
    await page.see(note(`Removed ${source}.`), SLOW_MS);
  }
  await page.see({ text: /^No packages yet/ });
  expect(await commands()).not.toContain("skill:audit");
  // The package must also be gone from the disk, not merely from the settings.
  expect(existsSync(join(app.agentDir, "npm/node_modules/@house/rules"))).toBe(false);
});

test("a failed install, a broken extension and a broken settings file each show as a sentence", async () => {
  const npm = await startRegistry();
  const app = await openApp({ environment: npm.env });
  const { page } = app;
  await page.resize(1440, 1500);
  // They fail at different moments: broken.js throws while it is being loaded, whereas grumpy.js
  // loads well and throws in its session_start handler. Both are written before the session is
  // created, so its start meets them.
  writeFiles(app.agentDir, {
    "extensions/broken.js": 'throw new Error("No such gear");',
    "extensions/grumpy.js": 'export default (api) => api.on("session_start", () => { throw new Error("Not today"); });',
  });
  await app.createSession((await app.addProject()).workspaceId);
  await showExtensions(app);
  await page.see({ text: /broken\.js failed to load: .*No such gear/ });
  await page.click({ text: "Stack trace" });
  await page.see({ text: /at .*grumpy\.js/, selector: "pre" });

  await page.click({ text: "Reload all" });
  // The number counts open sessions, and this test has made one.
  await page.see(note(/^Open sessions reloaded: 1\./));
  // The script leaves a mark and then sleeps for 600 seconds, so the install cannot end by itself
  // before the test cancels it.
  npm.publish("stuck", "1.0.0", {}, { scripts: { postinstall: `touch "${app.home}/started"; sleep 600` } });
  await install(app, "npm:stuck");
  // The mark proves that npm is in the middle of the install; a cancel before that would test
  // less.
  await expect.poll(() => existsSync(join(app.home, "started")), { timeout: SLOW_MS }).toBe(true);
  await page.see(".extensions-page-running");
  await app.screenshots("packages-running");
  await tabTo(app, "Cancel");
  await page.press("Enter");
  await page.gone(".extensions-page-running");
  // A cancelled install must leave no half-made package folder behind.
  expect(existsSync(join(app.agentDir, "npm/node_modules/stuck"))).toBe(false);

  await install(app, "npm:late");
  // The package is not published yet, hence the 404. The s flag lets the pattern run across line
  // breaks in npm's output.
  await page.see({ text: /^failed to install: .*404/s }, SLOW_MS);
  await app.screenshots("packages-failed");
  npm.publish("late", "1.0.0", {});
  // The source is not typed again: the failed row keeps it, and the same install succeeds now that
  // the package exists.
  await page.click({ text: "Retry" });
  await page.see({ text: "1.0.0", within: "table" }, SLOW_MS);

  allowRefusal("extensions.plan", "Give the full path");
  // A relative path is refused while the plan is made, before there is anything to confirm.
  await page.fill({ label: "Package source" }, "my/kit");
  await page.press("Enter");
  await page.see({ text: /^extensions.plan failed: Give the full path of my\/kit/ });

  allowRefusal("extensions.toggle", "is not valid JSON");
  // A lone brace cannot be parsed, so the toggle has no settings into which it could write its
  // change.
  writeFiles(app.agentDir, { "settings.json": "{" });
  await page.click({ label: "Goals" });
  await page.see(note(/^extensions.toggle failed: .*settings\.json is not valid JSON/));
  // The switch must show what is in force, not what was clicked, and the file must stay as the
  // user left it.
  await page.see({ label: "Goals", selector: "[aria-checked=true]" });
  expect(readFileSync(join(app.agentDir, "settings.json"), "utf8")).toBe("{");
});

/**
 * Goes through the dialog by keyboard, in Tab order from name to scope to command; the name field
 * has the focus from the start. It returns when the server's heading appears, which does not mean
 * that the server has connected, so callers wait for that themselves.
 */
async function addServer(app: RunningApp, name: string, command: string, scope?: "project"): Promise<void> {
  await app.page.click({ text: "＋ Add server" });
  await app.page.see(DIALOG);
  await app.page.insertText(name);
  await app.page.press("Tab");
  if (scope) {
    await app.page.press("ArrowDown");
    // End and Enter are meant for the open list, so it has to be there first; End picks the last
    // scope, the project. The list must be closed again before Tab can move on.
    await app.page.see("select:open");
    await app.page.press("End", "Enter");
    await app.page.gone("select:open");
  }
  await app.page.press("Tab");
  await app.page.insertText(command);
  await app.screenshots("mcp-dialog");
  await app.page.press("Enter");
  await app.page.see({ text: name, selector: "h2" }, SLOW_MS);
}

test("a server added in the dialog gives the agent its tools after an approval, and a hidden one gives none", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId, folder } = await app.addProject();
  await addSession(app, workspaceId, "Refunds");
  await page.click(row("Refunds"));
  await page.see({ text: "Refunds", within: ".session-title" });
  await page.click({ label: "Add" });
  await page.click({ text: "MCP servers", within: MENU });
  await page.click({ text: "Manage MCP servers…" });
  await page.see({ text: /^No MCP servers yet/ });

  await addServer(app, "everything", START_EVERYTHING);
  await page.see(CONNECTED, SLOW_MS);
  // The project was trusted only for holding nothing, and now holds this.
  await addServer(app, "other", START_EVERYTHING, "project");
  // A connected server shows a line such as "12 tools · ", so two such lines mean that both
  // servers are up.
  const bothConnect = () =>
    expect.poll(() => page.texts({ text: /^\d+ tools · / }), { timeout: SLOW_MS }).toHaveLength(2);
  // Until then the page reads on by itself, and would show the new setting beside the tools from before the reload.
  await bothConnect();
  // The server added last is the one in view, so this hides other; the stored file below confirms
  // it.
  await page.click({ text: "hidden" });
  await page.see({ text: "hidden", selector: "[aria-pressed=true]" }, SLOW_MS);
  // Changing the setting reloads the servers, so both have to be connected again before the
  // session can use them.
  await bothConnect();
  expect(storedJson(folder, ".tolvan/mcp.json")).toMatchObject({ mcpServers: { other: { exposure: "hidden" } } });
  await app.screenshots("mcp");

  await page.click(row("Refunds"));
  await page.see({ text: "Refunds", within: ".session-title" });
  // Gives the scripted model a call whose code reaches a tool by its full name, for example
  // mcp__everything__echo. The space after hi is deliberate: the approval must show it.
  const echo = (server: string) =>
    toolCall("codemode", { code: `return tools.mcp__${server}__echo({ message: "hi " })` });
  // The replies answer three requests in turn. Request 1 carries the user's message, request 2 the
  // result of the call to everything, and request 3 the result of the call to other, which is why
  // results are read from 2 and 3.
  app.server.reply(echo("everything"), echo("other"), "It echoed.");
  await say(app, "Echo");
  await page.see({ text: "Calls the tool echo of the MCP server everything." });
  await page.see({ text: '"hi "' });
  // One approval is enough for both calls, since the second names a tool that does not exist for
  // the agent and fails without a question.
  await page.click({ text: /^Allow once/, selector: "button" });
  await page.see({ text: "It echoed." });
  await page.see(IDLE);
  const result = async (request: number) => (await app.server.request(request)).messages.at(-1)?.text;
  expect(await result(2)).toContain("Echo: hi");
  expect(await result(3)).toContain('There is no tool "mcp__other__echo"');
  // The first request holds what the model is told at the outset: the visible server's name must
  // be in it, the hidden one's must not.
  const told = JSON.stringify(await app.server.request(1));
  expect([told.includes("mcp__everything"), told.includes("mcp__other")]).toEqual([true, false]);

  await page.click({ label: "Add" });
  await page.click({ text: "MCP servers", within: MENU });
  await app.screenshot("mcp-menu");
  await page.click({ text: "everything", within: MENU });
  await page.click({ text: "Disable in this project" });
  await page.see({ text: "disabled · global, project override" }, SLOW_MS);
  await page.click({ text: "Enable" });
  await page.see(CONNECTED, SLOW_MS);
  // Enabling again writes an override into the project's file. The user's own file must still hold
  // the plain entry, with nothing added by either switch.
  expect(storedJson(folder, ".tolvan/mcp.json")).toMatchObject({ mcpServers: { everything: { enabled: true } } });
  expect(storedJson(app.agentDir, "mcp.json")).toEqual({ mcpServers: { everything: EVERYTHING } });

  // The project's own server of that name hides the user's, which a new one must not replace.
  writeFiles(folder, { ".tolvan/mcp.json": JSON.stringify({ mcpServers: { everything: EVERYTHING } }) });
  await page.click({ text: "Reload all" });
  // The file was written whole with one entry, so other is gone from it. Its disappearance shows
  // that the reload has taken the new content in.
  await page.gone({ text: "other", selector: ".pick-list-row b" }, SLOW_MS);
  await page.click({ text: "＋ Add server" });
  await page.fill(inDialog("Name"), "everything");
  await page.fill(inDialog("Command and arguments"), "another");
  await page.press("Enter");
  await page.see({ text: /^There is a server named everything already/, within: DIALOG });
});

test("a server that dies shows why, and a broken mcp.json is told and kept", async () => {
  const app = await openApp();
  const { page } = app;
  await addSession(app, (await app.addProject()).workspaceId, "Refunds");
  await showExtensions(app, /^MCP servers/);
  // The script first becomes the real server, so the entry connects once under this command.
  writeScript(app.home, "frail", `exec ${START_EVERYTHING}`);
  await addServer(app, "frail", join(app.home, "frail"));
  await page.see(CONNECTED, SLOW_MS);
  // The same path now holds a program that fails. The stored command is unchanged, so Reconnect
  // starts this one, and its error output has to reach the log.
  writeScript(app.home, "frail", "echo Token missing >&2; exit 3");
  await page.click({ text: "Reconnect" });
  await page.see({ text: "no tools yet · global" }, SLOW_MS);
  await page.see({ text: /Token missing/, selector: "[role=log]" }, SLOW_MS);
  await app.screenshots("mcp-failed");

  await page.click({ text: "＋ Add server" });
  await page.fill(inDialog("Name"), "frail");
  await page.fill(inDialog("Command and arguments"), "another");
  await page.press("Enter");
  await page.see({ text: /^There is a server named frail already/, within: DIALOG });
  await page.press("Escape");

  await page.click({ text: "Edit" });
  await page.click(inDialog("URL (HTTP)"));
  // No URL has been entered yet, so the dialog must refuse and stay open. After a valid one is
  // saved, the button to sign in shows that the entry has become an HTTP server.
  await page.click(inDialog("Save"));
  await page.see({ text: "The URL must start with http:// or https://.", within: DIALOG });
  await page.fill(inDialog("URL"), "http://127.0.0.1:9/mcp");
  await page.press("Enter");
  await page.see({ text: "Sign in", selector: "button" });
  await page.click({ text: "Remove" });
  await app.screenshot("mcp-remove");
  await page.press("Shift+Tab", "Enter");
  await page.see({ text: /^No MCP servers yet/ });

  allowRefusal("mcp.save", "not valid JSON");
  // Adding a server means adding to this file, which cannot be parsed. The save has to fail in the
  // dialog and leave the single brace as it is.
  writeFiles(app.agentDir, { "mcp.json": "{" });
  await page.click({ text: "Reload all" });
  await page.see(note(/mcp\.json is not valid JSON/));
  await page.click({ text: "＋ Add server" });
  await page.fill(inDialog("Name"), "docs");
  await page.fill(inDialog("Command and arguments"), "run");
  await page.press("Enter");
  await page.see({ text: /^mcp.save failed: .*mcp\.json is not valid JSON/, within: DIALOG });
  expect(readFileSync(join(app.agentDir, "mcp.json"), "utf8")).toBe("{");
});
