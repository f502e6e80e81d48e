/*
 * Checks how the user's servers and a project's are merged, and which sentence each bad entry or
 * file gives. The tests write real files into temporary folders, so reading and parsing run as
 * well. One test covers overriding, replacing and a project without trust; the two tables cover
 * entries that are left out singly and files that give no servers at all.
 */
import { join } from "node:path";
import { inEnglish } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import { tempFolder } from "../../../../../src/testing/folders";
import { projectMcpFile, readMcpServers } from "./config";

function read(global: object, project: object = {}, trusted = true) {
  // The byte order mark shows in each test that uses this helper that a file may begin with one.
  const agentDir = tempFolder({ "mcp.json": `\ufeff${JSON.stringify({ mcpServers: global })}` });
  const folder = tempFolder({ ".tolvan/mcp.json": JSON.stringify({ mcpServers: project }) });
  return { ...readMcpServers(agentDir, { folder, trusted }), projectFile: projectMcpFile(folder) };
}

test("a trusted project overrides a server in its place, and replaces one at the end", () => {
  // `constructor` is also a property that plain objects inherit, so it shows that names are
  // treated as mere data. Its Authorization header is why `oauth` is false.
  const global = {
    replaced: { command: "a" },
    changed: { url: "http://b", exposure: "codemode-deferred" },
    constructor: { url: "http://c", headers: { Authorization: "x" } },
  };
  // "odd" is no exposure. In an override that is no error: it is noted as null, and the global
  // value stays.
  const project = { replaced: { command: "p", args: ["1"] }, changed: { enabled: false, exposure: "odd" } };
  expect(read(global, project)).toMatchObject({
    errors: [],
    servers: [
      {
        name: "changed",
        scope: "global",
        enabled: false,
        exposure: "codemode",
        override: { enabled: false, exposure: null },
        oauth: true,
      },
      { name: "constructor", oauth: false },
      { name: "replaced", scope: "project", spec: { kind: "stdio", command: "p", args: ["1"], env: {} } },
    ],
  });
  // Without trust the project's file changes nothing: all three servers stay global and enabled.
  expect(read(global, project, false).servers.map(({ scope, enabled }) => [scope, enabled])).toEqual(
    Array(3).fill(["global", true]),
  );
});

test.each([
  ["a b", { command: "x" }, ": names may only contain letters, digits, _ and -"],
  ["a", [], ": expected an object"],
  ["a", { type: "sse", url: "http://x" }, ": the SSE transport is not supported; use streamable HTTP"],
  ["a", { type: "ws" }, ": type must be stdio, http or streamable-http"],
  ["a", { command: "x", exposure: "all" }, ": exposure must be one of codemode, deferred, direct, hidden"],
  ["a", { command: "x", args: [1] }, ": args must be an array of strings"],
  ["a", { command: "x", env: { A: 1 } }, ": env must be an object of strings"],
  ["a", { command: "" }, ': needs "command" or "url"'],
  ["a", { url: "http://x", auth: true }, ": auth is only allowed in the global mcp.json"],
  ["a", { enabled: false }, ' needs "command" or "url", or a global server to override'],
  ["my_own", { command: "x" }, ' conflicts with "my-own"'],
  ["my-own__db", { command: "x" }, ' conflicts with "my-own"'],
  ["my-own", { env: { PATH: "." } }, ": an override can only set enabled, exposure, toolExposure"],
])("the project's entry %s: %j is left out", (name, entry, problem) => {
  // The global "my-own" is there for the entries to clash with or to override. It must come
  // through each of them unchanged.
  const { servers, errors, projectFile } = read({ "my-own": { command: "x" } }, { [name]: entry });
  expect(errors).toEqual([`${projectFile}: server "${name}"${problem}`]);
  expect(servers).toMatchObject([{ name: "my-own", override: null }]);
});

test.each([
  ['{"mcpServers": secret}', "FILE is not valid JSON."],
  ['{"mcpServers": []}', 'FILE: expected an object with an "mcpServers" object'],
])("the file %s gives one error", (text, problem) => {
  // The exact match also shows that the broken file's text, here "secret", stays out of the
  // message.
  const agentDir = tempFolder({ "mcp.json": text });
  const { servers, errors } = readMcpServers(agentDir, null);
  expect([servers, inEnglish(errors)]).toEqual([[], problem.replace("FILE", join(agentDir, "mcp.json"))]);
});
