// Everything else is tested against this server, so the providers' own client libraries must agree with it. And they
// must send what we send: the requests written out here are checked by their types.
import Anthropic from "@anthropic-ai/sdk";
import OpenAI from "openai";
import { expect, test } from "vitest";
import type { Message } from "../messages";
import { anthropicMessages } from "../requests/anthropic-messages";
import { openaiResponses } from "../requests/openai-responses";
import type { RequestOptions } from "../types";
import { scriptedRuntime, user } from "./fixture";
import type { RecordedRequest, ScriptedApi } from "./script";

/**
 * Holds the scripted server, the providers' client libraries and this package's own requests
 * against each other, once for each interface. `toolLoop` lets the runtime make a call and answer
 * it, and keeps the second request in a comparable form. Each test then sends the same
 * conversation through the provider's client, checks that the client understands the scripted
 * reply, and expects both requests to be equal. The values below are shared by both sides, so a
 * change to one of them reaches both.
 */
const input = { path: "a rather long path/of a file.txt" };
const json = JSON.stringify(input);
const parameters = { type: "object" as const, properties: {} };
const tool = { name: "read", description: "Reads." };
const image = { type: "image", data: "AAAA", mimeType: "image/png" } as const;
const IMAGE_URL = "data:image/png;base64,AAAA";
/**
 * The `const` type parameter keeps the literal, so that `type` is "text" and not any string, as
 * the clients' types demand.
 */
const texts = <const Type>(type: Type, text: string) => ({ type, text });

/** A server that always calls a tool, and the request with which we answer that call. */
async function toolLoop(api: ScriptedApi, id: string) {
  const { server, runtime, model } = await scriptedRuntime({
    api,
    models: [{ id, reasoning: true, input: ["text", "image"] }],
  });
  const toolCalls = [{ id: "c1", name: "read", arguments: input }];
  // A responder, unlike a queued reply, is never used up: the runtime and the client get this same
  // answer to every accepted request. The usage of 7 and 3 is what each test looks for in its
  // interface's own fields.
  server.respond(() => ({ thinking: "Let me see.", text: "I will.", toolCalls, usage: { input: 7, output: 3 } }));
  const ask = (...messages: Message[]) =>
    runtime.complete(
      model,
      { systemPrompt: "S", tools: [{ ...tool, parameters }], messages },
      { thinkingLevel: "high", cacheRetention: "none" },
    );
  const content = [texts("text", "Read."), image];
  const reply = await ask(user("Hi"));
  // Passes the reply back whole, so the request carries the thinking and the call as the runtime
  // recorded them, then a result with text and an image.
  await ask(user("Hi"), reply, {
    role: "toolResult",
    toolCallId: "c1",
    toolName: "read",
    content,
    isError: false,
    timestamp: 1,
  });
  // Without retries a refusal reaches the test at once, and each `ask` leaves a single request, on
  // which `requests.at(-1)` relies.
  const options = { apiKey: server.apiKey, baseURL: server.baseUrl(api), maxRetries: 0 };
  // Index 1 is the request with the tool result; index 0 was the plain "Hi".
  return { server, model, options, ours: essence(server.requests[1]) };
}

/** Without the ids that the server makes up for each reply. */
function essence(request: RecordedRequest | undefined) {
  const names = ["authorization", "x-api-key", "anthropic-version", "anthropic-beta", "content-type"];
  // Replaces quoted strings that start with `item_` or are unbroken runs of at least 40 base64
  // characters, such as signatures. The shared path stays comparable, since its spaces break the
  // run.
  const body = JSON.stringify(request?.body).replace(/"(item_\w+|[\w+/]{40,}=*)"/g, '"made up"');
  return { api: request?.api, body: JSON.parse(body), headers: names.map((name) => request?.headers[name]) };
}

test("chat completions, as OpenAI's client speaks them", async () => {
  // The name "m" keeps clear of `effortFault`, which refuses tools with an effort of "high" for
  // names like gpt-6.2.
  const { server, options, ours } = await toolLoop("openai-completions", "m");
  const call = { id: "c1", type: "function", function: { name: "read", arguments: json } } as const;
  // Spread into the message because the client's types lack this field. Without it the server
  // would refuse the request: it stored this thinking for the model and call "c1" during
  // `toolLoop`.
  const thought = { reasoning_content: "Let me see." };
  const stream = new OpenAI(options).chat.completions.stream({
    model: "m",
    max_tokens: 16_384,
    reasoning_effort: "high",
    stream_options: { include_usage: true },
    tools: [{ type: "function", function: { ...tool, parameters } }],
    messages: [
      { role: "system", content: "S" },
      { role: "user", content: "Hi" },
      { role: "assistant", content: "I will.", tool_calls: [call], ...thought },
      { role: "tool", tool_call_id: "c1", content: "Read." },
      {
        role: "user",
        content: [
          texts("text", "The images of the results above:"),
          { type: "image_url", image_url: { url: IMAGE_URL } },
        ],
      },
    ],
  });
  expect(await stream.finalChatCompletion()).toMatchObject({
    choices: [{ finish_reason: "tool_calls", message: { content: "I will.", tool_calls: [call] } }],
    usage: { prompt_tokens: 7, completion_tokens: 3 },
  });
  // Compares with the client's request, which is the latest one recorded. The images stand in a
  // user message of their own, after the tool's text.
  expect(ours).toEqual(essence(server.requests.at(-1)));
});

