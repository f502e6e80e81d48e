// Asks a provider which models it serves. Most say only the ids; what some add about them is taken.

import { isRecord, sentencesOf, tryParseJson, UserError } from "@tolvan-ai/base";
import { presentableSentences, RequestError } from "../failure";
import { efforts, type ModelEntry } from "../providers";
import { THINKING_LEVELS } from "../thinking-levels";
import { type Endpoint, type Exchange, exchange, outgoingOf, secretsOf } from "./http";
import { wireFor } from "./load-wire";

/**
 * Counted in characters of decoded text. The check follows the appending, so the body can exceed
 * this by part of a piece.
 */
const MAX_LIST_LENGTH = 20_000_000;
/**
 * An item without a type is compared as the word "undefined", which is not here, and so it stays.
 */
const OTHER_TYPES = ["image", "video", "audio", "transcribe", "embedding", "moderation", "rerank"];

export async function listModels(api: string, endpoint: Endpoint, options: Exchange["options"]): Promise<ModelEntry[]> {
  const wire = await wireFor(api);
  let body = "";
  const onText = (text: string) => {
    body += text;
    return body.length > MAX_LIST_LENGTH;
  };
  // A RequestError is rebuilt with the same failure facts, so a caller can still tell its kind and
  // status. Other errors become a UserError with the reworded sentences.
  await exchange({ endpoint, path: wire.listPath, headers: wire.headers(endpoint.apiKey), options, onText }).catch(
    (error) => {
      const sentences = presentableSentences(sentencesOf(error), secretsOf(endpoint));
      throw error instanceof RequestError ? new RequestError(sentences, error.failure) : new UserError(...sentences);
    },
  );
  const models = parseModelList(body);
  // Also reached when there was a list but toEntries left nothing of it.
  if (models.length === 0) throw new Error(`${endpoint.name} did not answer with a model list.`);
  return models;
}

/**
 * The same question to an endpoint that is no provider yet, for the caller to send: the form in which the user adds it
 * tells its failures in words of its own. `read` gives undefined for an answer without a list.
 */
export async function listRequest(api: string, address: string, apiKey: string | undefined) {
  const wire = await wireFor(api);
  // The address stands in for the name, and there are no headers of the user's to add.
  const endpoint = { name: address, address, apiKey, headers: {} };
  return {
    outgoing: outgoingOf({ endpoint, path: wire.listPath, headers: wire.headers(apiKey) }),
    read(body: string): ModelEntry[] | undefined {
      const items = itemsOf(body);
      // One item without an id makes the whole answer count as no list. An empty list passes this
      // check and gives an empty array, where listModels would throw.
      return items?.every((item) => Boolean(at(item, "id"))) ? toEntries(items) : undefined;
    },
  };
}

/** Newest first, where the list has dates. */
export function parseModelList(body: string): ModelEntry[] {
  const created = (item: unknown) => Number(at(item, "created")) || 0;
  // Items without a date count as 0 and come last. The sort is stable, so a list with no dates
  // keeps the provider's order.
  return toEntries((itemsOf(body) ?? []).sort((a, b) => created(b) - created(a)));
}

/**
 * Takes the array under `data`, or a body that is itself the array. Anything else gives undefined,
 * which listRequest passes on and parseModelList treats as empty.
 */
function itemsOf(body: string): unknown[] | undefined {
  const list = tryParseJson(body);
  const items = isRecord(list) ? list["data"] : list;
  return Array.isArray(items) ? items : undefined;
}

/**
 * Any step that meets something other than a record gives undefined, so callers can ask for deep
 * keys without checking the levels between.
 */
function at(value: unknown, ...path: string[]): unknown {
  return path.reduce((inner, key) => (isRecord(inner) ? inner[key] : undefined), value);
}

/** Some lists call their chat models "language". Where others are marked as "chat", those only go on with a text. */
function toEntries(items: readonly unknown[]): ModelEntry[] {
  // Looks at the whole list first, because one item's type decides how the others are judged.
  const marksChat = items.some((item) => at(item, "type") === "chat");
  const others = marksChat ? [...OTHER_TYPES, "language", "code"] : OTHER_TYPES;
  return items.filter((item) => !others.includes(String(at(item, "type")))).flatMap(toEntry);
}

/**
 * Gives one entry or none, for flatMap to join. Facts the provider did not state are left out as
 * keys, not set to undefined.
 */
function toEntry(item: unknown): ModelEntry[] {
  const id = at(item, "id");
  if (typeof id !== "string" || id === "" || !servesAgents(item)) return [];
  const name = at(item, "display_name") ?? at(item, "name");
  return [
    {
      // Google lists its models as resources.
      id: id.replace(/^models\/(?=gemini|gemma)/, ""),
      ...(typeof name === "string" && { name }),
      ...limits(item),
      ...abilities(item),
      ...thinkingLevels(item),
      ...prices(at(item, "pricing")),
      ...lifecycle(item),
    },
  ];
}

