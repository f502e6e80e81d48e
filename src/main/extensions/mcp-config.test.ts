/*
 * Runs the edits of mcp.json, the view of a session's servers and the log reader against real
 * files in temporary folders. Most tests write a starting text, call one or more functions on it
 * and compare the file or the result. What they pin down is largely what an edit must leave alone:
 * foreign fields, indentation, and files whose content cannot be understood.
 */
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { readMcpServers } from "@tolvan-ai/cli";
import { expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { mcpView, patchMcpServer, readServerLog, removeMcpServer, saveMcpServer } from "./mcp-config";

const RUN = { kind: "stdio", command: "run", args: [], env: {} } as const;

/**
 * Without a text no file is created, so the first save has to make it; `read` fails until then.
 */
function mcpJson(text?: string) {
  const agentDir = tempFolder(text === undefined ? {} : { "mcp.json": text });
  const file = join(agentDir, "mcp.json");
  return { agentDir, file, read: () => readFileSync(file, "utf8") };
}

test("a save replaces the transport, and keeps the entry's other fields and the file's look", () => {
  const docs = { type: "http", exposure: "direct", url: "https://a.test", oauth: {}, timeout: 5 };
  // The text starts with a byte order mark and is indented with tabs. The save drops the mark and
  // keeps the tabs.
  const { file, read } = mcpJson(`\uFEFF${JSON.stringify({ mcpServers: { docs, z: {} }, other: 1 }, null, "\t")}`);
  saveMcpServer(file, "docs", RUN);
  // "type", "url" and "oauth" go with the old transport, while "exposure" and "timeout" stay. The
  // empty `args` and `env` of RUN are not written at all.
  const saved = { mcpServers: { docs: { command: "run", exposure: "direct", timeout: 5 }, z: {} }, other: 1 };
  expect(read()).toBe(`${JSON.stringify(saved, null, "\t")}\n`);
});

test("a new file is private, and names that every object has are ordinary names", () => {
  const { agentDir, file } = mcpJson();
  expect(() => removeMcpServer(file, "constructor")).toThrow('does not define MCP server "constructor".');
  // A plain assignment to "__proto__" would set the object's prototype and add no entry, and a
  // plain lookup of "constructor" would find an inherited function.
  for (const name of ["__proto__", "constructor"]) saveMcpServer(file, name, RUN);
  patchMcpServer(file, "__proto__", { enabled: false }, false);
  removeMcpServer(file, "constructor");
  expect(readMcpServers(agentDir, null).servers).toMatchObject([{ name: "__proto__", enabled: false }]);
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test("defaults leave a server's entry, and stay in an override", () => {
  const { file, read } = mcpJson('{"mcpServers":{"own":{"command":"run","enabled":false,"exposure":"hidden"}}}');
  // "own" has a command, so it is a server's entry and loses both defaults. "global" is created by
  // the patch with nothing but these two fields, which makes it an override that keeps them.
  patchMcpServer(file, "own", { enabled: true, exposure: "codemode" }, false);
  patchMcpServer(file, "global", { enabled: true, exposure: "codemode" }, true);
  expect(JSON.parse(read()).mcpServers).toEqual({
    own: { command: "run" },
    global: { enabled: true, exposure: "codemode" },
  });
});

// One text is broken JSON, one has no object at the top, and one has null where the servers
// belong; a default value would stand in only for an absent field.
test.each(['{"mcpServers": {', "[]", '{"mcpServers": null}'])("%s is never written over", (text) => {
  const { file, read } = mcpJson(text);
  expect(() => saveMcpServer(file, "docs", RUN)).toThrow(file);
  expect(read()).toBe(text);
});

test("hidden tools count only for a hidden server, and tools for scripts need a session that runs them", () => {
  const servers = { "a-b": { command: "x" }, shy: { command: "x", exposure: "hidden" }, late: { command: "x" } };
  const { agentDir } = mcpJson(JSON.stringify({ mcpServers: servers }));
  // The server "a-b" has the namespace "mcp__a_b". Its hidden tool is not counted, which leaves 1
  // of 2, whereas the one hidden tool of "shy" counts because that server is itself hidden.
  const tools = [
    { namespace: "mcp__a_b", exposure: "codemode" },
    { namespace: "mcp__a_b", exposure: "hidden" },
    { namespace: "mcp__shy", exposure: "hidden" },
  ] as const;
  const view = (indirect: boolean) => mcpView(agentDir, null, { id: "1", title: null, tools, indirect });
  const one = { kind: "tools", count: 1 };
  expect(view(true).servers.map(({ session }) => session)).toEqual([one, one, { kind: "none" }]);
  expect([view(true).unreachable, view(false).unreachable]).toEqual([false, true]);
});

test("the log gives a server's own records, and nothing of one that its tail begins in", async () => {
  // The repeated part has 7 × 80,000 = 560,000 bytes, more than the 524,288 that are read, so the
  // tail starts inside this line. Its remainder is dropped, and the indented line after it belongs
  // to no known record.
  const cut = `t0 [docs] info x: ${"[docs] ".repeat(80_000)}\n  rest of the cut one\n`;
  const own = ["t1 [docs] error x: first", "  second"];
  // The record of "docs2" mentions "[docs]" later in its text, which must not count: only the name
  // right after the first word decides.
  const folder = tempFolder({ "mcp.log": `${cut}${own.join("\r\n")}\n\nt2 [docs2] info x: [docs] no\n  other\n` });
  expect(await readServerLog(join(folder, "mcp.log"), "docs")).toEqual(own);
});
