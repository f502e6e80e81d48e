// Asks a provider which models it serves. Most say only the ids; what some add about them is taken.

import { errorMessage, isRecord } from "@tolvan-ai/base";
import { presentable } from "../failure";
import type { ModelEntry } from "../providers";
import { type Endpoint, type Exchange, exchange, secretsOf } from "./http";
import { wireFor } from "./load-wire";

const MAX_LIST_LENGTH = 20_000_000;

export async function listModels(api: string, endpoint: Endpoint, options: Exchange["options"]): Promise<ModelEntry[]> {
  const wire = await wireFor(api);
  let body = "";
  const onText = (text: string) => {
    body += text;
    return body.length > MAX_LIST_LENGTH;
  };
  await exchange({ endpoint, path: wire.listPath, headers: wire.headers(endpoint.apiKey), options, onText }).catch(
    (error) => {
      throw new Error(presentable(errorMessage(error), secretsOf(endpoint)));
    },
  );
  const models = parseModelList(body);
  if (models.length === 0) throw new Error(`${endpoint.name} did not answer with a model list.`);
  return models;
}

export function parseModelList(body: string): ModelEntry[] {
  try {
    const list: unknown = JSON.parse(body);
    const items = isRecord(list) ? list["data"] : list;
    return Array.isArray(items) ? items.flatMap(toEntry) : [];
  } catch {
    return [];
  }
}

function at(value: unknown, ...path: string[]): unknown {
  return path.reduce((inner, key) => (isRecord(inner) ? inner[key] : undefined), value);
}

function toEntry(item: unknown): ModelEntry[] {
  const id = at(item, "id");
  const parameters = at(item, "supported_parameters");
  if (typeof id !== "string" || id === "" || (Array.isArray(parameters) && !parameters.includes("tools"))) return [];
  const first = (...values: unknown[]) =>
    values.find((value): value is number => typeof value === "number" && value > 0);
  const name = at(item, "display_name") ?? at(item, "name");
  const contextWindow = first(
    ...["context_length", "context_window", "max_context_length", "max_input_tokens", "max_model_len"].map((key) =>
      at(item, key),
    ),
  );
  const maxTokens = first(
    at(item, "top_provider", "max_completion_tokens"),
    at(item, "max_completion_tokens"),
    at(item, "max_tokens"),
  );
  const inputs = at(item, "architecture", "input_modalities");
  const readsImages = Array.isArray(inputs) ? inputs.includes("image") : supports(item, "image_input");
  const reasons = Array.isArray(parameters) ? parameters.includes("reasoning") : supports(item, "thinking");
  return [
    {
      // Google lists its models as resources.
      id: id.replace(/^models\/(?=gemini|gemma)/, ""),
      ...(typeof name === "string" && { name }),
      ...(contextWindow && { contextWindow }),
      ...(maxTokens && { maxTokens }),
      ...(readsImages && { input: ["text", "image"] }),
      ...(reasons && { reasoning: true }),
      ...effortLevels(item),
      ...prices(at(item, "pricing")),
    },
  ];
}

function supports(item: unknown, ...capability: string[]): boolean {
  return at(item, "capabilities", ...capability, "supported") === true;
}

/** Models that think by effort take words where older ones take budgets. */
function effortLevels(item: unknown): Partial<ModelEntry> {
  if (!supports(item, "thinking", "types", "adaptive")) return {};
  const levels = ["minimal", "low", "medium", "high", "xhigh", "max"];
  return {
    thinkingLevelMap: Object.fromEntries(
      levels.map((level) => [level, supports(item, "effort", level) ? level : null]),
    ),
  };
}

/** Listed in dollars per token. */
function prices(pricing: unknown): Partial<ModelEntry> {
  const perMillion = (key: string) => Number((Number(at(pricing, key)) * 1_000_000).toPrecision(10));
  const [input, output] = [perMillion("prompt"), perMillion("completion")];
  if (!(input >= 0 && output >= 0)) return {};
  return {
    cost: {
      input,
      output,
      cacheRead: perMillion("input_cache_read") || input,
      cacheWrite: perMillion("input_cache_write") || input,
    },
  };
}
