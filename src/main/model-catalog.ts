// The models that the agent may run on, as windows know them.
import { getSupportedThinkingLevels, type Model, type ModelRuntime } from "@tolvan-ai/ai";
import type { ModelView } from "../shared/models";

/**
 * A provider that the runtime does not know is shown by its id. The price is null only when input
 * and output both cost 0; with input 0 and output 2 it stays.
 */
export function describeModel(model: Model, runtime: ModelRuntime): ModelView {
  const { input, output } = model.cost;
  return {
    provider: model.provider,
    providerName: runtime.getProvider(model.provider)?.name ?? model.provider,
    id: model.id,
    name: model.name,
    contextWindow: model.contextWindow,
    price: input === 0 && output === 0 ? null : { input, output },
    thinkingLevels: getSupportedThinkingLevels(model),
    image: model.input.includes("image"),
  };
}
