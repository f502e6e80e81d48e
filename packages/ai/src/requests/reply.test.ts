/*
 * Checks how the runtime turns a request into a provider's wire format and the provider's answer
 * back into one assistant message, by running both ends against scripted servers. A test queues
 * answers with `server.reply`, which are taken in order, or computes them with `server.respond`,
 * then sends through `ask` or `runtime`, and compares the final message with what the server
 * recorded. Where the exact bytes matter, `listen` starts a hand-written server, whose address
 * must be in the models file before `runtime.refresh` and the first request. Failures are expected
 * as messages with an `errorMessage`, not as thrown errors. Each test builds a runtime of its own,
 * so only constants and small builders are shared.
 */
import { writeFileSync } from "node:fs";
import { json } from "node:stream/consumers";
import { createBrotliCompress, createGzip } from "node:zlib";
import { describe, expect, test } from "vitest";
import { failureOf } from "../failure";
import type { AssistantMessage, AssistantMessageEvent, Message, ToolCallPart } from "../messages";
import { contextTooLong, createHold, type ReplyScript, rateLimited, toolCall } from "../testing";
import { APIS, listen, scriptedRuntime, textOf, user } from "../testing/fixture";
import { emptyUsage } from "../usage";

const call = (id: string): ToolCallPart => ({ type: "toolCall", id, name: "read", arguments: {} });
/**
 * `as const` keeps the literal types, so this one object fits both the content of a user message
 * and the extra parts that `result` takes.
 */
const image = { type: "image", data: "AAAA", mimeType: "image/png" } as const;

/**
 * `fields` is spread last, so a test can override any default: a different `provider` makes the
 * reply foreign to the model under test, and a `stopReason` of "error" or "aborted" makes it a
 * failed or broken-off one.
 */
function reply(content: AssistantMessage["content"], fields: Partial<AssistantMessage> = {}): Message {
  const from = { api: "", provider: "scripted", model: "scripted-1" };
  return { role: "assistant", content, ...from, usage: emptyUsage(), stopReason: "stop", timestamp: 1, ...fields };
}

function result(toolCallId: string, text: string, more: (typeof image)[] = [], isError = false): Message {
  // `as const` on the type is needed because this array is built before it meets the `Message`
  // type; without it `type` would widen to `string` and the return below would not compile.
  const content = [{ type: "text" as const, text }, ...more];
  return { role: "toolResult", toolCallId, toolName: "read", content, isError, timestamp: 1 };
}

