// The rules of accessibility that a program can check, in the main views and in both themes.
import { execFileSync } from "node:child_process";
import { basename, dirname, join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import axe from "axe-core";
import { expect, test, vi } from "vitest";
import { playAgent, serveSite } from "../src/testing/browser";
import { BOX, DOCK, IDLE, say } from "../src/testing/composer";
import { PIXEL } from "../src/testing/host-project";
import { allowRefusal, openApp, type RunningApp } from "../src/testing/open-app";
import { inPanel, showProjectSession } from "../src/testing/panes";
import { sshTest, testSshd } from "../src/testing/remote";
import { DIALOG, focused, inDialog } from "../src/testing/sidebar";
import { makeKey } from "../src/testing/sshd";

const REPLY = `## Plan

See [the guide](https://example.com) and \`a.ts\`.

- [x] one

\`\`\`ts
const a = 1; // one
\`\`\``;

/** The serious and critical findings in what shows now. */
async function findings(app: RunningApp, view: string): Promise<string[]> {
  const found: string[] = [];
  for (const theme of ["dark", "light"] as const) {
    await app.setLook({ theme });
    await app.page.waitFor(`document.getAnimations().every((one) => !(one instanceof CSSTransition))`);
    // Only colours differ between the themes.
    const options: axe.RunOptions =
      theme === "dark"
        ? { runOnly: ["color-contrast"] }
        : { rules: { "label-content-name-mismatch": { enabled: true } } };
    const violations = await app.page.evaluate<axe.Result[]>(
      `axe.run(${JSON.stringify({ ...options, resultTypes: ["violations"] })}).then(({ violations }) => violations)`,
    );
    for (const { id, impact, nodes } of violations) {
      if (impact !== "serious" && impact !== "critical") continue;
      // These names say what opens: "Open scout in the editor".
      const faulty = nodes.filter(({ html }) => !/ in the editor".*>Open in editor</.test(html));
      found.push(...faulty.map(({ html, any }) => `${view}, ${theme}: ${id} ${html.slice(0, 160)} ${any[0]?.message}`));
    }
  }
  return found;
}

/** `check` waits for a view's sign and adds that view's findings to `found`. */
async function checker(app: RunningApp) {
  await app.page.send("Runtime.evaluate", { expression: axe.source });
  const found: string[] = [];
  async function check(view: string, sign: Parameters<typeof app.page.see>[0]): Promise<void> {
    await app.page.see(sign);
    found.push(...(await findings(app, view)));
  }
  return { found, check };
}

test("axe-core finds nothing serious in the main views", { timeout: 240_000 }, async () => {
  const described = "---\nname: scout\ndescription: Looks around\n---\nLook.\n";
  const resources = ["agents/scout.md", "skills/scout/SKILL.md", "prompts/scout.md"];
  const app = await openApp({
    files: Object.fromEntries(resources.map((path) => [`.tolvan/agent/${path}`, described])),
  });
  const { page } = app;
  const { found, check } = await checker(app);

  const { sessionId, folder } = await showProjectSession(app, { "a.ts": "// one\nconst one = 1;\n" });
  execFileSync("git", ["init", "-q"], { cwd: folder });
  app.server.reply(
    toolCall("write", { path: "notes.md", content: "# Notes\n" }),
    toolCall("agent", { description: "Look around", prompt: "Look.", run_in_background: false }),
    "Nothing here.",
    REPLY,
  );
  await say(app, "Write notes");
  await check("approval", DOCK);
  await page.click({ label: "Allow once" });
  await page.see({ text: "Plan" });
  await page.see(IDLE);
  await page.click({ label: /^Overview/ });
  await check("overview", ".overview");

  await page.press("Escape", "Control+Shift+E");
  await check("files", "[role=treeitem]");
  await page.press("Enter");
  await page.see(".cm-content:focus");
  await page.press("Control+F");
  await page.type("one\n");
  await check("editor", ".cm-searchMatch");
  await app.request("panel.open", { sessionId, pane: "changes" });
  await check("changes", ".changes-row");
  await page.click(".changes-row button");
  await check("comparison", ".changes-diff");
  await page.press("Control+`");
  await check("terminal", ".xterm");
  await page.click({ label: "Side task" });
  await check("side-task", ".side-task-box");
  await page.press("Control+Shift+T");
  await check("tree", ".tree-list-row");

  await page.press("Control+K");
  await check("palette", DIALOG);
  await page.press("Escape");
  await app.driver.choose(app.window, "New Session");
  await check("home", BOX);
  await page.click({ text: "Extensions" });
  await check("extensions", "[role=tab]");
  await page.click({ text: /^Skills/, selector: "[role=tab]" });
  await check("skills", { text: "/skill:scout" });
  await page.press("Control+,");
  await page.click({ text: /^Project/, within: "main" });
  await check("project-settings", { text: /^Not set here/ });
  for (const name of ["Appearance", "Models", "Permissions", "Subagents"]) {
    await page.click({ text: new RegExp(`^${name}`), within: ".settings-nav" });
    await check(name, { text: new RegExp(`^${name}`), selector: "h1" });
  }
  expect(found).toEqual([]);
});

sshTest("axe-core finds nothing serious in the setup and on the way to a server", { timeout: 240_000 }, async () => {
  const sshd = await testSshd();
  const config = `Host atlas\n HostName 127.0.0.1\n Port ${sshd.port}`;
  const files = { ".ssh/config": config, "shop/.tolvan/settings.json": "{}" };
  const app = await openApp({ provider: false, firstRun: true, files, environment: { SSH_AUTH_SOCK: "" } });
  const { page } = app;
  const { found, check } = await checker(app);
  const goOn = () => page.click({ label: "Continue", selector: ":enabled" });

  await check("language", { text: "Step 1 of 7" });
  await goOn();
  await check("sign-in", { label: "Search providers" });
  await page.click({ text: "Add a custom provider" });
  await check("custom provider", { label: "Base URL" });
  app.server.install(app.agentDir);
  await app.request("models.refresh", { sessionId: null });
  await page.click({ text: "Pick a default model", within: "nav" });
  await check("model", "[aria-selected=true]");
  await goOn();
  vi.spyOn(app.shell.dialogs, "pickFolder").mockResolvedValue(join(app.home, "shop"));
  await page.click({ text: /^Choose a folder/ });
  await check("workspace", { label: "Workspace name" });
  await goOn();
  await check("trust", { text: "Don't trust" });
  await goOn();
  await check("look", "[role=switch]");
  await goOn();
  await check("tools", "[role=listitem]");
  await page.click({ label: "Finish" });

  sshd.authorize(makeKey(join(app.home, ".ssh/id_ed25519"), { passphrase: "sesame" }));
  await page.click({ text: "SSH", within: "nav" });
  await page.click({ label: "Add server" });
  await page.click(inDialog("Add directly"));
  await check("server dialog", { label: "Key file" });
  await page.click(inDialog("Back"));
  await check("import", "input[type=checkbox]:focus");
  await page.press("Space", "Enter");
  await page.click({ label: "Open a folder on atlas" });
  await check("host key", { text: "Unknown host key" });
  await page.click(inDialog("Accept"));
  await check("passphrase", `${DIALOG} input[type=password]:focus`);
  await page.type("sesame\n");
  await page.see({ text: "No folders here" });
  await page.click(inDialog(basename(dirname(sshd.home))));
  await check("folder picker", ".folder-picker-list > button");
  allowRefusal("servers.listDir", "/nowhere does not exist.");
  await page.fill({ label: "Path", selector: "input" }, "/nowhere");
  await page.press("Enter");
  await check("folder not listed", inDialog("Try again"));
  await page.click(inDialog("Cancel"));
  await page.click({ label: "Test atlas" });
  await page.click({ label: "Remove atlas" });
  await check("servers", { text: / · home / });
  expect(found).toEqual([]);
});

test("axe-core finds nothing serious in the browser and in designs", { timeout: 240_000 }, async () => {
  const app = await openApp();
  const { page } = app;
  const { check, found } = await checker(app);
  const { foreign } = await serveSite({ "/sign-in": "<input type=password>" });
  const servers = ["web", "mail"].map((name) => ({ name, command: "echo taken; exit 1", port: 4 }));
  const agent = await playAgent(app, { ".tolvan/launch.json": JSON.stringify({ servers }) });
  const { sessionId } = agent;

  const opened = agent.call("browser_open", { url: foreign });
  await check("site question", { text: "Tolvan wants to open a new site" });
  await page.click({ text: /^Always for/ });
  await opened;
  await page.click({ label: "Inspect" });
  await check("page with DevTools", { label: "Resize DevTools" });
  await page.click({ label: "Inspect" });
  await page.click(inPanel("Take over"));
  await check("taken over", inPanel("Hand back"));
  await page.click(inPanel("Hand back"));
  await agent.finish(toolCall("browser_open", { url: `${foreign}/sign-in` }));
  await check("sign-in", inPanel("Sign-in page."));
  await app.request("browser.newTab", { sessionId });
  await page.click({ label: "Start mail" });
  await check("start page", { label: "Retry mail" });

  const html = `<body style="height: 900px"><script>throw new Error("Broken")</script>`;
  await agent.call("design_write", { name: "basket", title: "Basket", kind: "prototype", viewports: ["phone"], html });
  await agent.call("show_visual", { title: "Merging", html });
  await agent.finish();
  const comment = { design: "basket", selector: "body", html, text: "Larger.", images: [PIXEL] };
  await app.request("design.comment", {
    sessionId,
    comment: { ...comment, board: { kind: "viewport", viewport: "phone" } },
  });
  await app.request("panel.open", { sessionId, pane: "design" });
  await page.see({ text: /^The page reported an error/ });
  await page.see({ text: "script error" });
  await page.click({ label: "Fit all" });
  await page.click({ label: "Comment", within: ".design" });
  // The page learns of comment mode a moment later.
  await vi.waitFor(async () => {
    await page.click(".artboard iframe");
    await page.see(".comments textarea", 1000);
  }, 60_000);
  await check("canvas, comments and visual", ".comments img");
  await page.click({ label: "Remove comment" });
  await expect.poll(() => focused(app)).toBe("Canvas");
  await page.click({ label: "Open large" });
  await check("large visual", "dialog iframe");
  expect(found).toEqual([]);
});