/** Undefined where the value is no list. */
function lists(value: unknown, word: string): boolean | undefined {
  return Array.isArray(value) ? value.includes(word) : undefined;
}

/** Undefined where the list does not say. */
function supports(item: unknown, ...capability: string[]): boolean | undefined {
  const value = at(item, "capabilities", ...capability);
  return flag(isRecord(value) ? value["supported"] : value);
}

function flag(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

function servesAgents(item: unknown): boolean {
  // The capabilities are asked only where there is no parameter list. A model about which neither
  // says anything stays, since only a plain false leaves it out.
  const callsTools = lists(at(item, "supported_parameters"), "tools") ?? supports(item, "function_calling");
  return callsTools !== false && at(item, "lifecycle") !== "retired";
}

function limits(item: unknown): Partial<ModelEntry> {
  // The order of the paths is their rank, and a dot goes one level deeper. Zeros, nulls and
  // strings are passed over: a `context_length` of 0 beside a `context_window` of 128000 gives
  // 128000.
  const first = (...paths: string[]) =>
    paths
      .map((path) => at(item, ...path.split(".")))
      .find((value): value is number => typeof value === "number" && value > 0);
  const contextWindow = first(
    "context_length",
    "context_window",
    "max_context_length",
    "max_input_tokens",
    "max_model_len",
  );
  const maxTokens = first(
    "top_provider.max_completion_tokens",
    "max_completion_tokens",
    "max_output_tokens",
    "max_tokens",
  );
  return { ...(contextWindow && { contextWindow }), ...(maxTokens && { maxTokens }) };
}

function abilities(item: unknown): Partial<ModelEntry> {
  // Here and below, false is an answer and ends the chain; only undefined asks the next source. A
  // parameter list without "reasoning" therefore settles the matter, whatever `supports_reasoning`
  // says.
  const readsImages =
    lists(at(item, "architecture", "input_modalities") ?? at(item, "input_modalities"), "image") ??
    flag(at(item, "supports_image_in")) ??
    supports(item, "image_input") ??
    supports(item, "vision");
  const reasoning =
    lists(at(item, "supported_parameters"), "reasoning") ??
    flag(at(item, "supports_reasoning")) ??
    supports(item, "thinking") ??
    supports(item, "reasoning");
  return {
    ...(readsImages !== undefined && { input: readsImages ? ["text", "image"] : ["text"] }),
    ...(reasoning !== undefined && { reasoning }),
  };
}

/** As Anthropic, OpenRouter and DeepSeek tell them, in this order. */
function thinkingLevels(item: unknown): Partial<ModelEntry> {
  if (supports(item, "thinking", "types", "adaptive")) {
    // A model that states only high effort gives ["high"] here, and its map then has null for
    // "low".
    const levels = THINKING_LEVELS.filter((level) => supports(item, "effort", level));
    const canStop = supports(item, "thinking", "types", "disabled");
    // Where the list is silent about stopping, efforts gets no second argument, which differs from
    // the null for a model that cannot stop.
    if (canStop === undefined) return efforts(levels);
    return efforts(levels, canStop ? "disabled" : null);
  }
  const routed = at(item, "reasoning");
  if (isRecord(routed)) {
    // Without a list of efforts, a model with a reasoning record is taken to know all levels.
    const levels = routed["supported_efforts"];
    return efforts(Array.isArray(levels) ? levels : THINKING_LEVELS, routed["mandatory"] === true ? null : "none");
  }
  const levels = at(item, "effort", "supported_levels");
  // An empty list says nothing about the levels, so no map is made from it.
  return Array.isArray(levels) && levels.length > 0 ? efforts(levels) : {};
}

/** A router lists dollars for one token; Together AI, under other names, for a million. */
function prices(pricing: unknown): Partial<ModelEntry> {
  // The rounding removes the noise of binary fractions, so "0.0000003" gives exactly 0.3. A
  // missing key gives NaN, which lets the cache prices below fall back to the input price.
  const perMillion = (key: string) => Number((Number(at(pricing, key)) * 1_000_000).toPrecision(10));
  const [input = Number.NaN, output = Number.NaN] =
    at(pricing, "prompt") === undefined
      ? [Number(at(pricing, "input")), Number(at(pricing, "output"))]
      : [perMillion("prompt"), perMillion("completion")];
  // Written as a negation because NaN fails every comparison: `input < 0` would let a missing
  // price through. It also turns away the -1 of a router without a fixed price.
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

function lifecycle(item: unknown): Partial<ModelEntry> {
  const line = at(item, "line");
  // With neither date the text is "undefined", which parses to NaN and fails the check below.
  const endsAt = Date.parse(String(at(item, "shutdown_date") ?? at(item, "expiration_date")));
  const deprecated = at(item, "lifecycle") === "deprecated" || typeof at(item, "deprecation") === "string";
  return {
    ...(typeof line === "string" && { line }),
    ...(endsAt > 0 && { endsAt }),
    ...(deprecated && { deprecated }),
  };
}