// Every test in this block runs once for each interface in `APIS`, so an expectation here has to
// hold for all of them. Where the wording differs, as for a refusal, the table branches on `api`.
describe.each(APIS)("%s", (api) => {
  test("streams thinking, text and a call, and prices the usage", async () => {
    const { server, runtime, model } = await scriptedRuntime({ api });
    // The content mixes characters of two and four UTF-8 bytes with line breaks that JSON must
    // escape, so a piece that is cut or joined wrongly shows up in the final arguments.
    const args = { path: "src/a.ts", content: "é😀\n".repeat(8) };
    const usage = { input: 1000, output: 200, cacheRead: 10_000, cacheWrite: 400 };
    server.reply({
      thinking: "Hm, yes.",
      text: "On it.",
      ...toolCall("write", args, "c1"),
      usage,
      model: "scripted-1-0101",
    });
    const tools = [{ name: "write", description: "Writes.", parameters: { type: "object", properties: {} } }];
    const stream = runtime.stream(model, { systemPrompt: "Be brief.", messages: [user("Go")], tools });
    const events: AssistantMessageEvent[] = [];
    for await (const event of stream) events.push(event);

    // A `Set` keeps the order of first insertion, so this checks the order as well as the kinds:
    // thinking starts, grows and ends before text begins, and text before the call. Repeated
    // deltas collapse into one entry.
    expect([...new Set(events.map(({ type }) => type))]).toEqual(
      ["thinking", "text", "toolcall"].flatMap((kind) => [`${kind}_start`, `${kind}_delta`, `${kind}_end`]),
    );
    // The partial messages are read only after the stream is over. "On" can still be seen in the
    // first one only if each event carries its own snapshot; a single shared object would read "On
    // it." twice.
    expect(events.filter(({ type }) => type === "text_delta").map(({ partial }) => textOf(partial))).toEqual([
      "On",
      "On it.",
    ]);
    // Index 2 is the call, after thinking and text. Its JSON is still incomplete at the first
    // delta, yet the path received so far can already be read, cut in the middle of "src/a.ts".
    expect(events.find(({ type }) => type === "toolcall_delta")?.partial.content[2]).toMatchObject({
      arguments: { path: "src/a.t" },
    });
    // The total is the sum of all four counts: 1000 + 200 + 10,000 + 400 = 11,600. The cost is
    // compared with `closeTo` because it comes from floating-point arithmetic.
    expect(await stream.result()).toMatchObject({
      stopReason: "toolUse",
      responseModel: "scripted-1-0101",
      content: [{ thinking: "Hm, yes." }, { text: "On it." }, { id: "c1", name: "write", arguments: args }],
      usage: { ...usage, totalTokens: 11_600, cost: { total: expect.closeTo(0.0105, 9) } },
    });
    expect(server.requests).toMatchObject([{ system: "Be brief.", tools, lastText: "Go" }]);
  });

  test("a piece is given out while the rest is held, and an abort keeps it and ends the request", async () => {
    const { server, runtime, model } = await scriptedRuntime({ api });
    // The server stops after the first piece, "one", and this hold is never released, so nothing
    // but the abort can bring the stream to an end.
    server.reply({ text: "one two", hold: createHold(), holdAfter: 1 });
    const controller = new AbortController();
    const stream = runtime.stream(model, { messages: [user("Go")] }, { signal: controller.signal });
    for await (const event of stream) if (event.type === "text_delta") controller.abort();
    expect(await stream.result()).toMatchObject({ stopReason: "aborted", content: [{ text: "one" }] });
    // `ended` settles with how the request finished on the server's side. "dropped" shows that the
    // abort reached the connection and did not just stop the reading of events.
    expect(await server.requests[0]?.ended).toBe("dropped");
  });

  // Each row holds a name, the server's script, the fields expected of the failure and a pattern
  // for its sentence. The status alone does not decide the kind: 429 is transient for a rate limit
  // but permanent for "insufficient_quota", 403 can mean a full context window, and 413 can be a
  // rate limit. Waiting times become milliseconds, whether given as a number or in words: 7
  // seconds is 7000, and "1m34.5s" is 60 + 34.5 seconds, so 94,500.
  test.each<[string, ReplyScript, object, RegExp]>([
    [
      "a rate limit",
      rateLimited(7),
      { kind: "transient", status: 429, retryAfterMs: 7000 },
      /answered 429: Rate limit/,
    ],
    [
      "a rate limit that names its time in words",
      { error: { status: 429, message: "Quota exceeded. Please retry in 1m34.5s." } },
      { kind: "transient", retryAfterMs: 94_500 },
      /Quota exceeded/,
    ],
    ["a server's failure", { error: { status: 503 } }, { kind: "transient" }, /answered 503/],
    ["a spent account", { error: { status: 429, message: "insufficient_quota" } }, { kind: "permanent" }, /429/],
    ["too long a context", contextTooLong(), { kind: "context-too-long" }, /too long/],
    [
      "a full window, told as 403",
      { error: { status: 403, message: "`inputs` tokens + `max_new_tokens` must be <= 9" } },
      { kind: "context-too-long" },
      /403/,
    ],
    [
      "a rate limit, told as 413",
      { error: { status: 413, message: "Request too large on tokens per minute (TPM)" } },
      { kind: "transient" },
      /413/,
    ],
    [
      "a model that is gone",
      { error: { status: 404, message: "model: old-1" } },
      { kind: "permanent" },
      /model: old-1\. .*pick another model\.$/,
    ],
    [
      "a refusal",
      { text: "I", refusal: "Why." },
      { kind: "permanent" },
      api === "anthropic-messages" ? /reply: Why\.$/ : /refused/,
    ],
    ["a redirect", { error: { status: 307 } }, { kind: "permanent" }, /redirects/],
    ["a cut stream", { text: "a b c", cutAfter: 2 }, { kind: "transient" }, /connection to scripted failed/],
    ["an error in the stream", { text: "a", streamError: "Busy" }, { kind: "transient" }, /reported an error: Busy/],
    ["a page", { nonsense: "html" }, { kind: "permanent" }, /did not answer with a stream/],
    ["broken JSON", { nonsense: "broken-json" }, { kind: "permanent" }, /could not be understood/],
    ["a wrong shape", { nonsense: "wrong-shape" }, { kind: "permanent" }, /could not be understood/],
  ])("%s ends as an error reply, and the next request works", async (_name, script, failure, sentence) => {
    const { server, ask } = await scriptedRuntime({ api });
    // Both answers are queued before the first request. If a failed request were quietly sent
    // again within `ask`, it would pick up "Fine." and the checks on the failure would not hold.
    server.reply(script, "Fine.");
    const failed = await ask();
    expect(failureOf(failed)).toMatchObject(failure);
    expect(failed.errorMessage).toMatch(sentence);
    // The failed reply stays in the history that is sent here, so this also shows that such a
    // message does not spoil the next request.
    expect(textOf(await ask({}, [user("Hello"), failed, user("Again")]))).toBe("Fine.");
  });

  test("cut arguments are never passed on, and unusable call ids are replaced", async () => {
    const { server, ask } = await scriptedRuntime({ api });
    // Each id stands for one case: "a/b" holds a slash, "earlier" is used in the history,
    // "elsewhere" is claimed by the `isToolCallIdTaken` callback, and "twice" occurs two times in
    // the same reply.
    const toolCalls = ["a/b", "earlier", "elsewhere", "twice", "twice"].map((id) => ({
      id,
      name: "ls",
      arguments: {},
    }));
    // The last call has no id in the script, and its arguments stop inside a string. `truncated`
    // makes the reply end at the output limit.
    server.reply({
      toolCalls: [...toolCalls, { name: "write", arguments: '{"path":"a","content":"hal' }],
      truncated: true,
    });
    const history = [user("Go"), reply([call("earlier")]), result("earlier", "ok")];
    const { content, stopReason } = await ask({ isToolCallIdTaken: (id) => id === "elsewhere" }, history);
    const fresh = expect.stringMatching(/^call_\w+$/);
    const calls = content.filter((part) => part.type === "toolCall");
    // Order matters here: the first "twice" keeps its id and only the second is replaced, so a
    // provider's id survives where it is unique and usable.
    expect(calls.map(({ id }) => id)).toEqual([fresh, fresh, fresh, "twice", fresh, fresh]);
    // The cut JSON could be completed to a path and "hal", but a tool would then write half a
    // file. The arguments are therefore emptied, and "length" tells why.
    expect([calls.at(-1)?.arguments, stopReason]).toEqual([{}, "length"]);
  });

  test("arguments too deep for what reads them later are refused", async () => {
    const { server, ask } = await scriptedRuntime({ api });
    // Builds the JSON as text, one object per level around the number 1: two levels give
    // {"a":{"a":1}}.
    const nested = (levels: number) => toolCall("ls", `${'{"a":'.repeat(levels)}1${"}".repeat(levels)}`);
    // The limit is tested on both sides: 1,000 levels pass and 1,001 do not. The 20,000 levels
    // show that input far beyond the limit is turned down in the same orderly way and does not
    // overflow the stack.
    server.reply(nested(1_000), nested(1_001), nested(20_000));
    expect((await ask()).content).toMatchObject([{ arguments: { a: { a: {} } } }]);
    // The loop only counts the two remaining answers, which the server gives in the order they
    // were queued. The call itself is kept, with empty arguments and a fault that gives the
    // reason.
    for (const _deeper of [1_001, 20_000])
      expect((await ask()).content).toMatchObject([
        { arguments: {}, argumentsFault: expect.stringContaining("nested more than") },
      ]);
  });

  test("the output limit leaves room for the context", async () => {
    const models = [{ id: "m", contextWindow: 131_072, maxTokens: 65_536 }];
    const { server, ask } = await scriptedRuntime({ api, models });
    server.respond(() => "Fine.");
    await ask();
    // 102,000 times four letters is 408,000 characters. No `contextTokens` is passed, so the size
    // of the context has to be estimated from the text.
    await ask({}, [user("word".repeat(102_000))]);
    await ask({ contextTokens: 110_000 });
    expect(server.refusals).toEqual([]);
    // The short request gets the model's full `maxTokens`. The other two are lowered to what the
    // window can still hold: with 110,000 tokens in use, 131,072 - 110,000 = 21,072 remain, and
    // 16,384 of them are asked for, which keeps a margin for an inexact count.
    expect(server.requests.map(({ maxTokens }) => maxTokens)).toEqual([65_536, 24_576, 16_384]);
  });

  test("a large window leaves room for a whole reply until a compaction is due", async () => {
    const models = [{ id: "m", contextWindow: 1_000_000, maxTokens: 128_000 }];
    const { server, ask } = await scriptedRuntime({ api, models });
    await ask({ contextTokens: 1_000_000 - 16_384 });
    // 16,384 tokens of the window are free at this point. The request asks for 12,288 and so
    // leaves 4,096 unclaimed, although the model would allow 128,000.
    expect(server.requests[0]?.maxTokens).toBe(12_288);
  });

  test("a damaged history is repaired", async () => {
    const { server, ask } = await scriptedRuntime({ api });
    server.reply("Fine.");
    // The history breaks many rules at once: a result without a call, half of a surrogate pair,
    // thinking signed for another provider, a call without a result, a result that comes after a
    // user's message, a blank reply, and a failed reply whose call even has a result.
    await ask({}, [
      result("stray", "from a branch"),
      user("Go \ud83d"),
      reply([{ type: "thinking", thinking: "foreign", signature: "s" }, call("a"), call("b|1")], { provider: "other" }),
      user("A note between call and result"),
      result("b|1", "second", [image], true),
      reply([{ type: "text", text: " " }]),
      reply([call("c")], { stopReason: "error" }),
      result("c", "of a failed reply"),
      reply([{ type: "text", text: "Half a" }], { stopReason: "aborted" }),
      user("On"),
    ]);
    const { messages, body } = await server.request(0);
    expect(server.refusals).toEqual([]);
    expect(messages.map(({ role, text }) => `${role}: ${text.replace(/The images of .*\s+/, "")}`)).toEqual([
      "user: Go \ufffd",
      "assistant: ",
      "tool: The call was interrupted and has no result.",
      "tool: second",
      "user: A note between call and result",
      "assistant: Half a",
      "user: On",
    ]);
    // The image of the tool result must arrive exactly once, wherever the interface places it.
    expect(messages.flatMap(({ images = [] }) => images)).toHaveLength(1);
    // The foreign thinking may not be sent, not even as text, and the id "b|1" has to be rewritten
    // in both the call and its result.
    expect(JSON.stringify(body)).not.toMatch(/foreign|b\|1/);
  });
});

