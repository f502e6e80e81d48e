/*
 * Runs whole sessions against MCP servers that are real processes or HTTP listeners, with only the
 * model and the user scripted. `rig.server.reply` queues what the model answers,
 * `rig.session.prompt` starts the run that uses it up, and the tests then read the tool results,
 * notices, status line and sent requests. Replies must therefore be queued before the prompt.
 * Servers connect and list their tools in the background, so such states are polled for and not
 * expected at once.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { join } from "node:path";
import { pipeline, Readable } from "node:stream";
import { setImmediate } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { toolCall } from "@tolvan-ai/ai/testing";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../../../../src/testing/folders";
import { EVERYTHING } from "../../../../../src/testing/mcp-servers";
import { isAlive } from "../../../../../src/testing/processes";
import { serve } from "../../../../../src/testing/web";
import type { Rig, RigOptions } from "../../testing";
import { resultTexts, testRig } from "../../testing/in-tests";
import { createMcpExtension } from ".";
import { startHttpServer } from "./fixtures/http-server";

// Takes back the variables that a test stubs, which the servers of later tests could otherwise
// read.
afterEach(() => vi.unstubAllEnvs());

const stdio = {
  command: process.execPath,
  args: [fileURLToPath(new URL("./fixtures/tools-server.js", import.meta.url)), "stdio"],
};
/**
 * Gives the reference as mcp.json holds it: "NOT_SET" becomes "${NOT_SET}", which is left for
 * `launchOf` to expand.
 */
const variable = (name: string) => `\${${name}}`;
const config = (mcpServers: object) => JSON.stringify({ mcpServers });
/**
 * Counts only active tools, so a hidden tool, or one that the search has yet to find, is missing
 * here.
 */
const mcpTools = (rig: Rig) => rig.session.getActiveToolNames().filter((name) => name.startsWith("mcp__"));
const lastNotice = (rig: Rig) => rig.user.notices.at(-1)?.message;

/**
 * Waits until no server is still connecting. One that failed or needs a sign-in also ends the
 * wait, so a test must check for success itself.
 */
const connected = (rig: Rig) => expect.poll(() => rig.user.status("mcp") ?? "").not.toContain("connecting");

/** The servers' tools are declared, unless an entry says otherwise. */
async function rigWith(servers: Record<string, object>, options: RigOptions = {}): Promise<Rig> {
  // The entry is spread last, so its own `exposure` wins over "direct".
  const entries = Object.entries(servers).map(([name, entry]) => [name, { exposure: "direct", ...entry }]);
  const rig = await testRig({ agentFiles: { "mcp.json": config(Object.fromEntries(entries)) }, ...options });
  await connected(rig);
  return rig;
}

/**
 * Plays one run: the model asks for the tool, gets its result and says "Done.". Returns the text
 * of the latest result, which for a failed call is the error as the model sees it.
 */
async function call(rig: Rig, tool: string, args = {}): Promise<string> {
  rig.server.reply(toolCall(tool, args), "Done.");
  await rig.session.prompt("Go");
  return resultTexts(rig).at(-1) ?? "";
}

// The three rounds start the same program twice and then one with a further argument. The first
// asks, the second is covered by that "always", and the third asks again, which makes two
// approvals.
test("an always for a server's tool ends where another program takes the server's place", async () => {
  const rig = await rigWith({ db: stdio });
  rig.user.onApproval = () => ({ kind: "always" });
  for (const args of [stdio.args, stdio.args, [...stdio.args, "--other"]]) {
    writeFileSync(join(rig.agentDir, "mcp.json"), config({ db: { ...stdio, args, exposure: "direct" } }));
    // The reload reads mcp.json again, so the file has to be written before it.
    await rig.session.reload();
    await expect.poll(() => mcpTools(rig)).toContain("mcp__db__echo");
    expect(await call(rig, "mcp__db__echo", { text: "hi" })).toBe("echo: hi");
  }
  expect(rig.user.approvals).toHaveLength(2);
});

