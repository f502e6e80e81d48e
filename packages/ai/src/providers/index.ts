// Puts the providers together: built-in ones, then what extensions registered, with models.json laid over both.

import { errorMessage } from "@tolvan-ai/base";
import { korrinGateway } from "../korrin";
import { isNearby } from "../proxy";
import type { Model, OAuthDefinition, Provider, ProviderDefinition } from "../types";
import { BUILT_IN_PROVIDERS, type BuiltInProvider, isChatModel, korrinProvider } from "./built-in";
import { checkCatalog, type ProviderEntry } from "./files";
import { claudeThinking, KNOWN_MODELS, type KnownModels, lineFacts, withUsualFirst } from "./known-models";
import { layEntries, type ModelEntry, toModel } from "./model-entry";

export { type ModelsFile, ProviderEntry, readCatalogs, readModelsFile, storeCatalog } from "./files";
export { efforts } from "./known-models";
export { ModelEntry, thinkingWords } from "./model-entry";

export { withPrices } from "./prices";

export interface ProviderSources {
  file: ReadonlyMap<string, ProviderEntry>;
  registered: readonly ProviderDefinition[];
  catalogs: ReadonlyMap<string, unknown>;
  /** Where a provider's stored key was found to hold. */
  keyAddress(id: string): string | undefined;
  /** For sign-ins with an account. */
  proxy(): string | undefined;
}

export interface ProviderRecord {
  provider: Provider;
  api: string;
  /** Empty when the provider has no usable one. */
  address: string;
  /** Where else a key for it may hold. */
  elsewhere: readonly string[];
  variables: readonly string[];
  /** The key as models.json or the definition gives it: it may name a variable or a command. */
  configuredKey: string | undefined;
  /** Served also without credentials, as the user's own model server is. */
  keyOptional: boolean;
  oauth: OAuthDefinition | undefined;
  /** Where a refresh over the network gets the models; nowhere when they are a fixed list. */
  lister: "endpoint" | ((signal: AbortSignal) => Promise<Partial<Model>[]>) | undefined;
  /** Its models are only those that we know of, since its list has not been read yet. */
  isUnlisted(): boolean;
  /** Worked out at the first call: most providers are never asked. */
  models(): Model[];
}

interface Layers {
  id: string;
  builtIn: BuiltInProvider | undefined;
  definition: ProviderDefinition | undefined;
  entry: ProviderEntry | undefined;
  catalog: unknown;
  keyAddress: string | undefined;
}

const DEFAULT_API = "openai-completions";

export function composeProviders(sources: ProviderSources): {
  records: Map<string, ProviderRecord>;
  problems: string[];
} {
  const problems: string[] = [];
  const builtIns = new Map(BUILT_IN_PROVIDERS.map((builtIn) => [builtIn.id, builtIn]));
  try {
    const gateway = korrinGateway();
    if (gateway) builtIns.set("korrin", korrinProvider(gateway));
  } catch (error) {
    problems.push(errorMessage(error));
  }
  const definitions = new Map(sources.registered.map((definition) => [definition.id, definition]));
  const records = new Map<string, ProviderRecord>();
  for (const id of new Set([...builtIns.keys(), ...definitions.keys(), ...sources.file.keys()])) {
    const record = compose(
      {
        id,
        builtIn: builtIns.get(id),
        definition: definitions.get(id),
        entry: sources.file.get(id),
        catalog: sources.catalogs.get(id),
        keyAddress: sources.keyAddress(id),
      },
      sources.proxy,
    );
    if (!record.address) problems.push(`Provider "${id}" has no http or https baseUrl, so its models are left out.`);
    records.set(id, record);
  }
  return { records, problems };
}