test("images are left out for a model without eyes and when they are blocked", async () => {
  const { server, runtime, model } = await scriptedRuntime();
  server.respond(() => "Fine.");
  const context = { messages: [{ role: "user" as const, content: [image], timestamp: 1 }] };
  // The first request leaves the image out because the model takes only text, the second because
  // of the option. Both must still send a user message, whose text says that an image is missing.
  await runtime.complete({ ...model, input: ["text"] }, context);
  await runtime.complete(model, context, { blockImages: true });
  for (const { messages } of server.requests) {
    expect(messages).toEqual([{ role: "user", text: expect.stringContaining("An image was left out") }]);
  }
});

// A level without an entry in the map falls back to a name the interface knows, so "max" is sent
// as "high". `null` rules a level out: with "off" and "minimal" excluded, "off" ends up as "low".
// For Anthropic a numeric entry such as "5000" becomes a token budget, a word such as "max"
// selects adaptive thinking with an effort, and no entry gives a budget of 12,288 out of 16,384,
// which leaves 4,096 tokens for the answer.
test.each([
  ["openai-completions", {}, "max", { reasoning_effort: "high" }],
  ["openai-completions", { off: "none" }, "off", { reasoning_effort: "none" }],
  ["openai-responses", { off: "none" }, "off", { reasoning: { effort: "none" } }],
  ["openai-responses", { off: null, minimal: null }, "off", { reasoning: { effort: "low", summary: "auto" } }],
  ["anthropic-messages", { high: "5000" }, "high", { thinking: { type: "enabled", budget_tokens: 5000 } }],
  ["anthropic-messages", {}, "high", { max_tokens: 16_384, thinking: { budget_tokens: 12_288 } }],
  ["anthropic-messages", { max: "max" }, "max", { thinking: { type: "adaptive" }, output_config: { effort: "max" } }],
] as const)("%s with the map %j sends the level %s", async (api, thinkingLevelMap, thinkingLevel, fields) => {
  const { server, ask } = await scriptedRuntime({ api, models: [{ id: "m", reasoning: true, thinkingLevelMap }] });
  await ask({ thinkingLevel });
  expect(server.requests[0]?.body).toMatchObject(fields);
});