test("a stdio server's tools are declared and called, and ask for approval whatever they claim", async () => {
  const rig = await rigWith({
    "my-tools": { ...stdio, toolExposure: { crash: "hidden" } },
    off: { ...stdio, enabled: false },
  });
  // The fixture's last tool has a name that cannot be used as it is. Its declared name is
  // therefore checked by its form: 64 characters, of letters, digits, "_" and "-" only.
  const oddName = mcpTools(rig).at(-1) ?? "";
  // Neither "crash", which is hidden, nor anything of the disabled server "off" may be in this
  // list. The "-" of the server's name has become "_".
  expect(mcpTools(rig).slice(0, -1)).toEqual(
    ["echo", "facts", "refuse", "large", "grow"].map((name) => `mcp__my_tools__${name}`),
  );
  expect(oddName).toMatch(/^[\w-]{64}$/);

  expect(await call(rig, "mcp__my_tools__echo", { text: "hi" })).toBe("echo: hi");
  // Exactly one approval so far: the array must match in length too.
  expect(rig.user.approvals).toMatchObject([{ toolName: "mcp__my_tools__echo" }]);
  expect(await call(rig, oddName, { text: "hi" })).toBe("odd.name: hi");
  expect(await call(rig, "mcp__my_tools__refuse")).toBe("Not today.");
  expect(rig.toolResults().map(({ isError }) => isError)).toEqual([false, false, true]);

  // As a large file comes, which some servers send twice in one message.
  const large = await call(rig, "mcp__my_tools__large", { text: "12000000" });
  // The shortened result ends with the path of the file that holds all of it.
  const whole = /Full output: (.+)\]$/.exec(large)?.[1] ?? "";
  // The first line break stands after 51_200 characters, where the text was cut, while the file
  // has all 12_000_000 bytes.
  expect([large.indexOf("\n"), statSync(whole).size]).toEqual([51_200, 12_000_000]);
  // The file outlives the call, so the test removes it.
  rmSync(whole);

  await call(rig, "mcp__my_tools__echo", { text: "an image" });
  expect(rig.toolResults().at(-1)?.content).toMatchObject([{ type: "image" }]);

  // The tool makes the server report a change, and the new listing has "grown" in place of "grow".
  // It follows after a pause of half a second, hence the poll.
  await call(rig, "mcp__my_tools__grow");
  await expect.poll(() => mcpTools(rig).filter((name) => name.includes("grow"))).toEqual(["mcp__my_tools__grown"]);
});

test("a server gets only its own variables, the log hides them, and it ends with the session", async () => {
  vi.stubEnv("SOURCE_TOKEN", "very-secret-token");
  const rig = await rigWith({ tools: { ...stdio, env: { TOKEN: variable("SOURCE_TOKEN") } } });
  // The tool tells its process id and the variables it was given. All but the id are compared as a
  // whole, so that a further one would fail the test.
  const { pid, ...variables } = JSON.parse(await call(rig, "mcp__tools__facts"));
  expect(variables).toEqual({ token: "very-secret-token" });
  await rig.runtime.dispose();
  await expect.poll(() => isAlive(pid)).toBe(false);
  // The server prints its token to stderr as it starts. The value was noted as a secret because of
  // its variable's name, so the log has "[hidden]" in its place.
  expect(readFileSync(join(rig.agentDir, "mcp.log"), "utf8")).toMatch(
    /^\S+ \[tools\] info stderr: Starting with \[hidden\]$/m,
  );
});

