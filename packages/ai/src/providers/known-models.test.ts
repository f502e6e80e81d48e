/*
 * Checks which models the built-in providers offer, in what order and with what abilities. Most
 * tests start a model server, point one provider at it through a temporary models.json, refresh,
 * and compare the runtime's snapshot. The expected values follow from the layers in
 * known-models.ts: facts of a line at the bottom, then the provider's list, then the user's own
 * entry. The first test asks no server and so sees only the starters.
 */
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { getSupportedThinkingLevels, type Model, ModelRuntime } from "..";
import { startModelServer } from "../testing";
import { BUILT_IN_PROVIDERS } from "./built-in";

// The first test sets a key for every built-in provider; left in place, those keys would reach the
// tests after it.
afterEach(() => vi.unstubAllEnvs());

function runtimeWith(providers: object) {
  const folder = tempFolder({ "models.json": JSON.stringify({ providers }) });
  return ModelRuntime.create({ authPath: join(folder, "auth.json"), modelsPath: join(folder, "models.json") });
}

/** A built-in provider's models after it has listed these. */
async function listing(provider: string, items: (string | Record<string, unknown>)[], own: object[] = []) {
  // A bare string stands for a list item that tells nothing but its id, so its abilities must come
  // from its line.
  const models = items.map((item) =>
    typeof item === "string" ? { id: item } : { id: String(item["id"]), listed: item },
  );
  const server = await startModelServer({ models });
  onTestFinished(() => server.close());
  const baseUrl = server.baseUrl(provider === "anthropic" ? "anthropic-messages" : undefined);
  // Only the address and key are replaced. The provider's id stays, so its known lines and
  // starters still apply to what the server lists.
  const runtime = await runtimeWith({ [provider]: { baseUrl, apiKey: server.apiKey, models: own } });
  // Without this the snapshot would hold the starters, since no catalog has been read for this
  // address.
  await runtime.refresh({ providers: [provider] });
  return runtime.getAvailableSnapshot().filter((model) => model.provider === provider);
}

/**
 * A missing model stays undefined, so the comparison fails instead of the helper throwing.
 */
const abilities = (model: Model | undefined) =>
  model && `${model.contextWindow}/${model.maxTokens} ${model.input} ${getSupportedThinkingLevels(model)}`;

test("each built-in provider starts with a model whose abilities are known", async () => {
  for (const { variables } of BUILT_IN_PROVIDERS) vi.stubEnv(variables[0] ?? "", "key");
  const models = (await runtimeWith({})).getAvailableSnapshot();
  const firsts = BUILT_IN_PROVIDERS.map(({ id }) => models.find(({ provider }) => provider === id));
  // A provider without any model is kept by the filter too, and fails. 128,000 is the window of a
  // model of which nothing is known, so a starter that no line covers is caught; gpt-oss with
  // 131,072 just passes.
  expect(firsts.filter((model) => !model?.reasoning || model.contextWindow <= 128_000)).toEqual([]);
  expect(firsts.slice(0, 2)).toMatchObject([
    { id: "claude-sonnet-5-6" },
    { id: "gpt-6.2-sol", api: "openai-responses" },
  ]);
});

// Versions compare by number, not as text: 7.10 counts as 710 and beats 7.9 with 709. gpt-8-sol is
// newer but has an end date, so it is listed without coming first. Behind the first model the
// provider's own order stays.
test.each<[string, Parameters<typeof listing>[1], string[]]>([
  [
    "openai",
    [
      { id: "gpt-5", shutdown_date: "2020-12-11" },
      { id: "gpt-8-sol", shutdown_date: "2999-01-01" },
      "text-embedding-3",
      "gpt-7.9-sol",
      "gpt-7.10-sol",
      "gpt-9-astra",
    ],
    ["gpt-7.10-sol", "gpt-8-sol", "gpt-7.9-sol", "gpt-9-astra"],
  ],
  [
    "anthropic",
    [
      { id: "claude-sonnet-9", line: "sonnet", lifecycle: "deprecated" },
      "claude-sonnet-7-20300101",
      { id: "claude-verse-7-5", line: "sonnet" },
    ],
    ["claude-verse-7-5", "claude-sonnet-9", "claude-sonnet-7-20300101"],
  ],
  ["google", ["models/gemini-2.5-flash-lite", "models/gemini-5-flash"], ["gemini-5-flash", "gemini-2.5-flash-lite"]],
  ["zai", ["glm-4.5", "glm-5.4"], ["glm-5.4", "glm-4.5"]],
  ["xai", ["grok-4.20", "grok-4.7"], ["grok-4.7", "grok-4.20"]],
  [
    "togetherai",
    [
      { id: "bge", type: "embedding" },
      { id: "other", type: "chat" },
    ],
    ["other"],
  ],
])(
  "%s: the newest usual model that stays comes first, and what has ended or is of no use is gone",
  async (provider, items, ids) => {
    expect((await listing(provider, items)).map(({ id }) => id)).toEqual(ids);
  },
);