test("signed thinking goes back, and cache marks are set unless retention is off", async () => {
  const { server, runtime, model } = await scriptedRuntime({ api: "anthropic-messages" });
  server.respond(() => ({ thinking: "Hm.", text: "Yes." }));
  const tools = [{ name: "ls", description: "", parameters: { properties: {} } }];
  const first = await runtime.complete(model, { messages: [user("1")] }, { cacheRetention: "none" });
  // The same signed reply stands in the history twice, which gives the conversation several turns
  // on which cache marks can be placed.
  const messages = [user("1"), first, user("2"), first, user("3")];
  await runtime.complete(model, { systemPrompt: "S", tools, messages }, { thinkingLevel: "low" });
  const [unmarked, marked] = server.requests.map(({ body }) => JSON.stringify(body));
  expect(unmarked).not.toContain("cache_control");
  // Anthropic accepts at most four cache marks in a request, so a fifth would make it fail. A new
  // mark has to replace one of these.
  expect(marked?.match(/cache_control/g)).toHaveLength(4);
  expect(marked).toContain('{"type":"thinking","thinking":"Hm.","signature":"');
});

test("an address that refuses summaries and streams is asked for neither again", async () => {
  const { server, ask } = await scriptedRuntime({ api: "openai-responses", models: [{ id: "m", reasoning: true }] });
  const refuse = (what: string) => ({
    error: { status: 400, message: `Your organization must be verified to ${what}.` },
  });
  // The server names one objection at a time, summaries first. The model must be a reasoning one
  // and both calls must set a level, for otherwise `reasoning` could be absent and
  // `JSON.stringify` would return undefined, on which `includes` throws.
  server.respond(({ body }) => {
    if (JSON.stringify(body["reasoning"]).includes("summary")) return refuse("generate reasoning summaries");
    if (body["stream"]) return refuse("stream this model");
    return { text: "Fine.", delayMs: 200 };
  });
  expect(textOf(await ask({ thinkingLevel: "high" }))).toBe("Fine.");
  // A whole reply may take longer than a stream is ever silent.
  expect(textOf(await ask({ thinkingLevel: "high", idleTimeoutMs: 100 }))).toBe("Fine.");
  // The first `ask` takes three requests: with summaries, without them, and then without
  // streaming. The second takes one, because both refusals are remembered for the address.
  expect(server.requests).toHaveLength(4);
});