test("the tools of a server that ends say so and how to connect it, and no request changes for it", async () => {
  const rig = await rigWith({ tools: stdio });
  const ended =
    "The MCP server tools is not connected: The server closed the connection. To connect it: /mcp reconnect tools";
  const told = `${ended}. Only the user can enter that command.`;
  const { pid } = JSON.parse(await call(rig, "mcp__tools__facts"));
  // A kill from outside closes the connection while no call is under way, so the session must
  // notice it without one.
  process.kill(pid, "SIGKILL");
  await expect.poll(() => rig.user.status("mcp")).toBe("MCP: tools not connected");
  // The user's notice lacks the sentence about who can enter the command, which only the model is
  // told.
  expect([await call(rig, "mcp__tools__facts"), lastNotice(rig)]).toEqual([told, ended]);
  // The tools stay registered after the failure, but without their namespace.
  expect(rig.session.getAllTools().filter(({ namespace }) => namespace)).toEqual([]);
  const reconnect = async () => {
    await rig.session.prompt("/mcp reconnect tools");
    expect(lastNotice(rig)).toBe("The MCP server tools is connected with 7 tools.");
  };
  await reconnect();
  // This call itself ends the server. It had been sent when the connection closed, so unlike the
  // earlier one it may have been carried out, and the result says so.
  expect(await call(rig, "mcp__tools__crash")).toBe(`${told} It may have carried out this call before.`);
  await reconnect();
  expect(await call(rig, "mcp__tools__echo", { text: "back" })).toBe("echo: back");
  const [first, ...later] = rig.server.requests.map(({ system, tools }) => ({ system, tools }));
  // Four calls with two requests each make eight, and the "/mcp" commands send none. The seven
  // after the first must have the same system prompt and tools, through two failures and two
  // reconnections.
  expect(later).toEqual(Array(7).fill(first));
});

test("a search for the tools of a server that has ended tells how to connect it, also within a script", async () => {
  const rig = await rigWith({ tools: { ...stdio, exposure: "codemode" } }, { settings: { approvalMode: "yolo" } });
  // The script ends the server, whose tools are then reachable only through the search or a
  // script.
  await call(rig, "codemode", { code: "await tools.mcp__tools__crash()" });
  await expect.poll(() => rig.user.status("mcp")).toBe("MCP: tools not connected");
  const told = /^mcp__tools__echo: The MCP server tools is not connected: .+ \/mcp reconnect tools\. Only the user can/;
  const query = "mcp__tools__echo";
  // The search still finds the tool, but gives the outage after its name.
  expect(await call(rig, "tool_search", { query })).toMatch(told);
  expect(await call(rig, "codemode", { code: `return tools.tool_search({ query: "${query}" })` })).toMatch(told);
});

test("a change that was reported before a reconnection takes no tools away during it", async () => {
  // The fixture waits for this file before it answers. It exists at first, so the first connection
  // is made at once.
  const start = join(tempFolder({ start: "" }), "start");
  const rig = await rigWith({ tools: { ...stdio, env: { WAIT_FOR_FILE: start } } });
  // Only these two are faked, so that the pause before a new listing can be skipped while
  // `setImmediate` still runs.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // Its report of a change sets the timer for a listing, which stays pending because time stands
  // still.
  await call(rig, "mcp__tools__grow");
  // Without the file, the process that the reconnection starts cannot finish connecting.
  rmSync(start);
  const reconnecting = rig.session.prompt("/mcp reconnect tools");
  const log = () => readFileSync(join(rig.agentDir, "mcp.log"), "utf8");
  // The second start in the log shows that the old client is gone and the new one waits.
  await expect.poll(() => log().match(/Starting with/g)).toHaveLength(2);
  // Past any pause before the tools are listed again.
  vi.advanceTimersByTime(10_000);
  // Lets the promises behind the timer go on. A listing that did not wait for the connection would
  // show its effect by now.
  await setImmediate();
  expect([mcpTools(rig).length, rig.user.status("mcp")]).toEqual([7, "MCP: tools connecting"]);
  vi.useRealTimers();
  // Lets the second process answer, so that the reconnection can end with the test.
  writeFileSync(start, "");
  await reconnecting;
});