function compose(layers: Layers, proxy: ProviderSources["proxy"]): ProviderRecord {
  const { id, builtIn, definition, entry, keyAddress } = layers;
  const name = entry?.name ?? definition?.name ?? builtIn?.name ?? id;
  const api = entry?.api ?? definition?.api ?? builtIn?.api ?? DEFAULT_API;
  const chosen = entry?.baseUrl ?? definition?.baseUrl;
  const regions = chosen || !builtIn?.elsewhere ? [] : [builtIn.baseUrl, ...builtIn.elsewhere];
  const address = usableAddress(chosen ?? regions.find((region) => region === keyAddress) ?? builtIn?.baseUrl);
  const headers = { ...definition?.headers, ...entry?.headers };
  const host = { id, api, baseUrl: address, compat: { ...builtIn?.compat, ...entry?.compat } };
  const oauth = definition ? definition.auth?.oauth : builtIn?.account?.({ address, proxy });
  let models: Model[] | undefined;
  return {
    provider: {
      id,
      name,
      ...(address && { baseUrl: address }),
      ...(Object.keys(headers).length > 0 && { headers }),
      registeredByExtension: definition !== undefined,
      auth: signInMethods(name, definition, oauth),
    },
    api,
    address,
    elsewhere: regions.filter((region) => region !== address),
    variables: builtIn?.variables ?? [],
    configuredKey: entry?.apiKey ?? definition?.apiKey,
    keyOptional:
      !builtIn && wantsNoCredentials(definition) && entry?.apiKey === undefined && isNearby(URL.parse(address)),
    oauth,
    lister: address ? listerOf(layers) : undefined,
    isUnlisted: () => builtIn !== undefined && !definition && listedModels(layers, address) === undefined,
    models() {
      models ??= address ? modelEntries(layers, address, api).map((model) => toModel(model, host)) : [];
      return models;
    },
  };
}

/** As requests use it; empty for none. Without a user name and password: addresses reach events, reports and the cache. */
export function usableAddress(baseUrl: string | undefined): string {
  const url = URL.parse(baseUrl ?? "");
  return url && /^https?:$/.test(url.protocol) ? url.origin + url.pathname.replace(/\/+$/, "") + url.search : "";
}

/** A definition says so by an `auth` that names no way to sign in. */
function wantsNoCredentials(definition: ProviderDefinition | undefined): boolean {
  const { auth, apiKey } = definition ?? { auth: {} };
  return auth !== undefined && Object.keys(auth).length === 0 && apiKey === undefined;
}

function signInMethods(
  name: string,
  definition: ProviderDefinition | undefined,
  oauth: OAuthDefinition | undefined,
): Provider["auth"] {
  const { apiKey } = definition?.auth ?? { apiKey: { name: { key: "signIn.keyOf", values: { name } } as const } };
  return {
    ...(oauth && { oauth: { name: oauth.name, isSubscription: oauth.isSubscription === true } }),
    ...(apiKey && { apiKey: { name: apiKey.name, login: true } }),
  };
}

function listerOf({ builtIn, definition, entry }: Layers): ProviderRecord["lister"] {
  if (definition) return typeof definition.models === "function" ? definition.models : undefined;
  return builtIn || !entry?.models ? "endpoint" : undefined;
}

export function withIds(models: readonly Partial<Model>[]): ModelEntry[] {
  return models.flatMap(({ id, ...facts }) => (id ? [{ id, ...facts }] : []));
}

function listedModels(layers: Layers, address: string): ModelEntry[] | undefined {
  const catalog = listerOf(layers) && checkCatalog(layers.catalog);
  if (catalog?.address !== address) return undefined;
  return catalog.models.filter(({ endsAt = Infinity }) => endsAt > Date.now());
}

function modelEntries(layers: Layers, address: string, api: string): ModelEntry[] {
  const { id, builtIn, definition, entry } = layers;
  const listed = listedModels(layers, address);
  const own = entry?.models ?? [];
  const known = builtIn && !definition && KNOWN_MODELS[id];
  if (known) return builtInEntries(known, listed, own);
  const entries = layEntries(Array.isArray(definition?.models) ? withIds(definition.models) : (listed ?? []), own);
  const claudes = entries.map((model) =>
    (model.api ?? api) === "anthropic-messages" ? claudeThinking(model.id) : model,
  );
  return layEntries(claudes, entries);
}

/** From below: what a model's line can do, what is known of the model, what the list says, what the user says. */
function builtInEntries(known: KnownModels, listed: ModelEntry[] | undefined, own: ModelEntry[]): ModelEntry[] {
  const served = layEntries(listed?.filter(({ id }) => isChatModel(id)) ?? known.starters, own);
  const lines = served.map(({ id }) => lineFacts(known.lines, id));
  const starters = known.starters.filter((starter) => served.some(({ id }) => id === starter.id));
  return withUsualFirst(known, [starters, served].reduce(layEntries, lines));
}
