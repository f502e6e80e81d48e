/*
 * Holds whole conversations with a scripted server and checks which thinking each request carries,
 * and how the request changes once the server refuses it. The tests share one helper that keeps a
 * growing history, so each turn sends back everything said before it. What a test expects is read
 * from the requests that the server received.
 */
import { expect, test } from "vitest";
import type { Message } from "../messages";
import { scriptedRuntime, textOf, user } from "../testing/fixture";
import { getSupportedThinkingLevels } from "../thinking";

/**
 * Each thought is numbered by the requests received so far. A refused request takes a number too,
 * so a retry that follows request 2 brings "Thought 3".
 */
async function talkingTo(id: string, reasoning = true) {
  const rig = await scriptedRuntime({ api: "anthropic-messages", models: [{ id, reasoning }] });
  rig.server.respond(() => ({ thinking: `Thought ${rig.server.requests.length}`, text: "Yes." }));
  const messages: Message[] = [];
  async function say(systemPrompt: string): Promise<unknown[]> {
    messages.push(user("More"));
    const reply = await rig.runtime.complete(rig.model, { systemPrompt, messages }, { thinkingLevel: "high" });
    messages.push(reply);
    expect(textOf(reply)).toBe("Yes.");
    // Only the last request counts: after a refusal that is the repeated one.
    return rig.server.requests.at(-1)?.messages.flatMap(({ thinking }) => thinking ?? []) ?? [];
  }
  return { ...rig, messages, say };
}

test("thinking goes back only after what it first followed", async () => {
  const { server, say } = await talkingTo("claude-sonnet-5-6");
  await say("A");
  expect(await say("A")).toEqual(["Thought 1"]);
  // Under "B" the digests of replies 1 and 2 no longer match. Reply 3 is then hashed over the
  // history without their thinking, which is why it holds in the next request.
  expect(await say("B")).toEqual([]);
  expect(await say("B")).toEqual(["Thought 3"]);
  expect(await say("A")).toEqual(["Thought 1", "Thought 2"]);
  expect(await say("A")).toEqual(["Thought 1", "Thought 2", "Thought 5"]);
  expect(server.refusals).toEqual([]);
});

test("thinking that is refused all the same costs one further request, once", async () => {
  const { server, messages, say } = await talkingTo("claude-sonnet-5-6");
  await say("A");
  // As in a session that another program wrote.
  for (const message of messages) if (message.role === "assistant") delete message.prefixHash;
  // Without a digest the first thought passes as valid and is sent, and only the refusal takes it
  // out.
  expect(await say("B")).toEqual([]);
  expect(await say("B")).toEqual(["Thought 3"]);
  expect(server.refusals).toEqual([expect.stringContaining("bound to a different conversation")]);
});

test.each([
  ["claude-sonnet-5-6", true, "low", { type: "adaptive", display: "summarized" }],
  ["us.anthropic.claude-opus-5-6-v1:0", false, "off", { type: "adaptive", display: "summarized" }],
  ["claude-haiku-5-5", true, "off", { type: "disabled" }],
  ["another-maker", true, "off", undefined],
])("a custom provider's %s is asked to think as little as it can", async (id, reasoning, lowest, thinking) => {
  const { server, model, ask } = await talkingTo(id, reasoning);
  await ask({ thinkingLevel: "off" });
  expect([getSupportedThinkingLevels(model)[0], server.requests[0]?.body["thinking"]]).toEqual([lowest, thinking]);
});

test("a model that misses the thinking before its results answers without", async () => {
  const { server, say } = await talkingTo("older-model");
  const message = "messages.1.content.0.type: Expected `thinking` or `redacted_thinking`, but found `tool_use`.";
  // Undefined leaves the helper's own answer in place.
  server.respond(({ body }) => (body["thinking"] ? { error: { status: 400, message } } : undefined));
  await say("A");
  expect(server.requests.map(({ body }) => Boolean(body["thinking"]))).toEqual([true, false]);
});

test("a model under another name that refuses a budget is asked by effort from then on", async () => {
  const { server, say } = await talkingTo("house-model");
  server.respond(({ body }) =>
    JSON.stringify(body).includes("budget_tokens")
      ? { error: { status: 400, message: '"thinking.type.enabled" is not supported for this model.' } }
      : undefined,
  );
  await say("A");
  await say("A");
  // Two turns make three requests: the second turn starts with the effort at once.
  expect(server.requests.map(({ body }) => body["output_config"])).toEqual([
    undefined,
    { effort: "high" },
    { effort: "high" },
  ]);
});