test("servers that cannot start or never answer hold nothing up, and an untrusted project's are not started", async () => {
  // Reads its input and never replies. With the default timeout of a minute it is still connecting
  // when the test looks, while "mute" gives up after 50 ms.
  const silent = { command: process.execPath, args: ["-e", "process.stdin.resume()"] };
  // `rigWith` would wait here for "silent", which never stops connecting within the test.
  const rig = await testRig({
    agentFiles: {
      "mcp.json": config({
        silent,
        mute: { ...silent, startupTimeoutMs: 50 },
        dying: { ...silent, args: ["-e", ""] },
        missing: { command: "no-such-program" },
        unset: { url: variable("NOT_SET") },
      }),
    },
    files: { ".tolvan/mcp.json": config({ project: stdio }) },
    trusted: false,
  });
  // Servers are grouped by state and keep the order of the file within a group. The project's
  // server would show up here if it had been started.
  await expect
    .poll(() => rig.user.status("mcp"))
    .toBe("MCP: silent connecting · mute, dying, missing, unset not connected");
  await rig.session.prompt("/mcp");
  expect(rig.user.notices.slice(-5).map(({ message }) => message)).toEqual([
    "The MCP server silent is connecting.",
    "The MCP server mute is not connected: It did not answer in time. To connect it: /mcp reconnect mute",
    "The MCP server dying is not connected: It ended while it was starting. Its log may say why. To connect it: /mcp reconnect dying",
    "The MCP server missing is not connected: no-such-program was not found. To connect it: /mcp reconnect missing",
    "The MCP server unset is not connected: The variable NOT_SET is not set. To connect it: /mcp reconnect unset",
  ]);
});

test("an HTTP server gets its headers, and a session that it forgot is made anew", async () => {
  const http = await startHttpServer();
  const rig = await rigWith({ web: { url: http.url, headers: { Authorization: `Bearer ${http.state.accessToken}` } } });
  expect(await call(rig, "mcp__web__echo", { text: "one" })).toBe("echo: one");
  // The next call meets a session that the server no longer knows, which counts as not carried
  // out, so it can be sent again.
  http.forgetSessions();
  // Two calls in one reply: the first to fail reconnects, and the other has to wait for that
  // connection and not open its own.
  const toolCalls = ["two", "three"].map((text) => ({ name: "mcp__web__echo", arguments: { text } }));
  rig.server.reply({ toolCalls }, "Done.");
  await rig.session.prompt("Go");
  expect(resultTexts(rig).slice(1)).toEqual(["echo: two", "echo: three"]);
});

test("signing in through the browser, renewing the token, and signing out", async () => {
  const http = await startHttpServer();
  // Fetching the address plays the browser: it follows the redirects back to the waiting sign-in.
  const builtIns = [{ name: "mcp", builtin: true, factory: createMcpExtension({ openUrl: (url) => void fetch(url) }) }];
  const rig = await rigWith({ web: { url: http.url } }, { builtIns });
  expect(rig.user.status("mcp")).toBe("MCP: web: sign-in needed");

  // The dialog is never answered, so only the callback can finish the sign-in.
  rig.user.onInput = () => new Promise(() => {});
  await rig.session.prompt("/mcp login web");
  expect(lastNotice(rig)).toBe("The MCP server web is connected with 7 tools.");
  // The mask leaves the permission bits alone: the stored tokens may be read and written by their
  // owner only.
  expect(statSync(join(rig.agentDir, "mcp-auth.json")).mode & 0o777).toBe(0o600);

  // The server now expects another token than the one the client holds, so the next calls are
  // refused until it is renewed.
  http.state.accessToken = "expired";
  const toolCalls = ["a", "b"].map((text) => ({ name: "mcp__web__echo", arguments: { text } }));
  rig.session.setApprovalMode("yolo");
  rig.server.reply({ toolCalls }, "Done.");
  await rig.session.prompt("Go");
  // Both calls succeed on one renewal, so the second must share the first's and not start another.
  expect([resultTexts(rig), http.state.renewals]).toEqual([["echo: a", "echo: b"], 1]);

  // Each round needs a right that the sign-in lacks. The call fails with the advice to widen it,
  // and works after a new login.
  for (const scope of ["files:write", "files:share"]) {
    http.state.neededScope = scope;
    expect(await call(rig, "mcp__web__echo", { text: "c" })).toContain("the user can widen it: /mcp login web");
    await rig.session.prompt("/mcp login web");
    expect(await call(rig, "mcp__web__echo", { text: "c" })).toBe("echo: c");
  }
  // Each login keeps the rights granted before, so the scopes add up.
  expect(http.state.scope).toBe("files:read files:write files:share");

  await rig.session.prompt("/mcp logout web");
  // The command connects again after signing out, which finds that a sign-in is needed.
  expect(rig.user.status("mcp")).toBe("MCP: web: sign-in needed");
  expect(await call(rig, "mcp__web__echo", { text: "d" })).toMatch(
    /^The MCP server web needs a sign-in: \/mcp login web/,
  );
});

