// For this package's own tests: a runtime on an agent folder that names a scripted server.
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import type { AssistantMessage, Message } from "../messages";
import { ModelRuntime } from "../model-runtime";
import type { RequestOptions } from "../types";
import { type InstallOptions, type ScriptedModel, startModelServer } from "./model-server";

/**
 * Sets up what a test needs to talk to a model without a real provider: a scripted server, an
 * agent folder that names it, and a runtime created from that folder's files. `ask` sends a
 * conversation through all of them. Servers started here are closed when the running test
 * finishes, so these functions must be called within a test.
 */
export const APIS = ["openai-completions", "openai-responses", "anthropic-messages"] as const;

export const user = (content: string): Message => ({ role: "user", content, timestamp: 1 });

export function textOf(reply: AssistantMessage): string {
  return reply.content.map((part) => (part.type === "text" ? part.text : "")).join("");
}

export async function scriptedRuntime(options: InstallOptions & { models?: ScriptedModel[] } = {}) {
  const server = await startModelServer(options);
  // Registered before the next steps, so that the server is closed even if one of them throws.
  onTestFinished(() => server.close());
  const agentDir = tempFolder();
  // Must come before the runtime is created, since it writes the files at these paths.
  const paths = server.install(agentDir, options);
  const runtime = await ModelRuntime.create(paths);
  const model = runtime.getModel(options.provider ?? "scripted", server.models[0]?.id ?? "");
  if (!model) throw new Error(`The scripted model is missing: ${runtime.getError()}`);
  const ask = (requestOptions?: RequestOptions, messages = [user("Hello")]) =>
    runtime.complete(model, { messages }, requestOptions);
  return { server, agentDir, paths, runtime, model, ask };
}

/** A plain server on this computer, for the running test. */
export async function listen(listener?: RequestListener) {
  const server = createServer(listener);
  // Port 0 lets the system pick a free one, which `address()` knows only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close());
  return { server, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}
