// The settings pages that list the agent's files, and the settings for diagrams and cost notices, in the real window.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { createHold } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { IDLE, say } from "../src/testing/composer";
import { writeScript } from "../src/testing/git";
import { openApp, type RunningApp } from "../src/testing/open-app";
import { showSettings } from "../src/testing/settings";
import { addSession, row } from "../src/testing/sidebar";
import { writeFiles } from "../src/testing/write-files";

/**
 * Opens settings pages and sessions in the running app and compares what they show with files and
 * settings that were written beforehand or changed through requests. The first test reads the
 * pages before and after the project is trusted, with a script in place of the editor to record
 * which path it is handed. The other two script the model server, one with a half-sent diagram and
 * one with chosen token counts. The steps depend on their order, since each relies on the trust,
 * setting or cache state left by the ones before.
 */
const DRAWING = '[aria-label="Diagram"] > svg';

/**
 * Wraps one entry in the nesting that hook settings use: hook(guard, { matcher: "bash" }) gives [{
 * matcher: "bash", hooks: [guard] }].
 */
const hook = (entry: object, group: object = {}) => [{ ...group, hooks: [entry] }];

/**
 * Waits for a first row, because reading the texts does not wait by itself, then folds runs of
 * white space into one space so that a row compares as a single line.
 */
async function tableRows({ page }: RunningApp): Promise<string[]> {
  await page.see("tbody tr");
  return (await page.texts("tbody tr")).map((text) => text.replace(/\s+/g, " ").trim());
}

test("the pages list what applies in the project, mark what trust holds back, and open only what they list", async () => {
  const guard = { type: "command", command: "./guard.sh", timeout: 1500, name: "Guard" };
  // The 1500 of the guard's timeout is shown as 1.5s. Nonsense is no event name and has an empty
  // list, yet the page must still report it.
  const app = await openApp({ settings: { hooks: { PreToolUse: hook(guard, { matcher: "bash" }), Nonsense: [] } } });
  const { page, agentDir } = app;
  // None of these settings count until the project is trusted, disableAllHooks included. The empty
  // item in scout's tools, "read, , grep", must drop out and leave "read, grep".
  const { folder } = await app.addProject({
    "AGENTS.md": "Run the tests before you finish.",
    ".tolvan/SYSTEM.md": "You are the project's agent.",
    ".tolvan/agents/scout.md": "---\ndescription: Looks around\ntools: read, , grep\nmodel: fast\n---\n",
    ".tolvan/settings.json": JSON.stringify({
      disableAllHooks: true,
      hooks: { Stop: hook({ type: "prompt", prompt: "Done?" }) },
    }),
  });
  // The front matter of broken.md is not valid YAML, so the file has to be listed as unreadable
  // instead of vanishing from the table.
  writeFiles(agentDir, {
    "AGENTS.md": "Be brief.",
    "agents/broken.md": "---\n: [\n---\n",
    "prompts/fix.md": "Fix it.",
  });
  // Stands in for the editor: it writes its arguments to a file, and each run replaces what the
  // run before wrote.
  writeScript(app.home, "edit", `echo "$@" > "${app.home}/opened"`);
  await app.request("settings.setDesktop", { change: { kind: "editor", value: join(app.home, "edit") } });
  // The script runs in a process of its own, so the file may come late. While it is missing the
  // read throws, and the poll tries again.
  const opens = (path: string) => expect.poll(() => readFileSync(join(app.home, "opened"), "utf8").trim()).toBe(path);

  await showSettings(app, "Hooks");
  expect(await tableRows(app)).toEqual([
    "Stop prompt “Done?” project not loaded: the project is not trusted",
    "PreToolUse bash command ./guard.sh Guard 1.5s user",
  ]);
  await page.see({ text: "Invalid hook event name: Nonsense" });
  // Still on, although the project's file disables all hooks: an untrusted project cannot switch
  // off the user's. After the decision below the same switch reads false.
  await page.see("[role=switch][aria-checked=true]");
  await app.screenshots("hooks");
  await showSettings(app, "Instruction files");
  await page.see({ text: "SYSTEM.md · not set" });
  await page.see({ text: "Run the tests before you finish.", selector: "pre" });
  await showSettings(app, "Subagents");
  // The comparison is exact, so scout must be absent here; it joins the table once the project is
  // trusted.
  expect(await tableRows(app)).toEqual(["broken can't be read user all inherit Open in editor"]);
  await page.see({ text: /^This project is not trusted/ });

  await app.request("trust.decide", { folder, choice: "trust" });
  await showSettings(app, "Hooks");
  await page.see("[role=switch][aria-checked=false]");
  await showSettings(app, "Instruction files");
  await page.click({ text: "replaces" });
  await page.see({ text: "You are the project's agent.", selector: "pre" });
  await app.screenshots("instructions");
  await page.click({ text: "Open in editor" });
  await opens(join(folder, ".tolvan/SYSTEM.md"));
  await showSettings(app, "Subagents");
  expect(await tableRows(app)).toContain("scout Looks around project read, grep fast Open in editor");
  await app.screenshots("subagents");
  await page.click({ label: "Open scout in the editor" });
  await opens(join(folder, ".tolvan/agents/scout.md"));
  for (const title of ["Memory", "Worktrees & LSP"]) {
    await showSettings(app, title);
    await page.see(".settings-row");
    // Six characters keep the picture names plain: "Worktrees & LSP" becomes "Worktr".
    await app.screenshots(title.slice(0, 6));
  }

  // A file that could not be parsed can still be opened, which is how the user gets to mend it.
  for (const [kind, listed] of [
    ["subagent", "agents/broken.md"],
    ["prompt", "prompts/fix.md"],
  ] as const) {
    await app.request("settings.openFile", { folder: null, file: { kind, path: join(agentDir, listed) } });
    await opens(join(agentDir, listed));
  }
  // This file lies in the agent folder but belongs to none of the four kinds, so a path is refused
  // unless it is listed under the kind asked for. The pattern allows for both "a" and "an" before
  // the kind.
  for (const kind of ["instruction", "subagent", "skill", "prompt"] as const) {
    const file = { kind, path: join(agentDir, "settings.json") };
    await expect(app.request("settings.openFile", { folder, file })).rejects.toThrow(/settings\.json is not an? /);
  }
});