test("a pasted address finishes the sign-in only when it belongs to it", async () => {
  const http = await startHttpServer();
  const rig = await rigWith({ web: { url: http.url } });
  // The `state` is not the one this sign-in began with, so the address is refused although it
  // carries a code.
  rig.user.onInput = () => "http://127.0.0.1/callback?code=granted&state=another";
  await rig.session.prompt("/mcp login web");
  expect(lastNotice(rig)).toContain("That address does not belong to this sign-in.");

  // The dialog's second line is the address to open. The redirect is not followed but its target
  // handed back, as a user would paste it from the browser.
  rig.user.onInput = async (title) =>
    (await fetch(title.split("\n")[1] ?? "", { redirect: "manual" })).headers.get("location") ?? "";
  await rig.session.prompt("/mcp login web");
  expect(mcpTools(rig)).toContain("mcp__web__echo");
});

/**
 * A server that knows no more of the protocol than this, and answers with what JSON.stringify makes of it. It tells of a
 * change at each listing.
 */
function plainServer(tools: object[]) {
  const info = {
    protocolVersion: "2025-06-18",
    capabilities: { tools: {} },
    serverInfo: { name: "plain", version: "1" },
  };
  const change = { jsonrpc: "2.0", method: "notifications/tools/list_changed" };
  // Each input line is one message. The notice of a change goes out before the listing's own
  // answer, and a message without an id gets none. "deep" nests 900 arrays around 9001 numbers:
  // indented by two spaces a level, each number would take a line of some 1800 characters, about
  // 16 million in all.
  const script = `let listings = 0;
    require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
    const { id, method, params } = JSON.parse(line);
    const text = params?.name === "listings" ? String(listings) : JSON.stringify(params?.arguments);
    if (method === "tools/list" && ++listings) console.log(${JSON.stringify(JSON.stringify(change))});
    const results = { initialize: ${JSON.stringify(info)}, "tools/list": ${JSON.stringify({ tools, nextCursor: null })} };
    const deep = JSON.parse("[".repeat(900) + "1,".repeat(9000) + "1" + "]".repeat(900));
    if (params?.name === "deep") results[method] = { content: [], structuredContent: { deep } };
    const result = results[method] ?? { content: params?.name === "bare" ? "Done" : [{ type: "text", text }] };
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  })`;
  return { command: process.execPath, args: ["-e", script] };
}

test("odd tools, results and reports of changes cost a server neither its other tools nor us our time", async () => {
  // A property whose schema is just `true` and a `required` of null must not cost the tool its
  // place.
  const object = { type: "object", properties: { any: true, text: { type: "string" } }, required: null };
  const tools = [
    { name: "go", description: null, inputSchema: object },
    { title: "nameless" },
    { name: "bare" },
    { name: "listings" },
    { name: "deep" },
  ];
  const rig = await rigWith({ plain: plainServer(tools) });
  // Only the entry without a name is left out.
  expect(mcpTools(rig)).toEqual(["go", "bare", "listings", "deep"].map((name) => `mcp__plain__${name}`));
  expect(await call(rig, "mcp__plain__go", { any: [1] })).toBe('{"any":[1]}');
  // Its content is a string where a list belongs, and is passed on as JSON.
  expect(await call(rig, "mcp__plain__bare")).toBe('"Done"');
  // Each listing reports a change and so asks for the next. The pause doubles from 500 ms up to 10
  // seconds while nothing is new, which keeps the count low.
  expect(Number(await call(rig, "mcp__plain__listings"))).toBeLessThan(20);
  // Indented, it would fill megabytes.
  expect(await call(rig, "mcp__plain__deep")).toMatch(/^\{"deep":\[+1,.*\]\}$/);
});

