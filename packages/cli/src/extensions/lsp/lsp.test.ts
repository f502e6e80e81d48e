/*
 * Drives the tool "lsp" through whole sessions, with servers that are real processes. Each test
 * writes a project with its .lsp.json into a rig, asks through the tool and compares the text that
 * the model would get; errors come back as text too. The first test uses the TypeScript server,
 * the second a fixture that fails on purpose, and the last ones check approval and when the tool
 * is offered at all.
 */
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { isAlive } from "../../../../../src/testing/processes";
import { writeFiles } from "../../../../../src/testing/write-files";
import { resultOf, testRig } from "../../testing/in-tests";

const settings = { tools: { lspEnabled: true } };
const TSC = join(import.meta.dirname, "../../../../../node_modules/.bin/tsc");
const FRAIL = fileURLToPath(new URL("./fixtures/frail-server.js", import.meta.url));
/**
 * Gives the files of a project as an object, so that it can be spread among others or written over
 * a running project.
 */
const configOf = (servers: object) => ({ ".lsp.json": JSON.stringify({ servers }) });

test("a real server answers every operation, and sees what was changed behind its back", async () => {
  const files = {
    ...configOf({ ts: { command: TSC, args: ["--lsp", "--stdio"], extensions: ["ts"] } }),
    "tsconfig.json": "{}",
    "pay.ts": "// A refund pays back.\nexport function refund(cents: number) {\n  return cents;\n}\n",
    "my shop.ts": 'import { refund } from "./pay";\nrefund("5");\n',
  };
  const rig = await testRig({ files, settings });
  const ask = (operation: string, args: object) => resultOf(rig, "lsp", { operation, ...args });
  const shop = { filePath: "my shop.ts" };
  const declaration = "pay.ts:2:17: export function refund(cents: number) {";
  // Column 3 lies inside the name, which is enough; the next question finds the same place by the
  // name alone.
  expect(await ask("definition", { ...shop, line: 2, character: 3 })).toBe(declaration);
  expect(await ask("definition", { ...shop, line: 2, query: "refund" })).toBe(declaration);
  expect(await ask("references", { query: "refund" })).toContain('my shop.ts:2:1: refund("5");');
  expect(await ask("hover", { filePath: "pay.ts", query: "refund" })).toContain("refund(cents: number): number");
  expect(await ask("symbols", { filePath: "pay.ts" })).toBe("pay.ts:2:17: function refund");
  // The column is left open because a server may give the start of the declaration in place of the
  // name's.
  expect(await ask("symbols", { query: "refu" })).toMatch(/^pay.ts:2:\d+: function refund$/);
  expect(await ask("diagnostics", shop)).toMatch(/^my shop.ts:2:8: error: .*'string' is not assignable/);
  // Written past the session's tools, so only a comparison of file times can tell the server. With
  // a string as parameter, the call in the other file becomes right.
  writeFiles(rig.cwd, { "pay.ts": "export function refund(cents: string) {}" });
  expect(await ask("diagnostics", shop)).toBe("No problems.");
  // The one start was asked about, and no question after it.
  expect(rig.user.approvals).toMatchObject([{ subject: { kind: "command", command: `${TSC} --lsp --stdio` } }]);
});

test("a server that dies or is missing, and a broken file, each give a sentence; servers end with the session", async () => {
  const frail = { command: process.execPath, args: [FRAIL] };
  const servers = { frail: { ...frail, extensions: [".a"] }, absent: { command: "no-such", extensions: [".b"] } };
  const rig = await testRig({ files: { ...configOf(servers), "x.a": "x", "x.b": "x" }, settings });
  const ask = (operation: string, filePath: string) =>
    resultOf(rig, "lsp", { operation, filePath, line: 1, query: "x" });
  // The sentence carries the exit code and what the server last said.
  expect(await ask("hover", "x.a")).toBe('error: The language server "frail" ended (exit code 3). Out of luck.');
  expect(await ask("hover", "x.b")).toMatch(/^error: The language server "absent" could not start/);
  expect(await ask("hover", "x.c")).toBe("error: .lsp.json names no server for x.c.");
  // The fixture reports its process id as a diagnostic, so the test can follow that very process.
  const pid = Number(/^x.a:1:1: warning: (\d+)$/.exec(await ask("diagnostics", "x.a"))?.[1]);
  expect(isAlive(pid)).toBe(true);
  writeFiles(rig.cwd, { ".lsp.json": "{" });
  // The earlier server still runs, yet the question fails, as the configuration is read for each
  // question.
  expect(await ask("hover", "x.a")).toMatch(/^error: .lsp.json cannot be read/);
  await rig.runtime.dispose();
  // Polled because the process may outlast the call by a moment.
  await expect.poll(() => isAlive(pid)).toBe(false);
});

test("only the server that the user has allowed is started, also after one edit was allowed for the session", async () => {
  const servers = (command: string) => configOf({ own: { command, args: [], extensions: [".a"] } });
  const rig = await testRig({ files: { ...servers("./seen"), "x.a": "x" }, settings });
  // Even where edits need no approval, the start of a server does.
  rig.session.setApprovalMode("auto-edit");
  const ask = () => resultOf(rig, "lsp", { operation: "symbols", filePath: "x.a" });
  rig.user.onApproval = () => undefined;
  expect(await ask()).toContain("denied");
  // The first question was approval 1, so the next is number 2: it is allowed, but the file by
  // then names another command. That command brings up approval 3, which gets no consent.
  rig.user.onApproval = () => {
    writeFiles(rig.cwd, servers("./other"));
    return rig.user.approvals.length === 2 ? { kind: "once" } : undefined;
  };
  expect(await ask()).toContain("denied");
  // The first approval belongs to the question that was denied outright, so it is skipped.
  expect(rig.user.approvals.slice(1)).toMatchObject([
    { subject: { command: "./seen" } },
    { subject: { command: "./other" } },
  ]);
});

test.each([
  ["the project is not trusted", { settings, trusted: false }],
  ["only the project switches it on", { files: { ".tolvan/settings.json": JSON.stringify(settings) } }],
])("there is no tool where %s", async (_when, options) => {
  expect((await testRig(options)).session.getActiveToolNames()).not.toContain("lsp");
});
