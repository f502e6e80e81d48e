// The settings pages in the real window: what is chosen there reaches its file and takes effect.
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { allowErrors } from "@tolvan-ai/base/testing";
import { expect, test } from "vitest";
import { SETTINGS_FIELDS } from "../src/shared/settings-search";
import { tables } from "../src/shared/strings";
import { writeScript } from "../src/testing/git";
import { openApp } from "../src/testing/open-app";
import { storedJson } from "../src/testing/providers";
import { showSettings } from "../src/testing/settings";
import { addSession, DIALOG, focused, listedSession, ROWS, row } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

const PAGE = ".ui-page";

test("the language and the look change at once and outlast a restart", async () => {
  const app = await openApp();
  await showSettings(app, "Appearance");
  await app.screenshots("appearance");
  // The three are chosen in one go without a save button, so each must take effect and be stored
  // on its own.
  for (const target of [{ text: "Dark" }, { label: "Cyan accent" }, { text: "Compact" }]) await app.page.click(target);
  await app.page.see(":root[data-accent=cyan][data-density=compact]");
  expect(storedJson(app.agentDir, "settings.json")).toMatchObject({ outputPad: 0 });

  await showSettings(app, "General");
  await app.page.click({ text: tables.en["general.languageZh"] });
  // From here on the page speaks Chinese, so the heading is looked up in that table; English
  // labels would no longer be found.
  await app.page.see({ text: tables["zh-CN"]["settings.general"], selector: "h1" });

  await app.restart();
  await app.page.see(":root[lang=zh-CN][data-accent=cyan][data-density=compact]");
  // The dark look is checked through the media query and not an attribute, so the window itself
  // must report the dark scheme to its styles.
  await app.page.waitFor(`matchMedia("(prefers-color-scheme: dark)").matches`);
});

test("a shared setting reaches the user's file and the open session; a project's file is only shown", async () => {
  const app = await openApp({ settings: { shellPath: "/bin/sh", httpIdleTimeoutMs: 5000 } });
  const { page } = app;
  const { workspaceId, folder } = await app.addProject();
  // This mode lets the command below run without approval. The session is created before any
  // setting changes, which makes it the open session that must pick them up.
  const sessionId = await app.createSession(workspaceId, "yolo");
  const stored = () => storedJson(app.agentDir, "settings.json");
  const save = async (label: string, text: string) => {
    await page.fill({ label, selector: "input" }, text);
    await page.press("Enter");
  };

  await showSettings(app, "General");
  await page.see({ text: "Quit Tolvan", within: ".tray-preview" });
  await app.screenshots("general");
  // Not a whole number, so it is not stored: the check below still finds 5000.
  await save("Idle timeout ms", "1.5");
  // A blank field removes the setting from the file instead of storing an empty path.
  await save("Shell", " ");
  await save("Command prefix", " export GREETING=");
  // The answer to Enter must not take back what is typed meanwhile.
  await page.type("hello \n");
  await expect.poll(stored).toMatchObject({ shellCommandPrefix: "export GREETING=hello", httpIdleTimeoutMs: 5000 });
  expect(stored()).not.toHaveProperty("shellPath");
  await page.click({ label: "Never send images to models" });
  await page.see({ label: "Never send images to models", selector: "[aria-checked=true]" });
  await page.gone("[role=alert]");

  app.server.reply(toolCall("bash", { command: "echo $GREETING" }), "Done.");
  await app.request("session.prompt", { sessionId, text: "Greet", images: [] });
  // Request 0 asked for the command, and request 1 carries its output back as the last message.
  // The variable has a value only if the new prefix ran ahead of the command.
  expect((await app.server.request(1)).messages.at(-1)?.text).toContain("hello");

  // Enter is not pressed this time: going back with the keyboard leaves the page, and the pending
  // text must be saved on the way out.
  await page.fill({ label: "Idle timeout ms", selector: "input" }, "6000");
  await page.press("Alt+ArrowLeft");
  await expect.poll(stored).toMatchObject({ httpIdleTimeoutMs: 6000 });

  // The file is written behind the application's back. Leaving the page and returning makes it
  // read the project's settings afresh.
  writeFiles(folder, { ".tolvan/settings.json": '{ "steeringMode": "all", "defaultTools": ["+grep"] }' });
  await showSettings(app, "Appearance");
  await showSettings(app, "General");
  await page.click({ text: "Project · project" });
  await page.see({ text: /no trust decision/, selector: ".ui-note" });
  await page.see({ text: "All at once", selector: "[aria-pressed=true]" });
  await page.see({ text: "Not set here · user: On", within: "#setting-block-images" });
  // Looks for any control in the rows that could still change something. Inputs that are read-only
  // are left out of the search, since they may count as enabled without taking text.
  expect(await page.texts(".settings-row :is(button, select, input:not([readonly])):enabled")).toEqual([]);
  await app.screenshots("general-project");
});

