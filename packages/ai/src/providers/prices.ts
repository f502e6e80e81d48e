// Prices and windows for the models that a list names without them, from a package of such data. It is large, so it is
// loaded only when a list has been read, and what it says is cached with that list. It is never told to update itself.
import type { PriceCalculation } from "@pydantic/genai-prices";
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

export async function withPrices(providerId: string, listed: ModelEntry[]): Promise<ModelEntry[]> {
  const name = PRICED_AS.get(providerId);
  if (!name) return listed;
  const { calcPrice } = await import("@pydantic/genai-prices");
  const starters = KNOWN_MODELS[providerId]?.starters ?? [];
  const known = listed.map(({ id }) => {
    const found = calcPrice({}, id, { providerId: name });
    return { id, ...(found && factsOf(found)), ...starters.find((starter) => starter.id === id) };
  });
  return layEntries(known, listed);
}

function factsOf({ provider, model, model_price }: PriceCalculation): Partial<ModelEntry> {
  const dollars = (key: string) => {
    const price = model_price[key];
    // Of prices that rise with the length of the context, the first.
    return typeof price === "object" ? price.base : price;
  };
  const [input = 0, output = 0] = [dollars("input_mtok"), dollars("output_mtok")];
  const window = model.context_window ?? 0;
  const contextWindow = provider.id === "openai" && window >= 400_000 ? window - OPENAI_OUTPUT_SHARE : window;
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