const yes = { supported: true };
/**
 * The flag decides whether "off" is offered. Only low and high are named, so the line's medium,
 * xhigh and max must vanish.
 */
const adaptive = (disabled: boolean) => ({
  thinking: { ...yes, types: { adaptive: yes, disabled: { supported: disabled } } },
  effort: { low: yes, high: yes },
});

// The neighbours 6.1 and 6 test a line's lower bound: 601 reaches the line that always thinks,
// while 600 falls to the one from 5.6, which can be turned off.
test.each<[string, Parameters<typeof listing>[1][0], string]>([
  ["openai", "gpt-7-sol", "922000/128000 text,image low,medium,high,xhigh,max"],
  ["openai", "gpt-6.1-sol", "922000/128000 text,image low,medium,high,xhigh,max"],
  ["openai", "gpt-6-sol", "922000/128000 text,image off,low,medium,high,xhigh,max"],
  ["openai", "gpt-4o", "128000/16384 text,image off"],
  ["google", "models/gemini-5-flash", "1048576/65536 text,image low,medium,high"],
  ["anthropic", { id: "claude-opus-7", capabilities: null }, "1000000/128000 text,image low,medium,high,xhigh,max"],
  [
    "anthropic",
    { id: "claude-opus-7", max_tokens: 9, capabilities: adaptive(true) },
    "1000000/9 text,image off,low,high",
  ],
  ["anthropic", { id: "claude-haiku-7", capabilities: adaptive(false) }, "1000000/128000 text,image low,high"],
  [
    "deepseek",
    {
      id: "next",
      context_window: 7,
      max_output_tokens: 3,
      input_modalities: ["text", "image"],
      effort: { supported_levels: ["max"] },
    },
    "7/3 text,image off,max",
  ],
  [
    "moonshotai",
    { id: "kimi-k4", supports_image_in: false, supports_reasoning: true },
    "1048576/65536 text low,high,max",
  ],
  ["togetherai", { id: "zai-org/GLM-6", type: "chat" }, "1000000/131072 text low,medium,high"],
  ["mistral", { id: "next", capabilities: { vision: true, reasoning: true } }, "128000/16384 text,image off,high"],
  ["openrouter", { id: "a/b", reasoning: { mandatory: true, supported_efforts: ["low"] } }, "128000/16384 text low"],
])("%s: %j can do what its list says, else what its line can", async (provider, item, expected) => {
  expect(abilities((await listing(provider, [item]))[0])).toBe(expected);
});

test("a listed model has its price, and models.json lies over everything", async () => {
  // Each fact here collides with a lower layer: window 5 beats the listed 7, which beats the
  // line's 1,000,000. Cost and thinking levels merge key by key, so the other three prices and
  // xhigh survive.
  const own = [{ id: "claude-opus-5-5", contextWindow: 5, cost: { output: 1 }, thinkingLevelMap: { max: null } }];
  const [model] = await listing("anthropic", [{ id: "claude-opus-5-5", max_input_tokens: 7 }], own);
  expect([abilities(model), model?.cost]).toEqual([
    "5/128000 text,image low,medium,high,xhigh",
    { input: 4, output: 1, cacheRead: 0.2, cacheWrite: 5 },
  ]);
});
