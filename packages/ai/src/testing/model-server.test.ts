// Everything else is tested against this server, so the providers' own client libraries must agree with it.
import Anthropic from "@anthropic-ai/sdk";
import OpenAI from "openai";
import { expect, onTestFinished, test } from "vitest";
import { startModelServer } from "./model-server";

async function serverWithReply() {
  const server = await startModelServer();
  onTestFinished(() => server.close());
  const toolCalls = [{ id: "c1", name: "read", arguments: { path: "a rather long path/of a file.txt" } }];
  server.reply({ thinking: "Let me see.", text: "I will read it.", toolCalls, usage: { input: 7, output: 3 } });
  return server;
}

const request = { model: "scripted-1", max_tokens: 100, messages: [{ role: "user" as const, content: "Hi" }] };

test("OpenAI's client reads a scripted reply", async () => {
  const server = await serverWithReply();
  const client = new OpenAI({ apiKey: server.apiKey, baseURL: server.baseUrl() });
  const stream = client.chat.completions.stream({ ...request, stream_options: { include_usage: true } });
  const call = { id: "c1", function: { name: "read", arguments: '{"path":"a rather long path/of a file.txt"}' } };
  expect(await stream.finalChatCompletion()).toMatchObject({
    choices: [{ finish_reason: "tool_calls", message: { content: "I will read it.", tool_calls: [call] } }],
    usage: { prompt_tokens: 7, completion_tokens: 3 },
  });
});

test("Anthropic's client reads a scripted reply", async () => {
  const server = await serverWithReply();
  const client = new Anthropic({ apiKey: server.apiKey, baseURL: server.baseUrl("anthropic-messages") });
  expect(await client.messages.stream(request).finalMessage()).toMatchObject({
    stop_reason: "tool_use",
    content: [
      { type: "thinking", thinking: "Let me see.", signature: "scripted-signature" },
      { type: "text", text: "I will read it." },
      { type: "tool_use", id: "c1", input: { path: "a rather long path/of a file.txt" } },
    ],
    usage: { input_tokens: 7, output_tokens: 3 },
  });
});
