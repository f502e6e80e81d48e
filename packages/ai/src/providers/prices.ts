// Prices and windows for the models that a list names without them, from a package of such data. It is large, so it is
// loaded only when a list has been read, and what it says is cached with that list. It is never told to update itself.
import { once } from "node:events";
import type { ModelPrice } from "@pydantic/genai-prices";
import { KNOWN_MODELS } from "./known-models";
import { layEntries, type ModelEntry } from "./model-entry";

/** The package's names for the providers that it knows and whose lists have no prices. */
const PRICED_AS = new Map([
  ...["anthropic", "openai", "google", "deepseek", "mistral", "groq", "moonshotai", "zai", "cerebras"].map(
    (id) => [id, id] as const,
  ),
  ["xai", "x-ai"],
  ["fireworks-ai", "fireworks"],
]);

/** OpenAI's larger windows include this much that only output may use. */
const OPENAI_OUTPUT_SHARE = 128_000;

interface Found {
  readonly window: number | undefined;
  readonly prices: ModelPrice;
}

/** By provider and id, also what was not found: a list is read whenever the model menu opens. */
const lookedUp = new Map<string, Found | null>();

async function lookUp(providerId: string, wanted: string[]): Promise<(Found | null | undefined)[]> {
  const keyOf = (id: string) => `${providerId} ${id}`;
  const ids = wanted.filter((id) => !lookedUp.has(keyOf(id)));
  if (ids.length > 0) {
    const { Worker } = await import("node:worker_threads");
    const worker = new Worker(new URL("./prices.worker.js", import.meta.url), { workerData: { providerId, ids } });
    const [found] = await once(worker, "message");
    for (const [index, id] of ids.entries()) lookedUp.set(keyOf(id), found[index]);
  }
  return wanted.map((id) => lookedUp.get(keyOf(id)));
}

export async function withPrices(providerId: string, listed: ModelEntry[]): Promise<ModelEntry[]> {
  const name = PRICED_AS.get(providerId);
  if (!name) return listed;
  const priced = await lookUp(
    name,
    listed.map(({ id }) => id),
  );
  const starters = KNOWN_MODELS[providerId]?.starters ?? [];
  const known = listed.map(({ id }, index) => {
    const found = priced[index];
    return { id, ...(found && factsOf(providerId, found)), ...starters.find((starter) => starter.id === id) };
  });
  return layEntries(known, listed);
}

function factsOf(providerId: string, { window = 0, prices }: Found): Partial<ModelEntry> {
  const dollars = (key: string) => {
    const price = prices[key];
    // Of prices that rise with the length of the context, the first.
    return typeof price === "object" ? price.base : price;
  };
  const [input = 0, output = 0] = [dollars("input_mtok"), dollars("output_mtok")];
  const contextWindow = providerId === "openai" && window >= 400_000 ? window - OPENAI_OUTPUT_SHARE : window;
  return {
    ...(contextWindow > 0 && { contextWindow }),
    cost: {
      input,
      output,
      cacheRead: dollars("cache_read_mtok") ?? input,
      cacheWrite: dollars("cache_write_mtok") ?? input,
    },
  };
}
