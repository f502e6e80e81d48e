/*
 * Runs the script tool inside whole sessions, with a scripted model, recorded approvals and, in
 * some tests, a real MCP server process. The tests follow a script's calls through approval, hooks
 * and plan mode to the result that the model reads. They also check how the model learns of tools:
 * by signatures put before a prompt, by the tool search, or by declaration. Many assertions pick
 * requests by position, so they depend on the number of model turns before them.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { toolCall } from "@tolvan-ai/ai/testing";
import { expect, test } from "vitest";
import { EVERYTHING } from "../../../../../src/testing/mcp-servers";
import type { Rig, RigOptions } from "../../testing";
import { resultTexts, testRig } from "../../testing/in-tests";

const ON = { defaultTools: ["+codemode"] };
const script = (code: string) => toolCall("codemode", { code });

/**
 * One tool call and a closing "Done." make two requests. After it, request -2 is the one that
 * carried the prompt and request -1 the one that carried the tool's result. An empty string means
 * that no result came.
 */
async function call(rig: Rig, tool: string, args: Record<string, unknown>): Promise<string> {
  rig.server.reply(toolCall(tool, args), "Done.");
  await rig.session.prompt("Go");
  return resultTexts(rig).at(-1) ?? "";
}

const run = (rig: Rig, code: string) => call(rig, "codemode", { code });
const declared = (rig: Rig) => rig.server.requests.at(-1)?.toolNames ?? [];

/**
 * The entry's fields override the server's usual ones, and top goes beside mcpServers in mcp.json.
 * As options are spread last, agentFiles given there would replace that file altogether.
 */
async function rigWithServer(entry: object, options: RigOptions = {}, top = {}): Promise<Rig> {
  const config = { ...top, mcpServers: { everything: { ...EVERYTHING, ...entry } } };
  const rig = await testRig({ agentFiles: { "mcp.json": JSON.stringify(config) }, ...options });
  // The status is cleared once there is nothing to report. Prompting earlier could miss the
  // server's tools.
  await expect.poll(() => rig.user.status("mcp")).toBeUndefined();
  return rig;
}

test("a script calls the reference server's tools, each after its own approval, and the calls are recorded", async () => {
  const rig = await rigWithServer({ toolExposure: { "get-env": "hidden" } });
  // Multiplying by 0 makes the sum 5 whatever the temperature is, yet it still needs the first
  // result to be parsed. The calls mix underscores with the server's own hyphens, and both
  // spellings must reach the tool.
  const text = await run(
    rig,
    `const weather = JSON.parse(await tools.mcp__everything__get_structured_content({ location: "Chicago" }));
    await tools["mcp__everything__get-tiny-image"]();
    return await tools.mcp__everything__get_sum({ a: weather.temperature * 0, b: 5 });`,
  );
  expect(text).toBe("The sum of 0 and 5 is 5.");
  const [result] = rig.toolResults();
  // A nested call's id is the script call's id, a slash and a running number. The same ids must
  // appear in the approvals and in the record.
  const ids = ["s1", "s2", "s3"].map((id) => `${result?.toolCallId}/${id}`);
  expect(rig.user.approvals).toMatchObject(ids.map((toolCallId) => ({ toolCallId })));
  expect(result?.nestedCalls?.calls).toMatchObject(ids.map((id) => ({ id, status: "ok" })));
  // The script ignores what the image call returns, but the image still comes with the result,
  // after the text.
  expect(result?.content.map(({ type }) => type)).toEqual(["text", "image"]);

  const told = rig.server.requests[0]?.lastText;
  expect(told).toContain('tools["mcp__everything__get-sum"]({ a: number, b: number })');
  expect(told).toContain("Server Instructions");
  expect(told).not.toMatch(/get-env"|simulate-research-query"/);
  expect(declared(rig).filter((name) => /^(mcp__|codemode|tool_search)/.test(name))).toEqual([
    "tool_search",
    "codemode",
  ]);

  // Hidden means out of reach for scripts too, not merely left out of the listing.
  expect(await run(rig, 'await tools["mcp__everything__get-env"]()')).toContain("There is no tool");
  // The prompt arrives bare this time: signatures that were told once are not told again.
  expect(rig.server.requests.at(-2)?.lastText).toBe("Go");
  expect(await call(rig, "mcp__everything__echo", { message: "x" })).toContain("Call it from a codemode script");
  expect(await run(rig, 'await tools.mcp__everything__get_structured_content({ location: "Oslo" })')).toContain(
    'location: must be one of "New York", "Chicago", "Los Angeles"',
  );
  expect(await run(rig, 'return tools.tool_search({ query: "sum of numbers" })')).toMatch(/^[^\n]*\ntools.*get-sum/);
});