test.each([
  [400, "messages.0.content.1: Could not process image"],
  [404, "No endpoints found that support image input"],
  [422, "unknown variant `image_url`, expected `text`"],
])("an image that the provider refuses with %i does not end the conversation", async (status, message) => {
  const { server, ask } = await scriptedRuntime({ api: "anthropic-messages" });
  const error = { status, message };
  // Refuses as long as any message carries an image, so the only way to "Fine." is a second
  // request without images.
  server.respond(({ messages }) => (messages.some(({ images }) => images) ? { error } : "Fine."));
  const shown: Message = { role: "user", content: [{ type: "text", text: "See" }, image], timestamp: 1 };
  expect(textOf(await ask({}, [shown]))).toBe("Fine.");
  // The text of the message is kept, and the note follows on a new line where the image was.
  expect(server.requests[1]?.lastText).toMatch(/^See\n\[An image was left out/);
});

test("the newest image is still shown when the provider refuses an earlier one", async () => {
  const { server, ask } = await scriptedRuntime({ api: "anthropic-messages" });
  const error = { status: 400, message: "messages.0.content.1: Could not process image" };
  // Only an image in the first message is refused here. Dropping the earlier images is enough, and
  // dropping all of them would pass this server but fail the check below.
  server.respond(({ messages }) => (messages[0]?.images ? { error } : "Fine."));
  const show = (text: string): Message => ({ role: "user", content: [{ type: "text", text }, image], timestamp: 1 });
  const messages = [show("Damaged"), reply([{ type: "text", text: "Hm." }]), show("Sound")];
  expect(textOf(await ask({}, messages))).toBe("Fine.");
  // Reads the last request, the one that succeeded: the damaged image is gone, the reply never had
  // one, and the newest message still has its own.
  expect(server.requests.at(-1)?.messages.map(({ images }) => images?.length)).toEqual([undefined, undefined, 1]);
});

test("an address may name the version that the interface adds", async () => {
  const { server, runtime, paths, ask } = await scriptedRuntime({ api: "anthropic-messages" });
  // The address ends in both the version and a slash. The request must reach the same path as with
  // the bare address, without "/v1" doubled.
  const scripted = { api: "anthropic-messages", baseUrl: `${server.baseUrl("anthropic-messages")}/v1/` };
  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted } }));
  await runtime.refresh({ allowNetwork: false });
  server.reply("Fine.");
  expect(textOf(await ask())).toBe("Fine.");
});

test("a stated cost wins over the prices", async () => {
  const { server, ask } = await scriptedRuntime();
  // Only a cost is scripted. `totalFromProvider` marks the sum as stated by the provider, as
  // opposed to one worked out from token counts.
  server.reply({ text: "Hi", usage: { cost: 0.25 } });
  expect((await ask()).usage.cost).toMatchObject({ total: 0.25, totalFromProvider: true });
});

test("silence ends the request at the idle time-out", async () => {
  const { server, ask } = await scriptedRuntime();
  // One piece arrives and then nothing more, as the hold is never released. The time-out therefore
  // has to act in the middle of a reply, not only before its first byte.
  server.reply({ text: "a b", hold: createHold(), holdAfter: 1 });
  const failed = await ask({ idleTimeoutMs: 100 });
  expect([failed.errorMessage, failureOf(failed)?.kind]).toEqual([
    "scripted sent nothing for 0.1 seconds.",
    "transient",
  ]);
});

test("a refusal that quotes a long request holds up nothing", async () => {
  const { server, ask } = await scriptedRuntime({ api: "anthropic-messages" });
  // The message has 51,000 characters and repeats words that a check for a known kind of refusal
  // may look for. A pattern that backtracks over such text would run into the test's time limit.
  server.reply({ error: { status: 400, message: "thinking enabled ".repeat(3000) } });
  expect((await ask()).errorMessage).toMatch(/^scripted answered 400: thinking enabled/);
});

test("a key that the provider quotes is hidden", async () => {
  const { runtime, paths, ask } = await scriptedRuntime();
  writeFileSync(paths.authPath, JSON.stringify({ scripted: { type: "api_key", key: "sk-wrong-secret" } }));
  await runtime.refresh({ allowNetwork: false });
  // The whole sentence is compared, so the key may not appear in any part of it, while the rest of
  // the provider's message stays readable.
  expect((await ask()).errorMessage).toBe(
    "scripted answered 401: Incorrect API key: [hidden]. Check its API key in the settings, or sign in again.",
  );
});

test("reads a stream that comes byte by byte, with comments, CR LF and calls that share an index", async () => {
  const { runtime, paths, ask } = await scriptedRuntime();
  // Both pieces use index 0 and differ only in their id, so the index alone cannot tell whether a
  // piece continues a call or starts another.
  const callPiece = (id: string) => ({
    tool_calls: [{ index: 0, id, function: { name: "ls", arguments: `{"path":"${id}"}` } }],
  });
  const events = [{ content: "é😀", reasoning: null }, callPiece("a"), callPiece("b")].map(
    (delta) => `data:${JSON.stringify({ choices: [{ delta }] })}\r\n\r\n`,
  );
  const { url } = await listen(async (_request, response) => {
    // Waiting for each write before the next lets the reader see breaks at any byte: inside "é" or
    // "😀", between CR and LF, or within a field name. The line that begins with a colon is a
    // comment of the event-stream format and must give no event.
    for (const byte of Buffer.from(`: waiting\r\n\r\n${events.join("")}data: [DONE]\r\n\r\n`)) {
      await new Promise((resolve) => response.write(Buffer.of(byte), resolve));
    }
    response.end();
  });
  // The model that `ask` holds still names the old address, to which the key must no longer go.
  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: url, models: [] } } }));
  await runtime.refresh({ allowNetwork: false });
  expect(await ask()).toMatchObject({
    stopReason: "toolUse",
    content: [{ text: "é😀" }, { arguments: { path: "a" } }, { arguments: { path: "b" } }],
  });
});