test("responses, as OpenAI's client speaks them", async () => {
  const { server, model, options, ours } = await toolLoop("openai-responses", "gpt-6.2-sol");
  const ask = (...items: OpenAI.Responses.ResponseInputItem[]) =>
    new OpenAI(options).responses
      .stream({
        model: "gpt-6.2-sol",
        store: false,
        instructions: "S",
        max_output_tokens: 16_384,
        reasoning: { effort: "high", summary: "auto" },
        include: ["reasoning.encrypted_content"],
        tools: [{ type: "function", ...tool, parameters, strict: false }],
        input: [{ role: "user", content: [texts("input_text", "Hi")] }, ...items],
      })
      .finalResponse();
  const { output, usage } = await ask();
  const call = { type: "function_call", call_id: "c1", name: "read", arguments: json } as const;
  expect([output, usage]).toMatchObject([
    [{ summary: [{ text: "Let me see." }] }, { content: [{ text: "I will." }] }, call],
    { input_tokens: 7, output_tokens: 3 },
  ]);
  const [reasoning] = output;
  // Stops the test if the first item is something else, and narrows its type for the requests
  // below.
  expect.assert(reasoning?.type === "reasoning");
  await ask(reasoning, { role: "assistant", content: "I will.", phase: "final_answer" }, call, {
    type: "function_call_output",
    call_id: "c1",
    output: [texts("input_text", "Read."), { type: "input_image", image_url: IMAGE_URL, detail: "auto" }],
  });
  // Has to stay before the refused requests further down, which would otherwise be the latest.
  expect(ours).toEqual(essence(server.requests.at(-1)));

  // Its own address gets a limit only where the caller wants one.
  const atHome = { ...model, baseUrl: new OpenAI({ apiKey: "k" }).baseURL };
  // Only encodes the request and sends nothing, so the provider's real address is never contacted.
  const sentHome = (options: RequestOptions) =>
    openaiResponses.encode({ model: atHome, messages: [], level: "off", options }).body;
  expect(sentHome({})).not.toHaveProperty("max_output_tokens");
  // A limit of 1 is raised to 16 in the encoded body.
  expect(sentHome({ maxTokens: 1 })).toHaveProperty("max_output_tokens", 16);

  await expect(ask(reasoning, { role: "user", content: "On" })).rejects.toThrow("400");
  // With `store: false` the reasoning has to carry its encrypted content, so an item with null
  // there must be refused.
  await expect(
    ask({ ...reasoning, encrypted_content: null }, call, { type: "function_call_output", call_id: "c1", output: "." }),
  ).rejects.toThrow("not persisted");
});

test("messages, as Anthropic's client speaks them", async () => {
  // The name matters: `messagesDialect` refuses "enabled" and "disabled" thinking for it, which
  // leaves the adaptive kind used below.
  const { server, model, options, ours } = await toolLoop("anthropic-messages", "claude-sonnet-5-6");
  const client = new Anthropic(options);
  const thinking = { type: "adaptive", display: "summarized" } as const;
  // Each request starts with the same system text, tools and first message, and only the later
  // messages differ. `satisfies` checks the shape against the client's types without widening it.
  const request = (...later: Anthropic.MessageParam[]) =>
    ({
      model: "claude-sonnet-5-6",
      max_tokens: 16_384,
      system: [texts("text", "S")],
      tools: [{ ...tool, input_schema: parameters }],
      thinking,
      output_config: { effort: "high" },
      messages: [{ role: "user", content: [texts("text", "Hi")] }, ...later],
    }) satisfies Anthropic.MessageStreamParams;
  const reply = await client.messages.stream(request()).finalMessage();
  expect(reply).toMatchObject({
    stop_reason: "tool_use",
    content: [{ thinking: "Let me see." }, { text: "I will." }, { type: "tool_use", id: "c1", input }],
    usage: { input_tokens: 7, output_tokens: 3 },
  });
  const picture = { type: "image", source: { type: "base64", media_type: "image/png", data: "AAAA" } } as const;
  const result = {
    type: "tool_result" as const,
    tool_use_id: "c1",
    content: [texts("text", "Read."), picture],
    is_error: false,
  };
  // The reply's content goes back untouched, since its thinking block holds the signature that the
  // server checks against the conversation.
  const second = request({ role: "assistant", content: reply.content }, { role: "user", content: [result] });
  await client.messages.stream(second).finalMessage();
  // We keep to the interface's earlier version and its header for the key, which compatible servers know too.
  const headers = [undefined, server.apiKey, "2023-06-01", undefined, "application/json"];
  // The client's own headers differ from ours, so only the interface and body are taken from its
  // request. The list above follows the order of `names` in `essence`: no authorization, the key,
  // the version, no beta, the content type.
  expect(ours).toEqual({ ...essence(server.requests.at(-1)), headers });

  // After a change the thinking is refused, unless it is asked to be dropped, as we ask at Anthropic's own address.
  const changed = { ...second, system: "Other" };
  await expect(client.messages.stream(changed).finalMessage()).rejects.toThrow("bound to a different conversation");
  const dropping = { ...thinking, block_binding: { prefix_mismatch_behavior: "drop_block" } } as const;
  const betas = ["thinking-binding-controls-2026-08-01"];
  // The same changed conversation must now be accepted, as the call would throw on a refusal. The
  // client sends `betas` as the `anthropic-beta` header.
  await client.beta.messages
    .stream({ ...changed, thinking: dropping, betas } as Anthropic.Beta.MessageCreateParams)
    .finalMessage();
  const atHome = { ...model, baseUrl: new Anthropic({ apiKey: "k", baseURL: null }).baseURL };
  // Takes the expected header from the request just recorded, so no other request may come
  // between. Here too the body is only built, not sent.
  expect(anthropicMessages.encode({ model: atHome, messages: [], level: "low", options: {} })).toMatchObject({
    body: { thinking: dropping },
    headers: { "anthropic-beta": server.requests.at(-1)?.headers["anthropic-beta"] },
  });
});
