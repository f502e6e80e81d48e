// A model as a file, a list or an extension describes it: anything but the id may be missing.
import { type Static, Type } from "@sinclair/typebox";
import { Compat } from "../compat";
import type { Model } from "../types";

export const Headers = Type.Record(Type.String(), Type.String());
const Fields = Type.Record(Type.String(), Type.Unknown());
const price = Type.Number();

export const ModelEntry = Type.Object({
  id: Type.String(),
  ...Type.Partial(
    Type.Object({
      name: Type.String(),
      api: Type.String(),
      contextWindow: Type.Number(),
      maxTokens: Type.Number(),
      reasoning: Type.Boolean(),
      thinkingLevelMap: Fields,
      input: Type.Array(Type.Union([Type.Literal("text"), Type.Literal("image")])),
      cost: Type.Partial(Type.Object({ input: price, output: price, cacheRead: price, cacheWrite: price })),
      headers: Headers,
      compat: Compat,
      samplingParams: Fields,
      // Only lists say these.
      line: Type.String(),
      deprecated: Type.Boolean(),
      endsAt: Type.Number(),
    }),
  ).properties,
});
export type ModelEntry = Static<typeof ModelEntry>;

/**
 * Lays one list of model entries over another. `over`'s entries change those of the same id; its others go to the end.
 */
export function layEntries(under: readonly ModelEntry[], over: readonly ModelEntry[]): ModelEntry[] {
  const byId = new Map(under.map((entry) => [entry.id, entry]));
  for (const entry of over) {
    const below = byId.get(entry.id);
    const laid = { ...below, ...entry };
    for (const key of ["cost", "thinkingLevelMap", "compat"] as const) {
      if (below?.[key] && entry[key]) laid[key] = { ...below[key], ...entry[key] };
    }
    byId.set(entry.id, laid);
  }
  return [...byId.values()];
}

interface Host {
  id: string;
  api: string;
  baseUrl: string;
  compat: Compat;
}

export function toModel(entry: ModelEntry, host: Host): Model {
  const { thinkingLevelMap, samplingParams, headers } = entry;
  const compat = { ...host.compat, ...entry.compat };
  return {
    provider: host.id,
    id: entry.id,
    name: entry.name ?? entry.id,
    api: entry.api ?? host.api,
    baseUrl: host.baseUrl,
    reasoning: entry.reasoning ?? false,
    input: entry.input ?? ["text"],
    contextWindow: entry.contextWindow ?? 128_000,
    maxTokens: entry.maxTokens ?? 16_384,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, ...entry.cost },
    ...(thinkingLevelMap && { thinkingLevelMap: thinkingWords(thinkingLevelMap) }),
    ...(samplingParams && { samplingParams }),
    ...(headers && { headers }),
    ...(Object.keys(compat).length > 0 && { compat }),
  };
}

/** Reads an entry's `thinkingLevelMap`: for each level the provider's word or token budget, or null where it lacks. */
export function thinkingWords(map: Record<string, unknown>): Record<string, string | null> {
  const words = Object.entries(map).flatMap(([level, word]) => {
    if (typeof word === "number") return [[level, String(word)]];
    return typeof word === "string" || word === null ? [[level, word]] : [];
  });
  return Object.fromEntries(words);
}