test("the tools of a server that has ended are told of when it is back", async () => {
  // The shell writes its process id and then exec replaces it with the server under that same id,
  // so the file names the server and not a parent of it.
  const start = ["-c", 'echo $$ > server.pid; exec "$@"', "sh", EVERYTHING.command, ...EVERYTHING.args];
  const rig = await rigWithServer({ command: "sh", args: start });
  process.kill(Number(readFileSync(join(rig.cwd, "server.pid"), "utf8")));
  await expect.poll(() => rig.user.status("mcp")).toBe("MCP: everything not connected");
  rig.server.reply("Hello.", "Hello again.");
  await rig.session.prompt("Hello");
  // While the server is away its signatures are held back, and they must not be marked as told.
  // That is why the prompt after the reconnection carries them.
  expect(rig.server.requests.at(-1)?.lastText).toBe("Hello");
  await rig.session.prompt("/mcp reconnect everything");
  await rig.session.prompt("Go on");
  expect(rig.server.requests.at(-1)?.lastText).toContain('tools["mcp__everything__get-sum"]');
});

test("a denial ends a script that would catch it, and tells the model what had happened and why", async () => {
  const rig = await testRig({ settings: ON });
  // The request being decided is already in the list, so a length of 1 means the first. "a" is
  // allowed and "b" denied.
  rig.user.onApproval = () =>
    rig.user.approvals.length === 1 ? { kind: "once" } : { kind: "deny", feedback: "Not b." };
  const text = await run(
    rig,
    `for (const path of ["a", "b", "c"]) try { await tools.write({ path, content: "" }); } catch {}`,
  );
  expect(text).toMatch(/^The script ended at its call of write\. .*Not b\..*whose effects stay: 1/s);
  // The empty catch would carry the loop on to "c". That neither "c" nor a third approval appears
  // shows that the denial ended the script itself.
  expect(["a", "b", "c"].filter((file) => existsSync(join(rig.cwd, file)))).toEqual(["a"]);
  expect(rig.user.approvals).toHaveLength(2);
});

test("a script cannot hide a failed call, change files in plan mode, or reach what its subagent was not given", async () => {
  const reader = "---\ndescription: Reads\ntools: read, codemode\n---\nRead.";
  const rig = await testRig({ settings: { ...ON, approvalMode: "yolo" }, agentFiles: { "agents/reader.md": reader } });
  const write = 'await tools.write({ path: "a", content: "" })';
  // The script swallows the error and returns "fine", but the failed call is still listed below
  // its output.
  expect(await run(rig, 'await tools.read({ path: "gone" }).catch(() => {}); return "fine"')).toMatch(
    /^fine\n\n\[Failed calls: 1\]\nread: .*gone/,
  );
  expect(await run(rig, 'await tools.read({ path: "gone" })')).toMatch(
    /^Error at line 1: .*gone.*\n\n\[Calls made .*: 1\]$/,
  );
  expect(await run(rig, 'await tools.codemode({ code: "1" })')).toContain('There is no tool "codemode"');

  const task = { description: "Read", prompt: "Read", subagent_type: "reader", run_in_background: false };
  // The four replies go to the parent, the subagent, the subagent again and the parent. Waiting in
  // the foreground keeps them in that order, and makes request -2 the one in which the subagent
  // reads its script's failure.
  rig.server.reply(toolCall("agent", task), script(write), "No.", "Done.");
  await rig.session.prompt("Go");
  expect(rig.server.requests.at(-2)?.lastText).toContain('There is no tool "write". The tools are: read.');

  // Leaves "yolo" for plan mode: the write is refused although the script tool itself is marked
  // read-only.
  rig.session.setApprovalMode("plan");
  expect(await run(rig, write)).toContain("Plan mode is on");
  expect(existsSync(join(rig.cwd, "a"))).toBe(false);
});