test("500 tools that come late change nothing that was sent, stay within the budget, and can all be called", async () => {
  // The file does not exist yet, so the server holds back its answer until the test writes it.
  const start = join(tempFolder(), "start");
  const many = { ...stdio, env: { MORE_TOOLS: "500", WAIT_FOR_FILE: start } };
  const settings = { approvalMode: "yolo", codemode: { inlineBudget: 1500 } };
  const rig = await testRig({ agentFiles: { "mcp.json": config({ many }) }, settings });
  rig.server.reply("Hello.");
  // This message goes out without the tools, once the wait for the first run is over.
  await rig.session.prompt("Hi");
  writeFileSync(start, "");
  await connected(rig);

  expect(await call(rig, "tool_search", { query: "number499x" })).toContain("tools.mcp__many__change_record_499({");
  // Within a script the large result arrives whole, with all of its 200000 characters.
  const code = `return [await tools.mcp__many__change_record_499({ text: "a" }), (await tools.mcp__many__large()).length]`;
  expect(await call(rig, "codemode", { code })).toBe('["change_r: a",200000]');
  const [first, second] = rig.server.requests;
  // The last request declares what the first did, though all the tools came in between.
  expect(rig.server.requests.at(-1)).toMatchObject({ system: first?.system, tools: first?.tools });
  // The note counts 507 tools: the 500 extra ones and the fixture's own seven. It comes with the
  // second message, the first after the connection.
  expect(second?.lastText).toMatch(/not declared: 507.*tools\.mcp__many__echo/s);
  expect(second?.lastText.length).toBeLessThan(1500 * 3);
});

test("what is told of a server is told again when a compaction in a run takes it away, and not to the summarizer", async () => {
  // So little is kept that the large file's text goes beyond it and a compaction has something to
  // take away.
  const options = { files: { big: "word ".repeat(200) }, settings: { compaction: { keepRecentTokens: 50 } } };
  const rig = await rigWith({ notes: { ...stdio, description: "Holds the notes." } }, options);
  // A reply that reports this much input makes the session compact.
  const full = { usage: { input: 190_000 } };
  // The four replies go, in order, to the run, the first summary, the run that continues, and the
  // second summary.
  rig.server.reply(
    { ...toolCall("read", { path: "big" }), ...full },
    "The gist.",
    { text: "Done.", ...full },
    "Newer.",
  );
  await rig.session.prompt("Go");
  const told = rig.server.requests.map(({ messages }) => messages.map(({ text }) => text).join("\n"));
  expect(told[2]).toContain("Holds the notes.");
  // The second compaction comes when there is nothing left to do, and no note keeps the run going.
  expect(told).toHaveLength(4);
  // The transcript for the summary ends right after the user's "Go", so the note is not in it.
  expect(told[1]).toContain("[User]\nGo\n</transcript>");
});

test("a server with more tools than a request takes has them found by the search", async () => {
  const rig = await rigWith({ many: { ...stdio, env: { MORE_TOOLS: "110" } } });
  // The 110 extra tools and the fixture's seven are too many, so none is declared, although the
  // entry asks for "direct".
  expect([mcpTools(rig), lastNotice(rig)]).toEqual([[], expect.stringContaining("too many to declare")]);
  await call(rig, "tool_search", { query: "number7x" });
  // What the search finds is declared from then on, and nothing else.
  expect(mcpTools(rig)).toEqual(["mcp__many__change_record_7"]);
});

const PAGE = "<!DOCTYPE html><html><p>Nothing is here.";
const WITHOUT_END = "It sent a message of more than 64 MB.";

/**
 * The chunk is built once and yielded again and again. With a piece of 1000 characters it is about
 * 1 MB, so the limit is passed after fewer than 70 chunks.
 */
function* endless(start: string, piece: string) {
  yield start;
  const pieces = piece.repeat(1000);
  while (true) yield pieces;
}

