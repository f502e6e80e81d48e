import { readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { toolCall } from "@tolvan-ai/ai/testing";
import { afterEach, expect, test, vi } from "vitest";
import type { Rig, RigOptions } from "../../testing";
import { resultTexts, testRig } from "../../testing/in-tests";
import { createMcpExtension } from ".";
import { startHttpServer } from "./fixtures/http-server";

afterEach(() => vi.unstubAllEnvs());

const stdio = {
  command: process.execPath,
  args: [fileURLToPath(new URL("./fixtures/tools-server.js", import.meta.url)), "stdio"],
};
const variable = (name: string) => `\${${name}}`;
const config = (mcpServers: object) => JSON.stringify({ mcpServers });
const mcpTools = (rig: Rig) => rig.session.getActiveToolNames().filter((name) => name.startsWith("mcp__"));
const lastNotice = (rig: Rig) => rig.user.notices.at(-1)?.message;

async function rigWith(servers: object, options: RigOptions = {}): Promise<Rig> {
  const rig = await testRig({ agentFiles: { "mcp.json": config(servers) }, ...options });
  await expect.poll(() => rig.user.status("mcp") ?? "").not.toContain("connecting");
  return rig;
}

async function call(rig: Rig, tool: string, args = {}): Promise<string> {
  rig.server.reply(toolCall(tool, args), "Done.");
  await rig.session.prompt("Go");
  return resultTexts(rig).at(-1) ?? "";
}

test("a stdio server's tools are declared and called, and ask for approval whatever they claim", async () => {
  const rig = await rigWith({
    "my-tools": { ...stdio, toolExposure: { crash: "hidden" } },
    off: { ...stdio, enabled: false },
  });
  const oddName = mcpTools(rig).at(-1) ?? "";
  expect(mcpTools(rig).slice(0, -1)).toEqual(
    ["echo", "facts", "refuse", "large", "grow"].map((name) => `mcp__my_tools__${name}`),
  );
  expect(oddName).toMatch(/^[\w-]{64}$/);

  expect(await call(rig, "mcp__my_tools__echo", { text: "hi" })).toBe("echo: hi");
  expect(rig.user.approvals).toMatchObject([{ toolName: "mcp__my_tools__echo" }]);
  expect(await call(rig, oddName, { text: "hi" })).toBe("odd.name: hi");
  expect(await call(rig, "mcp__my_tools__refuse")).toBe("Not today.");
  expect(rig.toolResults().map(({ isError }) => isError)).toEqual([false, false, true]);

  const large = await call(rig, "mcp__my_tools__large");
  const whole = /Full output: (.+)\]$/.exec(large)?.[1] ?? "";
  expect([large.indexOf("\n"), statSync(whole).size]).toEqual([51_200, 200_000]);
  rmSync(whole);

  await call(rig, "mcp__my_tools__grow");
  await expect.poll(() => mcpTools(rig).filter((name) => name.includes("grow"))).toEqual(["mcp__my_tools__grown"]);
});

test("a server gets only its own variables, the log hides them, and it ends with the session", async () => {
  vi.stubEnv("SOURCE_TOKEN", "very-secret-token");
  const rig = await rigWith({ tools: { ...stdio, env: { TOKEN: variable("SOURCE_TOKEN") } } });
  const { pid, ...variables } = JSON.parse(await call(rig, "mcp__tools__facts"));
  expect(variables).toEqual({ token: "very-secret-token" });
  await rig.runtime.dispose();
  expect(() => process.kill(pid, 0)).toThrow();
  expect(readFileSync(join(rig.agentDir, "mcp.log"), "utf8")).toMatch(
    /^\S+ \[tools\] info stderr: Starting with \[hidden\]$/m,
  );
});

test("a server that crashes fails its call and loses its tools until it is reconnected", async () => {
  const rig = await rigWith({ tools: stdio });
  expect(await call(rig, "mcp__tools__crash")).toMatch(/^The MCP server tools failed/);
  expect([mcpTools(rig), rig.user.status("mcp")]).toEqual([[], "MCP: tools not connected"]);
  await rig.session.prompt("/mcp reconnect tools");
  expect([lastNotice(rig), rig.user.status("mcp")]).toEqual([
    "The MCP server tools is connected with 7 tools.",
    undefined,
  ]);
});

test("servers that cannot start or never answer hold nothing up, and an untrusted project's are not started", async () => {
  const silent = { command: process.execPath, args: ["-e", "process.stdin.resume()"] };
  const rig = await testRig({
    agentFiles: {
      "mcp.json": config({ silent, missing: { command: "no-such-program" }, unset: { url: variable("NOT_SET") } }),
    },
    files: { ".tolvan/mcp.json": config({ project: stdio }) },
    trusted: false,
  });
  await expect.poll(() => rig.user.status("mcp")).toBe("MCP: silent connecting · missing, unset not connected");
  await rig.session.prompt("/mcp");
  expect(lastNotice(rig)?.split("\n")).toEqual([
    "The MCP server silent is connecting.",
    expect.stringMatching(/missing is not connected: .*ENOENT/),
    "The MCP server unset is not connected: The environment variable NOT_SET is not set.",
  ]);
});

test("an HTTP server gets its headers, and a session that it forgot is made anew", async () => {
  const http = await startHttpServer();
  const rig = await rigWith({ web: { url: http.url, headers: { Authorization: `Bearer ${http.state.accessToken}` } } });
  expect(await call(rig, "mcp__web__echo", { text: "one" })).toBe("echo: one");
  http.forgetSessions();
  expect(await call(rig, "mcp__web__echo", { text: "two" })).toBe("echo: two");
});

test("signing in through the browser, renewing the token, and signing out", async () => {
  const http = await startHttpServer();
  const builtIns = [{ name: "mcp", builtin: true, factory: createMcpExtension({ openUrl: (url) => void fetch(url) }) }];
  const rig = await rigWith({ web: { url: http.url } }, { builtIns });
  expect(rig.user.status("mcp")).toBe("MCP: web needs sign-in");

  rig.user.onInput = () => new Promise(() => {});
  await rig.session.prompt("/mcp login web");
  expect(lastNotice(rig)).toBe("The MCP server web is connected with 7 tools.");
  expect(statSync(join(rig.agentDir, "mcp-auth.json")).mode & 0o777).toBe(0o600);

  http.state.accessToken = "expired";
  const toolCalls = ["a", "b"].map((text) => ({ name: "mcp__web__echo", arguments: { text } }));
  rig.session.setApprovalMode("yolo");
  rig.server.reply({ toolCalls }, "Done.");
  await rig.session.prompt("Go");
  expect([resultTexts(rig), http.state.renewals]).toEqual([["echo: a", "echo: b"], 1]);

  await rig.session.prompt("/mcp logout web");
  expect([mcpTools(rig), rig.user.status("mcp")]).toEqual([[], "MCP: web needs sign-in"]);
});

test("a pasted address finishes the sign-in only when it belongs to it", async () => {
  const http = await startHttpServer();
  const rig = await rigWith({ web: { url: http.url } });
  rig.user.onInput = () => "http://127.0.0.1/callback?code=granted&state=another";
  await rig.session.prompt("/mcp login web");
  expect(lastNotice(rig)).toContain("That address does not belong to this sign-in.");

  rig.user.onInput = async (title) =>
    (await fetch(title.split("\n")[1] ?? "", { redirect: "manual" })).headers.get("location") ?? "";
  await rig.session.prompt("/mcp login web");
  expect(mcpTools(rig)).toContain("mcp__web__echo");
});