test("diagrams are drawn while they stream, or never, as the setting says", async () => {
  const app = await openApp({ settings: { markdown: { mermaid: "streaming" } } });
  const { page } = app;
  await addSession(app, (await app.addProject()).workspaceId, "Hello");
  await page.click(row("Hello"));
  await page.see({ text: "Hello", within: ".session-title" });
  const hold = createHold();
  // The first piece stops in the middle of an arrow, at "Second -", and the rest waits for the
  // hold. Seeing Second in the drawing therefore shows that unfinished code is drawn, and Third
  // can come only after the release.
  app.server.reply({
    text: ["```mermaid\nflowchart LR\n  First --> Second\n  Second -", "-> Third\n```"],
    hold,
    holdAfter: 1,
  });
  await say(app, "Draw it");
  await page.see({ text: "Second", within: DRAWING });
  hold.release();
  await page.see({ text: "Third", within: DRAWING });

  await showSettings(app, "General");
  await page.click({ text: "Off", within: "#setting-mermaid" });
  await page.see({ text: "Off", selector: "[aria-pressed=true]", within: "#setting-mermaid" });
  await page.click({ text: "← Back to sessions" });
  // The setting also reaches a message that is already there: its source lines take the place of
  // the drawing.
  await page.see({ text: /^flowchart LR/, selector: ".markdown-lines" });
  await page.gone(DRAWING);
});

test("a missed cache and a compaction are told only to a user who asked for it", async () => {
  const app = await openApp();
  const { page } = app;
  const sessionId = await addSession(app, (await app.addProject()).workspaceId, "Hello");
  await page.click(row("Hello"));
  await page.see({ text: "Hello", within: ".session-title" });
  // Waits for the idle state as well as the reply, so that the next message starts a request of
  // its own and does not join a queue.
  async function exchange(text: string, usage: object): Promise<void> {
    app.server.reply({ text: `Seen: ${text}`, usage });
    await say(app, text);
    await page.see({ text: `Seen: ${text}` });
    await page.see(IDLE);
  }
  // A hit makes a conversation of 100 + 20,000 = 20,100 tokens, the figure the notice names below.
  // A miss reads nothing from the cache.
  const [hit, miss] = [
    { input: 100, cacheRead: 20_000 },
    { input: 21_000, cost: 0.25 },
  ];

  await exchange("cached", hit);
  await exchange("missed, unasked", miss);
  await app.request("settings.setShared", { change: { key: "cacheNotices", value: true } });
  // The notices are on now, but the request before this one read nothing from the cache either, so
  // there was no cached conversation to lose.
  await exchange("never cached", miss);
  await exchange("cached anew", hit);
  await exchange("cached still", hit);
  await exchange("missed", miss);
  // Exactly one notice may exist: the first miss came before the setting was on and is not told
  // afterwards, and the second followed another miss.
  await expect
    .poll(() => page.texts({ text: /^Cache miss/ }))
    .toEqual(["Cache miss: the provider read the whole conversation again (20,100 tokens; the request cost $0.25)."]);

  const hold = createHold();
  // The second reply answers the message that is queued during the compaction.
  app.server.reply({ text: "A summary.", hold, usage: { input: 900, output: 100, cost: 0.002 } }, "Seen after it.");
  await app.request("session.compact", { sessionId, instructions: null });
  // The message must come while the summary is being made; sent before the request reached the
  // server, it could run ahead of it.
  await hold.reached;
  await say(app, "waits");
  await page.see({ label: "Remove from the queue" });
  // It would only wait again.
  await page.gone({ label: /^Send now/ });
  hold.release();
  // 900 tokens in and 100 out make the 1,000. A cost of 0.002 is shown with four decimals, where
  // 0.25 had two.
  await page.see({ text: "Compacting took a request of its own (1,000 tokens; the request cost $0.0020)." });
  await app.screenshots("cost-notices");
});
