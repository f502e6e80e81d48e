// The built-in extensions that reach beyond the project, each used once in the window.
import { realpathSync } from "node:fs";
import { join } from "node:path";
import { startModelServer, toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test } from "vitest";
import { ROOT } from "../src/testing/app";
import { IDLE, inDock, inTranscript, say } from "../src/testing/composer";
import { tempRepository } from "../src/testing/git";
import { openApp } from "../src/testing/open-app";
import { poseAsLlama, SITE, searchAnswer, serveWeb } from "../src/testing/web";

const TSC = { command: join(ROOT, "node_modules/.bin/tsc"), args: ["--lsp", "--stdio"], extensions: [".ts"] };

test("a local model fetches, searches, asks the language server, enters a worktree and remembers", async () => {
  const llama = await startModelServer();
  onTestFinished(() => llama.close());
  const props = () => ({ default_generation_settings: { n_ctx: 131_072 } });
  const app = await openApp({
    environment: poseAsLlama(llama, [{ id: "/models/tiny-coder.gguf", owned_by: "llamacpp" }], props),
    settings: {
      httpProxy: await serveWeb({ "/refunds": { body: "<h1>Refunds</h1><p>Send a key with each.</p>" } }),
      webSearch: { enabled: true, model: "scripted/searcher" },
      tools: { lspEnabled: true },
      defaultProjectTrust: "always",
      worktree: { symlinkDirectories: ["node_modules"] },
    },
  });
  const { page, server } = app;
  const repo = tempRepository({
    ".gitignore": "node_modules/",
    "node_modules/x.js": "",
    ".lsp.json": JSON.stringify({ servers: { ts: TSC } }),
    "pay.ts": "export function refund() {}\nrefund();\n",
  });
  const look = { name: "shop", icon: "S", color: "#7C5CFA" };
  const { id: workspaceId } = await app.request("workspace.create", { folder: repo.root, ...look });
  await page.click({ text: "scripted-1" });
  await page.see({ text: /tiny-coder/ });
  await app.screenshot("local-model");
  await page.click({ text: /tiny-coder/ });

  server.route("/v1/responses", (_request, response) => {
    response.end(JSON.stringify(searchAnswer("Use the refund's id as the key.", "https://pay.example/keys")));
  });
  llama.respondToMemory(({ messages }) =>
    messages.length === 1 ? toolCall("save_memory", { name: "refund-keys", text: "Refunds carry keys." }) : undefined,
  );
  llama.reply(
    toolCall("web_fetch", { url: `${SITE}/refunds` }),
    toolCall("web_search", { query: "idempotent refunds" }),
    toolCall("lsp", { operation: "references", query: "refund" }),
    toolCall("enter_worktree", { name: "refund-keys" }),
    "Ready to mend it.",
  );
  await say(app, "Refunds must carry keys. Look it up, then work in a worktree.");
  for (const subject of ["/refunds", "idempotent refunds", "--lsp", "refund-keys"]) {
    await page.see({ text: new RegExp(subject), within: ".dock" });
    await page.click(inDock("Allow once"));
  }
  await page.see({ text: "Ready to mend it." });
  await page.see(IDLE);
  expect(llama.requests.slice(1).map(({ lastText }) => lastText)).toEqual([
    expect.stringContaining("# Refunds\n\nSend a key with each."),
    expect.stringContaining("https://pay.example/keys"),
    expect.stringContaining("pay.ts:2:1: refund();"),
    expect.stringContaining("on the new branch refund-keys"),
  ]);
  await page.see({ text: "Worktree refund-keys", within: ".session-title" });
  const entered = { folder: repo.root, path: join(repo.root, ".tolvan/worktrees/refund-keys") };
  await expect(app.request("settings.removeWorktree", entered)).rejects.toThrow("A session runs in");
  await page.see(inTranscript(/Memories updated: refund-keys/));
  await say(app, "/memory ");
  await page.see(inTranscript(/refund-keys: Refunds carry keys/));
  await page.resize(1300, 1100);
  await app.request("settings.setTranscriptDetail", { detail: "verbose" });
  await page.see({ text: /Send a key with each/ });
  await app.screenshots("agent-tools");

  const start = { model: null, approval: { tier: null, plan: false } };
  await app.request("session.create", { workspaceId, location: { kind: "new-worktree", name: "own" }, ...start });
  expect(realpathSync(join(repo.root, ".tolvan/worktrees/own/node_modules"))).toBe(join(repo.root, "node_modules"));
});
