// A script of the agent in the window: its calls ask one by one, pass the user's hooks, and show under it.
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test } from "vitest";
import { IDLE, inDock, say, startSession } from "../src/testing/composer";
import { EVERYTHING } from "../src/testing/mcp-servers";
import { openApp } from "../src/testing/open-app";

const CODE = `// Add up the figures and keep the sum
const figures = await Promise.all(["a.txt", "b.txt"].map((path) => tools.read({ path })));
const sum = await tools.mcp__everything__get_sum({ a: Number(figures[0]), b: Number(figures[1]) });
console.log(sum);
await tools.write({ path: "sum.txt", content: sum });`;

const nested = (text: string | RegExp) => ({ text, within: ".step-row-calls" });

async function denyingHook(): Promise<string> {
  const server = createServer((_request, response) => response.end('{"decision":"deny","reason":"Code freeze."}'));
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("a script's calls show under it as they ask, run and are blocked, and again after a restart", async () => {
  const PreToolUse = [
    { matcher: "write", hooks: [{ type: "http", url: await denyingHook() }] },
    { matcher: "mcp__.*", hooks: [{ type: "prompt", prompt: "Only sums." }] },
  ];
  const mcpServers = { everything: EVERYTHING, broken: { command: "no-such-server" } };
  const app = await openApp({
    settings: { hooks: { PreToolUse } },
    files: { ".tolvan/agent/mcp.json": JSON.stringify({ mcpServers }) },
  });
  const { folder } = await app.addProject({ "a.txt": "20", "b.txt": "22" });
  await app.page.see({ label: "Workspace: project" });
  await startSession(app);
  await app.page.see({ text: /The MCP server broken is not connected/ });
  await expect.poll(() => readFileSync(join(app.agentDir, "mcp.log"), "utf8")).toContain("Connected with");

  app.server.reply(toolCall("tool_search", { query: "sum" }), toolCall("codemode", { code: CODE }));
  app.server.reply('{"decision":"allow"}', "The sum is 42, but a hook kept me from writing it down.");
  await say(app, "Add the figures");
  await app.page.see(nested(/^get-sum/));
  await app.page.see(inDock("Allow once"));
  await app.screenshots("script-asking");
  await app.page.click(inDock("Allow once"));
  await app.page.see({ text: /a hook kept me/ });
  await app.page.see(IDLE);
  expect(app.server.requests.at(-1)?.lastText).toMatch(/Code freeze\..*The sum of 20 and 22 is 42\./s);
  expect(existsSync(join(folder, "sum.txt"))).toBe(false);
  await app.page.see(nested("a.txt"));
  await app.screenshots("script-failed");

  await app.restart();
  await app.page.click({ text: "Hello", within: "nav" });
  await app.page.see(nested(/Code freeze/));
  await app.page.see({ text: /const figures/ });
  await app.page.click({ label: /^Script/ });
  await app.page.gone(nested("a.txt"));
  await app.screenshots("script-closed");
  await app.page.press("Enter");
  await app.page.see(nested("a.txt"));
});