test.each([
  ["a missing page", 404, "text/html", [PAGE], "Its address gives a web page (HTTP 404)."],
  ["a page", 200, "text/html", [PAGE], "Its address gives a web page (HTTP 200)."],
  ["endless JSON", 200, "application/json", endless('{"a":"', "a".repeat(1000)), WITHOUT_END],
  ["an endless refusal", 500, "text/plain", endless("No", "a".repeat(1000)), WITHOUT_END],
  ["an endless event", 200, "text/event-stream", endless("", `data: ${"a".repeat(1000)}\r\n`), WITHOUT_END],
])(
  "an address that gives %s in place of a server is named in a sentence",
  async (_what, status, type, body, reason) => {
    const url = await serve((_request, response) => {
      // The client breaks off an endless body, and the empty callback takes the error that this
      // causes here.
      pipeline(Readable.from(body), response.writeHead(status, { "content-type": type }), () => {});
    });
    const rig = await rigWith({ web: { url } });
    expect(lastNotice(rig)).toBe(`The MCP server web is not connected: ${reason} To connect it: /mcp reconnect web`);
  },
);

test("an HTTP server is reached through the user's proxy", async () => {
  const http = await startHttpServer();
  // Names under ".invalid" never resolve, so the call can only succeed by way of the proxy.
  const web = { url: "http://mcp.invalid/mcp", headers: { Authorization: `Bearer ${http.state.accessToken}` } };
  // A proxy gets the whole address as the path, which this server reads like any other.
  const rig = await rigWith({ web }, { settings: { httpProxy: new URL(http.url).origin } });
  expect(await call(rig, "mcp__web__echo", { text: "far" })).toBe("echo: far");
});

/** The reference server over HTTP, at a socket. Gives the means to end it. */
async function serveEverything(socket: string): Promise<() => Promise<void>> {
  // The last argument chooses the transport; `with` copies the list and leaves the shared one as
  // it is.
  const args = EVERYTHING.args.with(-1, "streamableHttp");
  // PORT holds a path here, on which Node listens as a socket.
  const child = spawn(EVERYTHING.command, args, { env: { PORT: socket }, stdio: ["ignore", "ignore", "pipe"] });
  onTestFinished(() => void child.kill("SIGKILL"));
  let said = "";
  child.stderr.on("data", (chunk) => (said += chunk));
  await expect.poll(() => said).toContain("listening");
  return async () => {
    child.kill("SIGKILL");
    await once(child, "exit");
    // A killed process leaves its socket file behind, and the next server could not listen at that
    // path.
    rmSync(socket);
  };
}

test("the reference server is connected anew after its restart, and a stopped call says only that", async () => {
  const socket = join(tempFolder(), "socket");
  // A port of its own could be another program's by the time that it starts, or starts again.
  const door = createServer((client) => {
    // Each connection is passed on to whichever server holds the socket now, so the address stays
    // the same over a restart. An error on one side closes the other.
    const server = connect(socket);
    client.on("error", () => server.destroy()).pipe(server);
    server.on("error", () => client.destroy()).pipe(client);
  });
  await once(door.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void door.close());
  const url = `http://127.0.0.1:${(door.address() as AddressInfo).port}/mcp`;
  const end = await serveEverything(socket);
  const rig = await rigWith({ all: { url } }, { settings: { approvalMode: "yolo" } });
  // The new process knows nothing of the old one's session, so both calls below must first be
  // refused and then sent again.
  await end();
  await serveEverything(socket);
  rig.server.reply(
    { toolCalls: ["a", "b"].map((message) => ({ name: "mcp__all__echo", arguments: { message } })) },
    "Done.",
  );
  await rig.session.prompt("Go");
  expect(resultTexts(rig)).toEqual(["Echo: a", "Echo: b"]);

  rig.server.reply(toolCall("mcp__all__trigger-long-running-operation", { duration: 60, steps: 600 }));
  // Listens before the prompt, so that the first report of progress cannot be missed. It shows
  // that the call has reached the server.
  const progressed = rig.next("tool_execution_update");
  const running = rig.session.prompt("Go");
  await progressed;
  await Promise.all([rig.session.abort(), running]);
  // No status means that the server still counts as connected: stopping a call is no failure of
  // its server.
  expect([resultTexts(rig).at(-1), rig.user.status("mcp")]).toEqual(["The call was stopped.", undefined]);
});