test.each([
  ["gzip", createGzip],
  ["br", createBrotliCompress],
] as const)("reads a stream that a gateway packs as %s while it comes", async (encoding, packer) => {
  const { runtime, paths, model } = await scriptedRuntime();
  const hold = createHold();
  const { url } = await listen(async (_request, response) => {
    response.writeHead(200, { "content-type": "text/event-stream", "content-encoding": encoding });
    const packed = packer();
    packed.pipe(response);
    const event = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;
    packed.write(event("one"));
    // A compressor gathers its input before it gives anything out. Without this flush the first
    // event would stay in its buffer, no event would reach the client, and the hold below would
    // never be released.
    packed.flush();
    await hold.wait();
    packed.end(`${event(" two")}data: [DONE]\n\n`);
  });
  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: url, models: [] } } }));
  await runtime.refresh({ allowNetwork: false });
  const stream = runtime.stream(model, { messages: [user("Go")] });
  // The first event frees the second half of the answer. A reader that unpacked the body only once
  // it was complete would wait for the server while the server waits for it.
  for await (const _event of stream) hold.release();
  expect(textOf(await stream.result())).toBe("one two");
});

/** Large enough to fill the buffers of every version of Node.js, which else tell of no "drain". */
const endless = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta }] })}\n\n`.repeat(5000);

// Each row lets something else grow without end: a single line, an event whose closing blank line
// never comes, events that add nothing, the text, and the number of calls. A limit on only one of
// these would leave the other requests running.
test.each([
  ["an event", "x".repeat(1_000_000)],
  ["an event of many lines", `${"x".repeat(1_000_000)}\ndata: `],
  ["events without content", endless({ role: "assistant" })],
  ["text", endless({ content: "Go on. ".repeat(100) })],
  ["calls", endless({ tool_calls: [{ function: { name: "ls", arguments: "{}" } }] })],
])("%s without an end ends the request", async (_name, text) => {
  const { runtime, paths, ask } = await scriptedRuntime();
  const { url } = await listen((_request, response) => {
    const more = () => response.write(text);
    // The next portion is written only when the last has drained, so the server goes on for as
    // long as the client reads and does not pile up data of its own.
    response.on("drain", more);
    more();
  });
  writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: url, models: [] } } }));
  await runtime.refresh({ allowNetwork: false });
  expect(await ask()).toMatchObject({
    stopReason: "error",
    errorMessage: "The reply did not end, so it was given up.",
  });
});

describe("endpoints with ways of their own", () => {
  /** A server without a key that answers every request with these chunks. */
  async function endpoint(chunks: object[], { id = "m", end = "\n\n", ...entry }: Record<string, unknown> = {}) {
    const { runtime, paths } = await scriptedRuntime();
    // Holds the parsed request bodies in the order of arrival, so `bodies[1]` is the second
    // request of a test.
    const bodies: unknown[] = [];
    const { url } = await listen(async (request, response) => {
      bodies.push(await json(request));
      response.writeHead(200, { "content-type": "text/event-stream" });
      // `end` is what follows the closing marker. An empty one leaves the last event without the
      // blank line that normally completes it.
      response.end(`${chunks.map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`).join("")}data: [DONE]${end}`);
    });
    writeFileSync(
      paths.modelsPath,
      JSON.stringify({ providers: { own: { baseUrl: url, ...entry, models: [{ id }] } } }),
    );
    await runtime.refresh({ allowNetwork: false });
    const model = runtime.getAvailableSnapshot().find(({ provider }) => provider === "own");
    // Fails here, with a clear cause, if the provider did not become available after the refresh,
    // and narrows the type so that `ask` can use the model.
    expect.assert(model);
    return { bodies, ask: (...messages: Message[]) => runtime.complete(model, { messages }) };
  }
  // Without a `finish_reason` the property is undefined and `JSON.stringify` leaves it out, so the
  // chunk on the wire has no such field.
  const delta = (fields: object, finish_reason?: string) => ({ choices: [{ delta: fields, finish_reason }] });
  const ls = (args: unknown) => delta({ tool_calls: [{ id: "", function: { name: "ls", arguments: args } }] });

  // These are deviations from the usual chunks that must still give a correct message. When the
  // total exceeds the sum of its parts, the difference counts as output: 50 in total less 10 of
  // prompt gives 40, not the stated 2. The failure behind a router is taken from the JSON text in
  // `raw`, since the outer message says nothing of the cause.
  test.each<[string, object[], object]>([
    [
      "calls without index or id, and arguments as an object",
      [ls('{"path":"a"}'), ls({ path: "b" })],
      { content: [{ arguments: { path: "a" } }, { arguments: { path: "b" } }] },
    ],
    [
      "whole calls under one index, without an id",
      ["a", "b"].map((path) =>
        delta({ tool_calls: [{ index: 0, id: "", function: { name: "ls", arguments: JSON.stringify({ path }) } }] }),
      ),
      { content: [{ arguments: { path: "a" } }, { arguments: { path: "b" } }] },
    ],
    [
      "a call that the provider could not read itself",
      [delta({ role: "assistant" }, "function_call_filter: MALFORMED_FUNCTION_CALL")],
      { stopReason: "error", diagnostics: [{ kind: "transient" }] },
    ],
    [
      "thinking that only the total counts",
      [delta({ content: "Hi" }), { usage: { prompt_tokens: 10, completion_tokens: 2, total_tokens: 50 } }],
      { usage: { input: 10, output: 40 } },
    ],
    [
      "usage that stands in a field of its own",
      [delta({ content: "Hi" }), { x_groq: { usage: { prompt_tokens: 10, completion_tokens: 2 } } }],
      { usage: { input: 10, output: 2 } },
    ],
    [
      "a reply given up for lack of capacity",
      [delta({ content: "Half" }, "insufficient_system_resource")],
      { stopReason: "error", diagnostics: [{ kind: "transient" }] },
    ],
    [
      "a failure behind a router",
      [{ error: { message: "Provider returned error", metadata: { raw: '{"error":{"message":"Bad image."}}' } } }],
      { errorMessage: "own reported an error: Bad image." },
    ],
  ])("%s", async (_name, chunks, expected) => {
    expect(await (await endpoint(chunks)).ask(user("Go"))).toMatchObject(expected);
  });

  test("a stream may end without its last blank line", async () => {
    const { ask } = await endpoint([delta({ content: "Hi" })], { end: "" });
    expect(await ask(user("Go"))).toMatchObject({ stopReason: "stop", content: [{ text: "Hi" }] });
  });

  // Serves both as the source of the scripted arguments and as the call expected in the replies,
  // so the two cannot drift apart.
  const whole = { name: "ls", arguments: { path: "a" } };
  const json_arguments = JSON.stringify(whole.arguments);
  // The same reply in the shape of each interface: the two from OpenAI give the arguments as JSON
  // text, Anthropic's as an object. The `error: null` in the second must not be taken for a
  // failure.
  test.each([
    [
      "openai-completions",
      {
        choices: [
          {
            message: { content: "Hi", tool_calls: [{ id: "c", function: { name: "ls", arguments: json_arguments } }] },
            finish_reason: "tool_calls",
          },
        ],
        usage: { prompt_tokens: 7 },
      },
    ],
    [
      "openai-responses",
      {
        object: "response",
        status: "completed",
        error: null,
        output: [
          { type: "message", content: [{ type: "output_text", text: "Hi" }] },
          { type: "function_call", call_id: "c", name: "ls", arguments: json_arguments },
        ],
        usage: { input_tokens: 7 },
      },
    ],
    [
      "anthropic-messages",
      {
        type: "message",
        content: [
          { type: "text", text: "Hi" },
          { type: "tool_use", id: "c", name: "ls", input: whole.arguments },
        ],
        stop_reason: "tool_use",
        usage: { input_tokens: 7 },
      },
    ],
  ] as const)(
    "%s: a reply that is not streamed is taken, and a failure with a success's status told",
    async (api, body) => {
      const { runtime, paths, ask } = await scriptedRuntime({ api });
      // `shift` hands out one answer per request, so the order of the two `ask` calls below
      // matters: first the whole reply, then the error, which is sent with status 200 as well.
      const answers = [body, { error: { message: "No balance." } }];
      const { url } = await listen((_request, response) => {
        // The JSON is indented and so spans many lines, which means that a reader working line by
        // line cannot parse it from any single one.
        response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answers.shift(), null, 2));
      });
      writeFileSync(paths.modelsPath, JSON.stringify({ providers: { scripted: { baseUrl: url, api, models: [] } } }));
      await runtime.refresh({ allowNetwork: false });
      expect(await ask()).toMatchObject({
        stopReason: "toolUse",
        content: [{ text: "Hi" }, whole],
        usage: { input: 7 },
      });
      expect((await ask()).errorMessage).toContain("No balance.");
    },
  );

  const done = (item: object, output_index: number) => ({ type: "response.output_item.done", output_index, item });
  // No deltas are sent, so text and arguments have to be taken from the event that opens or
  // completes an item. Neither stream names a reason for stopping; "toolUse" follows from the call
  // in the reply. An event of an unknown type is skipped, and the encrypted reasoning is kept in
  // `signature` even though its visible thinking is empty.
  test.each<[string, object[], object[]]>([
    [
      "anthropic-messages",
      [
        { type: "content_block_start", content_block: { type: "tool_use", id: "c", name: "ls", input: { path: "a" } } },
        { type: "content_block_stop" },
        { type: "message_stop" },
      ],
      [whole],
    ],
    [
      "openai-responses",
      [
        { type: "response.something_new", delta: {} },
        done({ type: "reasoning", id: "r", summary: [], encrypted_content: "x" }, 0),
        done({ type: "message", phase: "commentary", content: [{ type: "output_text", text: "On it." }] }, 1),
        done({ type: "function_call", call_id: "c", name: "ls", arguments: '{"path":"a"}' }, 2),
        { type: "response.completed", response: {} },
      ],
      [{ thinking: "", signature: expect.stringContaining('"x"') }, { text: "On it.", phase: "commentary" }, whole],
    ],
  ])("%s: what comes whole, without pieces, is taken", async (api, events, content) => {
    expect(await (await endpoint(events, { api })).ask(user("Go"))).toMatchObject({ stopReason: "toolUse", content });
  });

  test("calls under one index of the output stay apart", async () => {
    // Both items claim output index 0 and differ only in `call_id`. Items stored by index alone
    // would let "b" overwrite or extend "a".
    const calls = ["a", "b"].map((call_id) => done({ type: "function_call", call_id, name: "ls" }, 0));
    const { ask } = await endpoint([...calls, { type: "response.completed" }], { api: "openai-responses" });
    expect((await ask(user("Go"))).content).toMatchObject([{ id: "a" }, { id: "b" }]);
  });

  const ending = (stop_reason: string) => [{ type: "message_delta", delta: { stop_reason } }, { type: "message_stop" }];
  // Unknown events add nothing, even one whose `delta` holds a text. The signature is replaced and
  // not appended to, so the result is "final" and not "earlyfinal". A reply that ends for its
  // schema counts as transient, which marks it as worth another try.
  test.each<[string, object[], object]>([
    [
      "events of unknown kinds are passed over",
      [{}, { type: "notice", message: "Busy" }, { type: "aside", delta: { text: "No." } }, ...ending("end_turn")],
      { stopReason: "stop", content: [] },
    ],
    [
      "a signature takes the place of the one that its block began with",
      [
        { type: "content_block_start", content_block: { type: "thinking", thinking: "", signature: "early" } },
        { type: "content_block_delta", delta: { type: "signature_delta", signature: "final" } },
        ...ending("end_turn"),
      ],
      { content: [{ signature: "final" }] },
    ],
    [
      "a reply that missed its schema is asked for again",
      ending("schema_enforcement_failed"),
      { stopReason: "error", diagnostics: [{ kind: "transient" }] },
    ],
  ])("as in Anthropic's own client, %s", async (_name, events, expected) => {
    expect(await (await endpoint(events, { api: "anthropic-messages" })).ask(user("Go"))).toMatchObject(expected);
  });

  const pieces = [{ type: "thinking", thinking: [{ type: "text", text: "Hm." }] }];
  test.each([{ reasoning_content: "Hm." }, { reasoning: "Hm." }, { content: pieces }])(
    "thinking that came as %j goes back so",
    async (thought) => {
      const { ask, bodies } = await endpoint([delta(thought), ls("{}")]);
      // The inner `ask` finishes first and its reply becomes history for the outer one, so the
      // second body shows how the thinking is returned.
      await ask(user("Go"), await ask(user("Go")));
      // `thought` is spread last because in the third case it is `content` itself and has to take
      // the place of the null. The comparison covers the whole message, so thinking that was also
      // sent in another field would fail it.
      const sent = { role: "assistant", content: null, tool_calls: expect.anything(), ...thought };
      expect(bodies[1]).toHaveProperty("messages.1", sent);
    },
  );

  // The reply from `reply` names another provider than "own", so it has no reasoning or signature
  // that could go back. Each flag makes the request carry a substitute in the field that such a
  // provider insists on.
  test.each([
    [{ returnsReasoning: true }, { reasoning_content: "" }],
    [{ emptyText: true }, { content: "" }],
    [{ signsCalls: true }, { tool_calls: [{ extra_content: { google: { thought_signature: expect.any(String) } } }] }],
  ])("with %j another model's call gets what the provider demands", async (compat, fields) => {
    const { ask, bodies } = await endpoint([], { compat });
    await ask(user("Go"), reply([call("a")]), result("a", "ok"));
    expect(bodies[0]).toMatchObject({ messages: [{}, fields, {}] });
  });

  test("a router gets the signed thinking behind a call back whole", async () => {
    const thought = (fields: object) => delta({ reasoning_details: [{ type: "reasoning.text", index: 0, ...fields }] });
    // Shares index 0 with the text above but has another type, so the two must not be merged.
    const sealed = { type: "reasoning.encrypted", index: 0, data: "xyz" };
    const chunks = [thought({ text: "Hm, " }), thought({ text: "yes." }), thought({ signature: "s" }), ls("{}")];
    const { ask, bodies } = await endpoint([...chunks, delta({ reasoning_details: [sealed] }, "tool_calls")], {
      compat: { thinkingFormat: "reasoning" },
    });
    await ask(user("Go"), await ask(user("Go")));
    // The three pieces come back as one entry, with "Hm, " and "yes." joined and the signature
    // attached. The sealed entry follows unchanged, although it arrived only after the call. The
    // tool message in the check answers the call, for which the history had no result.
    const reasoning_details = [{ text: "Hm, yes.", signature: "s" }, sealed];
    expect(bodies[1]).toMatchObject({ messages: [{}, { reasoning_details }, { role: "tool" }] });
  });

  test("the limit's name follows the model, and a reply is put in where a user may not follow a result", async () => {
    const { ask, bodies } = await endpoint([], { compat: { replyAfterResults: true }, id: "gpt-5-mini" });
    await ask(user("Go"), reply([call("a")]), result("a", "ok"), user("Wait"));
    // The fourth role is the inserted reply: the history goes straight from the tool's result to
    // the user's "Wait", and `replyAfterResults` puts an assistant message between them.
    const messages = ["user", "assistant", "tool", "assistant", "user"].map((role) => ({ role }));
    expect(bodies).toMatchObject([{ max_completion_tokens: 16_384, messages }]);
  });
});
