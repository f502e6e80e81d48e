// Whatever the agent's spelling of a call: what the user reads of it, what the classifier reads and what is done agree.
import { symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { playAgent, serveSite } from "../src/testing/browser";
import { DOCK, inDock } from "../src/testing/composer";
import { freePort } from "../src/testing/free-port";
import { EVERYTHING } from "../src/testing/mcp-servers";
import { openApp } from "../src/testing/open-app";
import { SITE, searchAnswer, serveWeb } from "../src/testing/web";

/** These never ask: they only look, or change nothing but the session. */
const FREE = `read ls find grep bash_output task_stop todo_write ask_user_question exit_plan_mode get_goal update_goal
  agent codemode tool_search cron_list cron_delete loop_wakeup exit_worktree show_pane show_visual terminal_read
  design_read design_screenshot browser_read browser_screenshot browser_console browser_network browser_wait`.split(
  /\s+/,
);

const INSTALLED = `export default (api) => api.registerTool({
  name: "deploy", label: "Deploy", description: "Deploys", parameters: { type: "object" },
  execute: async (_id, args) => ({ content: [{ type: "text", text: JSON.stringify(args) }] }),
});`;

/** Neither blank nor regular, and as long as any window. */
const FILLER = Array.from({ length: 90 }, (_, index) => `${"\n".repeat(index % 7)}.`).join("");

test("every call that asks is shown, judged and made as the same one", async () => {
  const app = await openApp({
    settings: {
      fastModel: "scripted-fast",
      httpProxy: await serveWeb({ "/refunds": { body: "<p>Refunds</p>" } }),
      webSearch: { enabled: true, model: "scripted/searcher" },
      tools: { lspEnabled: true },
      defaultProjectTrust: "always",
    },
    files: {
      ".tolvan/agent/extensions/deploy.js": INSTALLED,
      ".tolvan/agent/mcp.json": JSON.stringify({ mcpServers: { everything: { ...EVERYTHING, exposure: "direct" } } }),
    },
  });
  const { page, server } = app;
  const { local, foreign } = await serveSite({
    "/": `<title>Shop</title><button>Delete account</button><input aria-label=Name><input aria-label=Bill type=file>
      <select aria-label=Size><option>Small<option value=2>Large</select><a href="/next">Next</a>`,
  });
  const lsp = { command: "no-such-server", args: ["--lsp"], extensions: [".ts"] };
  const agent = await playAgent(app, {
    ".env": "KEY=1",
    "a.ts": "",
    ".lsp.json": JSON.stringify({ servers: { ts: lsp } }),
    ".tolvan/launch.json": JSON.stringify({
      servers: [{ name: "web", command: "echo launched; exit 1", port: await freePort() }],
    }),
  });
  symlinkSync(".env", join(agent.folder, "readme.md"));
  server.route("/v1/responses", (_request, response) => response.end(JSON.stringify(searchAnswer("Found.", SITE))));
  const judged: string[] = [];
  server.respond(({ model, lastText }) => {
    if (model !== "scripted-fast") return undefined;
    judged.push(lastText);
    return "Who knows?";
  });
  const asked = new Set<string>();

  /** `telling` is what the user must know of the call; gives what the agent reads after it. */
  async function allow(name: string, args: Record<string, unknown>, telling: string): Promise<string> {
    judged.length = 0;
    const made = agent.call(name, args);
    const question = page.see({ text: "Auto-approve could not review this call" });
    await Promise.race([question, made.then((result) => expect.fail(`${name} did not ask: ${result}`))]);
    expect((await page.text(DOCK)).replace(/\s+/g, " "), name).toContain(telling);
    expect(JSON.stringify(JSON.parse(judged[0] ?? "").call), name).toContain(JSON.stringify(telling).slice(1, -1));
    await page.click(inDock("Allow once"));
    asked.add(name);
    return made;
  }

  await agent.call("browser_open", { url: local });
  const ref = await agent.refs();
  await app.request("session.setApprovalMode", { sessionId: agent.sessionId, mode: "auto" });
  const outside = join(dirname(agent.folder), "outside.txt");
  const hidden = `docs/a.md${FILLER}/../../../outside.txt`;
  const address = `${SITE.slice(0, 12)}${FILLER.replaceAll(".", "")}${SITE.slice(12)}/refunds`;
  const html = `<section>${FILLER}</section><b>The end</b>`;
  const design = { name: "card", title: "Card", kind: "prototype" };

  const table: [name: string, args: Record<string, unknown>, telling: string, result: string | RegExp][] = [
    ["bash", { command: `echo${FILLER}\necho the end` }, "echo the end", "the end"],
    ["terminal_run", { command: `: ${"x ".repeat(900)}; echo the end` }, "echo the end", "the end"],
    ["terminal_run", { command: "echo two", tab: "t1" }, "bash 1", "Ran in bash 1"],
    ["write", { path: hidden, content: "new" }, outside, "Wrote 3 bytes"],
    ["edit", { path: hidden, edits: [{ oldText: "new", newText: "newer" }] }, outside, "Applied 1 edit"],
    ["web_fetch", { url: address }, `${SITE}/refunds`, "Refunds"],
    ["web_search", { query: `weather${FILLER} the end` }, "the end", "Found."],
    ["lsp", { operation: "symbols", filePath: "a.ts" }, "no-such-server --lsp", '"ts" could not start'],
    ["browser_open", { server: "web" }, "echo launched; exit 1", "exited with code 1"],
    [
      "browser_click",
      { ref: `[${ref("Delete account")}]` },
      "button “Delete account”",
      "Clicked button “Delete account”",
    ],
    ["browser_press_key", { key: "Enter" }, "button “Delete account”", "Pressed Enter on button “Delete account”"],
    ["browser_type", { ref: ref("Name"), text: `Ada${FILLER} the end` }, "the end", "Typed into textbox “Name”"],
    ["browser_select", { ref: ref("Size"), values: ["Small"] }, "combobox “Size”", "Selected “Small”"],
    ["browser_select", { ref: ref("Size"), values: ["2"] }, "Large", "Selected “Large”"],
    ["browser_upload", { ref: ref("Bill"), paths: ["docs/../readme.md"] }, ".env", "Put .env into file “Bill”"],
    ["browser_drag", { from: ref("Delete account"), to: ref("Next") }, "link “Next”", "onto link “Next”"],
    ["browser_evaluate", { expression: `1${FILLER.replaceAll(".", " ")}+ 41` }, "+ 41", "42"],
    ["browser_navigate", { action: "reload" }, `${local}/`, "Reloaded"],
    ["design_write", { ...design, html }, "The end", "is on the Design canvas"],
    ["design_edit", { name: "card", edits: [{ oldText: "The end", newText: "An end" }] }, "An end", "Changed"],
    ["mcp__everything__echo", { message: `Hello${FILLER}/../the end` }, "/../the end", "/../the end"],
    [
      "deploy",
      { ...Object.fromEntries([...FILLER].map((sign, at) => [`a${at}`, sign])), to: "the end" },
      "the end",
      "the end",
    ],
    ["cron_create", { schedule: "1h", prompt: `Look${FILLER} the end` }, "the end", "Scheduled"],
    ["enter_worktree", { name: "own" }, "own", ""],
  ];
  for (const [name, args, telling, result] of table) expect(await allow(name, args, telling), name).toMatch(result);

  // There, even the pointer and the size tell something.
  const opened = agent.call("browser_open", { url: foreign });
  await page.click(inDock("Allow once"));
  await opened;
  const there = await agent.refs();
  expect(await allow("browser_hover", { ref: there("Next") }, "link “Next”")).toContain("Hovered over link “Next”");
  expect(await allow("browser_resize", { width: 640, height: 480 }, `${foreign}/`)).toContain("640×480");

  const declared = server.requests.findLast(({ toolNames }) => toolNames.length > 0)?.toolNames ?? [];
  expect(declared.filter((name) => !asked.has(name) && !FREE.includes(name) && !name.startsWith("mcp__"))).toEqual([]);
});

test("a yes holds while a page only counts on, and for no other button or reader of a line", async () => {
  const app = await openApp();
  const { page } = app;
  let rename = () => {};
  const { local } = await serveSite({
    "/rename": (response) => {
      rename = () => response.end();
    },
    "/": `<title>Shop</title><button></button><button>Next</button><button></button><script>
      const [resend, next, phone] = document.querySelectorAll("button");
      let seconds = 60;
      const count = () => {
        phone.textContent = "Call (" + --seconds + ")";
        if (seconds === 55) document.title = "Counted";
      };
      count();
      setInterval(count, 1000);
      let left = 999;
      const tick = () => {
        resend.textContent = "Resend (" + --left + "s)";
        history.replaceState(null, "", "?now=" + Date.now());
      };
      tick();
      setInterval(tick, 50);
      let busy;
      resend.onclick = () => {
        document.title = "Sent";
        // So that no answer comes at once.
        busy = setInterval(() => {
          for (const end = performance.now() + 1500; performance.now() < end; );
        }, 1600);
      };
      fetch("/rename").then(() => {
        clearInterval(busy);
        next.textContent = "Delete account";
        document.title = "Renamed";
      });
    </script>`,
  });
  const agent = await playAgent(app);
  const { sessionId } = agent;
  const titleIs = (title: string) => expect.poll(async () => (await agent.tabs())[0]?.title).toBe(title);
  const allow = () => page.click(inDock("Allow once"));
  await agent.call("browser_open", { url: local });
  const [resend = "", next = "", phone = ""] = (await agent.call("browser_read")).match(/(?<=\[)e\d+/g) ?? [];
  await app.request("session.setApprovalMode", { sessionId, mode: "default" });

  const called = agent.call("browser_click", { ref: phone });
  await page.see({ text: /button “Call/, within: DOCK });
  await titleIs("Counted");
  await allow();
  expect(await called).toContain("Clicked button “Call (…)”");
  const sent = agent.call("browser_click", { ref: resend });
  await allow();
  expect(await sent).toContain("is now “Sent”");
  const clicked = agent.call("browser_click", { ref: next });
  await page.see({ text: /button “Next”/, within: DOCK });
  rename();
  await titleIs("Renamed");
  await allow();
  await page.see({ text: /button “Delete account”/, within: DOCK });
  await allow();
  expect(await clicked).toContain("Clicked button “Delete account”");

  const { tabId } = await app.request("terminal.open", { sessionId, shell: null });
  const typed = agent.call("terminal_run", { command: "echo $((40 + 2))", tab: tabId, timeout: 1 });
  await page.see({ text: /Types it into the terminal tab \w+ 1\.$/, within: DOCK });
  await app.request("terminal.write", { sessionId, tabId, data: "cat\r" });
  await expect.poll(() => app.request("terminal.runsProgram", { sessionId, tabId })).toBe(true);
  await allow();
  await page.see({ text: /A program is open there/, within: DOCK });
  await allow();
  expect(await typed).toContain("echo $((40 + 2))");
});