test("what a hook says about a script's call goes to the model, not into the script's data", async () => {
  const PostToolUse = [{ matcher: "read", hooks: [{ type: "command", command: "echo 'Is stale.' >&2; exit 2" }] }];
  const rig = await testRig({ settings: { ...ON, hooks: { PostToolUse } }, files: { "a.json": '{"n":1}' } });
  // JSON.parse would throw if the hook's words were mixed into the text that read returns. They
  // follow the script's output instead.
  expect(await run(rig, 'return JSON.parse(await tools.read({ path: "a.json" })).n')).toBe(
    "1\n\nFrom the user's hooks:\nIs stale.",
  );
});

test('with the mode "only", what a script can call is not declared but told', async () => {
  const rig = await testRig({ settings: { codemode: { mode: "only" }, approvalMode: "yolo" } });
  await run(rig, 'await tools.write({ path: "a", content: await tools.bash({ command: "echo hi" }) })');
  expect(readFileSync(join(rig.cwd, "a"), "utf8")).toBe("hi");
  // A question to the user stays declared, while bash and read are left to scripts.
  expect(declared(rig).filter((name) => ["bash", "read", "ask_user_question"].includes(name))).toEqual([
    "ask_user_question",
  ]);
  expect(rig.server.requests[0]?.lastText).toMatch(/tools\.edit\(\{ path: string.*edits: Array<\{ oldText/);

  rig.server.reply("The gist.");
  await rig.session.compact();
  // The transcript stands at the very start, so no signatures are put before the request that asks
  // for a summary.
  expect(rig.server.requests.at(-1)?.lastText).toMatch(/^<transcript>\n\[User\]\nGo\n\n\[Call of codemode\]/);
});

test("a deferred tool is found by the search and called from scripts, and no request changes for it", async () => {
  const rig = await rigWithServer({ exposure: "deferred" });
  expect(await call(rig, "tool_search", { query: "echoes" })).toMatch(/script:\n\n.*\ntools.mcp__everything__echo\(/);
  expect(await run(rig, 'return tools.mcp__everything__echo({ message: "hi" })')).toBe("Echo: hi");
  // The search and the script took two requests each, which leaves three after the first. Their
  // system prompt and declared tools must equal the first one's, though a new tool was found in
  // between.
  const [first, ...later] = rig.server.requests.map(({ system, tools }) => ({ system, tools }));
  expect(later).toEqual([first, first, first]);
});

test("with scripts switched off the search declares their tools, unless mcp.json wants nothing switched on", async () => {
  const rig = await rigWithServer({}, { settings: { extensions: ["-builtin:codemode"] } });
  expect(await call(rig, "tool_search", { query: "echoes" })).toMatch(/yours to call:\n- mcp__everything__echo/);
  // The search alone makes the tool callable, and asks for no approval.
  expect([declared(rig).filter((name) => name.startsWith("mcp__")), rig.user.approvals]).toEqual([
    ["mcp__everything__echo"],
    [],
  ]);
  // What the search switched on must survive a reload, once the server is connected again.
  await rig.session.reload();
  await expect.poll(() => rig.user.status("mcp")).toBeUndefined();
  expect(await call(rig, "mcp__everything__echo", { message: "hi" })).toBe("Echo: hi");
  const manual = await rigWithServer({}, {}, { autoEnableCodemode: false });
  expect(manual.session.getActiveToolNames().filter((name) => /codemode|tool_search/.test(name))).toEqual([]);
});
