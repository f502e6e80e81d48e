// The rules of accessibility that a program can check, in the main views and in both themes.
import { execFileSync } from "node:child_process";
import { toolCall } from "@tolvan-ai/ai/testing";
import axe from "axe-core";
import { expect, test } from "vitest";
import { BOX, DOCK, IDLE, say } from "../src/testing/composer";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { showProjectSession } from "../src/testing/panes";
import { DIALOG } from "../src/testing/sidebar";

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
      found.push(...nodes.map(({ html, any }) => `${view}, ${theme}: ${id} ${html.slice(0, 160)} ${any[0]?.message}`));
    }
  }
  return found;
}

test("axe-core finds nothing serious in the main views", { timeout: 240_000 }, async () => {
  const app = await openApp();
  const { page } = app;
  await page.send("Runtime.evaluate", { expression: axe.source });
  const found: string[] = [];
  async function check(view: string, sign: Parameters<typeof page.see>[0]): Promise<void> {
    await page.see(sign);
    found.push(...(await findings(app, view)));
  }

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
  await page.press("Control+,");
  await page.click({ text: /^Project/, within: "main" });
  await check("project-settings", { text: /^Not set here/ });
  for (const name of ["Appearance", "Models", "Permissions"]) {
    await page.click({ text: new RegExp(`^${name}`), within: ".settings-nav" });
    await check(name, { text: new RegExp(`^${name}`), selector: "h1" });
  }
  expect(found).toEqual([]);
});
