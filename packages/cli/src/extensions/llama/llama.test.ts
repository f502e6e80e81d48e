/*
 * Runs the search for a llama.cpp server against a model server that poses as one, and checks what
 * sessions then offer. Each test starts the server, calls lookForLlamaServer by hand and reads the
 * models from a session or from the returned provider. What was found last is kept in the module
 * and outlives a test, so a test has to look again after each change to the server before it
 * checks the result.
 */
import { startModelServer } from "@tolvan-ai/ai/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { poseAsLlama } from "../../../../../src/testing/web";
import { sessionFileOf, testRig } from "../../testing/in-tests";
import { lookForLlamaServer } from ".";

const PROPS = {
  default_generation_settings: { n_ctx: 8192 },
  modalities: { vision: true },
  chat_template_caps: { reasoning_effort_levels: ["low", "high"] },
};

/**
 * Poses as a server with the given list of models and returns the queries for properties that it
 * received, in their order.
 */
async function startLlama(data: object[]) {
  const server = await startModelServer();
  const asked: string[] = [];
  // The push records the query while the answer is being built; the count that it yields is merely
  // sent along.
  const variables = poseAsLlama(server, data, (query) => ({ ...PROPS, count: asked.push(query) }));
  // The probe reads its port from the environment, so these must be set before the first look.
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  onTestFinished(() => server.close().finally(vi.unstubAllEnvs));
  return { server, asked };
}

test("a server's models reach open and new sessions while it answers, and need no key", async () => {
  const rig = await testRig();
  const { server } = await startLlama([{ id: "/m/tiny.gguf", owned_by: "llamacpp", meta: { n_ctx_train: 99_999 } }]);
  const local = () =>
    rig.session.modelRuntime.getAvailableSnapshot().filter(({ provider }) => provider === "llama.cpp");
  vi.stubEnv("LLAMA_API_KEY", "");
  await lookForLlamaServer(rig.agentDir);
  // The window is the 8192 that the server runs with, not the 99,999 that the model was trained
  // with, and the name is the file's without folder and ending.
  expect(local()).toMatchObject([{ name: "tiny", contextWindow: 8192, input: ["text", "image"], reasoning: true }]);
  await rig.open();
  expect(local()).toHaveLength(1);
  await server.close();
  await lookForLlamaServer(rig.agentDir);
  await rig.open();
  // The look after the close found nothing, so the session opened after it registers no provider.
  expect(local()).toEqual([]);
});

test("a session that was held with the server is not sent to another provider while that is down", async () => {
  const rig = await testRig();
  const { server } = await startLlama([{ id: "tiny", owned_by: "llamacpp" }]);
  await lookForLlamaServer(rig.agentDir);
  const tiny = rig.session.modelRuntime.getModel("llama.cpp", "tiny");
  expect.assert(tiny);
  await rig.session.setModel(tiny);
  rig.session.setSessionName("Private");
  const file = sessionFileOf(rig);
  await server.close();
  await lookForLlamaServer(rig.agentDir);

  await rig.open(file);
  // The restored session keeps its model although no provider serves it, so the prompt fails
  // instead of going to the rig's own server.
  await expect(rig.session.prompt("go on")).rejects.toThrow("provider llama.cpp is not available");
  expect(rig.server.requests).toEqual([]);
});

test("a router is made to load nothing, and what is no such server or is switched off is left alone", async () => {
  const { agentDir } = await testRig();
  const { asked } = await startLlama([
    { id: "a b", status: { value: "loaded" } },
    { id: "cold", status: { value: "unloaded" } },
    { id: "embeds", status: { value: "loaded" }, architecture: { output_modalities: ["embedding"] } },
  ]);
  expect((await lookForLlamaServer(agentDir))?.models).toMatchObject([{ id: "a b" }, { id: "cold" }]);
  const off = await testRig({ settings: { extensions: ["-builtin:llama.cpp"] } });
  expect(await lookForLlamaServer(off.agentDir)).toBeUndefined();
  // One query for three looks' worth of chances: "cold" is not loaded, "embeds" gives no text, and
  // the look with the extension off never probes.
  expect(asked).toEqual(["/props?model=a%20b&autoload=false"]);
  await startLlama([{ id: "other", owned_by: "someone" }]);
  expect(await lookForLlamaServer(agentDir)).toBeUndefined();
});