test("Open settings.json starts the command line that was typed as the editor", async () => {
  const app = await openApp();
  const { page } = app;
  const editor = join(app.home, "edit");
  // The script stands in for an editor and writes down the arguments that it was started with.
  writeScript(app.home, "edit", `echo "$@" > "${app.home}/opened"`);
  await showSettings(app, "General");
  await page.click({ label: "Editor", selector: "select" });
  // End goes to the last choice of the list, the one that brings up the field for a command line
  // of one's own.
  await page.press("End", "Enter");
  await page.fill({ label: "Command line" }, editor);
  await page.press("Enter");
  await page.see({ text: `Open in editor starts: ${editor}` });
  await app.screenshot("editor");
  await page.click({ text: "Open settings.json" });
  // The editor runs as a separate process, so the file may not exist yet. A read that throws
  // inside the poll is tried again like a failed match.
  await expect
    .poll(() => readFileSync(join(app.home, "opened"), "utf8"))
    .toContain(join(app.agentDir, "settings.json"));
});

test("a proxy's password is not shown", async () => {
  // The password has an @ of its own, so the mask must reach to the last one before the host. Cut
  // at the first, the end of the password would be left showing.
  const app = await openApp({ settings: { httpProxy: "http://ada:s3cr@t@127.0.0.1:9" } });
  await showSettings(app, "General");
  await app.page.see("#setting-proxy");
  // The value of an input is not part of the page's text, so it is read from the element.
  const shown = await app.page.evaluate(`document.querySelector("#setting-proxy input").value`);
  expect(shown).toBe("http://•••@127.0.0.1:9");
});

test("another data folder waits for the next start, and can be taken back", async () => {
  const app = await openApp();
  const { page } = app;
  const folder = join(app.home, "elsewhere");
  mkdirSync(folder);
  const pending = { text: `${folder} is used the next time Tolvan starts.` };
  await showSettings(app, "General");
  await page.click({ text: "Change…", within: "#setting-data-folder" });
  // Answers the folder dialog that the click has opened.
  await app.driver.answer(app.window, folder);
  await page.see(pending);
  await app.screenshot("data-folder");
  await page.click({ text: "Use the default folder" });
  await page.gone(pending);

  // This time the choice is carried through a restart, so the other folder is really in use. Going
  // back to the default is then a change as well, and waits for the next start in its turn.
  await app.request("settings.setDataFolder", { folder, copy: true });
  await app.restart();
  await showSettings(app, "General");
  // The page is taken from the application again, not from the variable that was set before the
  // restart.
  await app.page.click({ text: "Use the default folder" });
  await app.page.see({ text: /^The default folder is used the next time Tolvan starts/ });
});

test("the search leads to its field, and knows none that a page lacks", async () => {
  const app = await openApp();
  const { page } = app;
  await showSettings(app, "Appearance");
  await page.fill({ label: "Search settings" }, "retry trans");
  await page.click({ text: "Retry transient failures · General" });
  // The field must lie fully within the visible height. While it is missing, the empty object
  // gives undefined for both edges, the comparisons are false, and the wait goes on.
  await page.waitFor(`(({ top, bottom }) => top > 0 && bottom < innerHeight)(
    document.querySelector("#setting-retry")?.getBoundingClientRect() ?? {})`);

  await page.fill({ label: "Search settings" }, " ");
  for (const name of [
    "general",
    "appearance",
    "permissions",
    "trust",
    "subagents",
    "memory",
    "worktrees",
    "hooks",
  ] as const) {
    await showSettings(app, tables.en[`settings.${name}`]);
    // Goes from the search index to the page: each field listed for one of these pages must have
    // its element there, or a search hit would lead nowhere.
    for (const { id } of SETTINGS_FIELDS.filter((field) => field.page === name)) await page.see(`#setting-${id}`);
  }
});

test("a broken settings file is told, and no page writes over it", async () => {
  // The saves below are meant to fail, so the errors that they log are announced; the pattern
  // admits only failures over this file being invalid JSON.
  allowErrors(/^Request \S+ failed .*settings\.json is not valid JSON/);
  const app = await openApp();
  const { page } = app;
  // The object is never closed, so it cannot be parsed, yet it holds a setting that the user would
  // lose if a page saved over it.
  const broken = '{ "fastModel": "mine", ';
  writeFiles(app.agentDir, { "settings.json": broken });
  const refused = { text: /failed: .*settings\.json/, selector: "[role=alert]" };

  await showSettings(app, "General");
  await page.see({ text: /could not read a settings file/, selector: "[role=alert]" });
  await page.click({ label: "Never send images to models" });
  await page.see(refused);
  // The switch must fall back to what it was, since nothing was stored.
  await page.see({ label: "Never send images to models", selector: "[aria-checked=false]" });
  await app.screenshot("broken");
  // Three more pages that save by a single click, each of which has to report the refusal itself.
  for (const [title, choice] of [
    ["Appearance", "Compact"],
    ["Permissions & sandbox", "Full access"],
    ["Project trust", "Always trust"],
  ] as const) {
    await showSettings(app, title);
    await page.click({ text: choice });
    await page.see(refused);
  }
  // Compared as text, so even a mere reformatting of the file would fail.
  expect(readFileSync(join(app.agentDir, "settings.json"), "utf8")).toBe(broken);
});

test("a project's approval mode can be chosen once its folder is trusted, and counts only while it is", async () => {
  const app = await openApp({ settings: { approvalMode: "plan", sandbox: { writableRoots: ["~/.cache", "/srv"] } } });
  const { page } = app;
  const { workspaceId, folder } = await app.addProject({ ".tolvan/settings.json": "{}" });
  // Makes a new session at every call, because the question is which mode a session starts in
  // under the settings of that moment.
  const startingMode = async () => (await app.session(await app.createSession(workspaceId))).approval.mode;

  await showSettings(app, "Permissions & sandbox");
  // The note tells of a starting mode that comes from the file, and goes once a choice on the page
  // has replaced it.
  await page.see({ text: /start new sessions in “plan”/, selector: ".ui-note" });
  await page.click({ text: "Ask" });
  await page.gone(".ui-note");
  await app.screenshots("permissions");
  await page.click({ text: "Project · project" });
  await page.see({ text: /follow your user setting \(Ask\)/, selector: "p" });
  // The project's choices can be seen but not made as long as its folder has no trust decision.
  await page.gone("[type=radio]:enabled");
  await app.screenshot("permissions-untrusted");

  await showSettings(app, "Project trust");
  await page.see({ text: "not trusted" });
  await page.click({ text: "Trust", selector: "button" });
  await page.see({ text: "Saved for this folder." });
  // Trust is stored in the user's own folder under the path of the project, not in the project
  // itself.
  expect(storedJson(app.agentDir, "trust.json")).toEqual({ [folder]: true });
  await app.screenshots("trust");

  await showSettings(app, "Permissions & sandbox");
  await page.click({ text: "Project · project" });
  await page.click({ text: "Full access" });
  // The checked choice is awaited before the file is read, as the click alone does not tell that
  // the save is done.
  await page.see("[type=radio]:checked");
  expect(storedJson(folder, ".tolvan/settings.json")).toEqual({ approvalMode: "yolo" });
  expect(await startingMode()).toBe("yolo");

  await showSettings(app, "Project trust");
  await page.click({ label: `Change the decision for ${folder}` });
  await page.see({ text: "Not trusted" });
  // The project's file still says "yolo", but without trust it no longer counts. The user's
  // setting takes over, and the "Ask" chosen above is the mode "default".
  expect(await startingMode()).toBe("default");
  await page.click({ label: `Remove the decision for ${folder}` });
  await page.see({ text: "No saved decisions yet." });
});

test("what was archived is listed latest first, and comes back or is deleted", async () => {
  const app = await openApp();
  const { page } = app;
  const { workspaceId } = await app.addProject();
  const old = await app.addProject({}, "old");
  // Refunds is archived before Invoices and the project last, so the latest-first list is the
  // reverse of this order.
  for (const title of ["Refunds", "Invoices"]) {
    const sessionId = await addSession(app, workspaceId, title);
    await app.request("session.flags", { sessionId, flags: { archived: true } });
  }
  // The archived project has lost its folder on disk and must still be listed and restorable.
  rmSync(old.folder, { recursive: true });
  await app.request("workspace.flags", { workspaceId: old.workspaceId, flags: { archived: true } });
  const listed = () => page.texts(`${PAGE} li b`);

  await showSettings(app, "Archived sessions");
  await expect.poll(listed).toEqual(["old", "Invoices", "Refunds"]);
  await app.screenshots("archived");
  await page.click({ text: "Restore", within: "[aria-label=Projects]" });
  await expect.poll(listed).toEqual(["Invoices", "Refunds"]);
  // The count starts at 0, so this is the second button, that of Refunds; Invoices is left to be
  // deleted.
  await page.click({ text: "Restore", nth: 1 });
  await expect.poll(listed).toEqual(["Invoices"]);
  await page.click({ text: "Delete…" });
  await page.click({ text: "Delete", within: DIALOG });
  await page.see({ text: "No sessions here" });

  await page.click({ text: "← Back to sessions" });
  await page.see(row("Refunds"));
  // Only the restored session is back in the sidebar; the deleted one must not return.
  await expect.poll(() => page.texts(ROWS)).toEqual(["Refunds"]);
});

test("only a worktree without session and changes is removed, after a question, and its branch stays", async () => {
  // Git refuses to commit without a name and an address, and the commit below takes them from this
  // file in the test's home.
  const app = await openApp({ files: { ".gitconfig": "[user]\nname = Ada\nemail = ada@example.com\n" } });
  const { page } = app;
  const { workspaceId, folder } = await app.addProject();
  // With -e the script stops at the first command that fails and the call throws, so a broken
  // setup is not mistaken for a fault in the page.
  const shell = (script: string) => execFileSync("sh", ["-ec", script], { cwd: folder, encoding: "utf8" });
  // The first worktree is unchanged and gets a branch named after its folder, spare. The second is
  // detached and holds an untracked file, which counts as a change.
  shell(`git init -q; git commit -q --allow-empty -m Start
    git worktree add -q ../spare; git worktree add -q --detach ../edited; touch ../edited/notes.txt`);
  const location = { kind: "new-worktree", name: "refund-rounding" } as const;
  const approval = { tier: null, plan: false };
  const { sessionId } = await app.request("session.create", { workspaceId, location, model: null, approval });
  app.server.reply("Done.");
  await app.request("session.prompt", { sessionId, text: "Round the refunds to whole cents", images: [] });
  // Waits until the turn is over and both messages, the question and the reply, are counted, so
  // the session in the worktree is settled before the page lists it.
  await expect.poll(() => listedSession(app, sessionId)).toMatchObject({ state: "idle", messageCount: 2 });
  const spare = join(app.home, "spare");

  await showSettings(app, "Worktrees & LSP");
  // One button is barred by the untracked file and the other by the session, so only spare can be
  // removed.
  await page.see({ label: "Remove worktree edited", selector: ":disabled" });
  await page.see({ label: "Remove worktree refund-rounding", selector: ":disabled" });
  await page.click({ label: "Remove worktree spare" });
  await page.see({ text: "Remove spare? Its folder is deleted; the branch spare stays." });
  await app.screenshots("worktrees");
  // Enter straight after the question must not delete anything. The question goes, the folder
  // stays, and the focus returns to the button that asked.
  await page.press("Enter");
  await page.gone(".ui-note[data-kind=asks]");
  expect([await focused(app), existsSync(spare)]).toEqual(["Remove worktree spare", true]);

  // Relies on that returned focus: Enter presses the same button and asks again, and this time
  // Remove is clicked.
  await page.press("Enter");
  await page.click({ text: "Remove", within: ".ui-note" });
  await page.gone({ label: "Remove worktree spare" });
  expect(existsSync(spare)).toBe(false);
  // Removing the worktree takes its folder only, so commits made on the branch can still be
  // reached.
  expect(shell("git branch --list spare")).toContain("spare");

  // The page names the session that keeps a worktree in use, and a click on it leads to its
  // conversation.
  await page.click({ text: "Round the refunds to whole cents", within: PAGE });
  await page.see(".transcript");
});
