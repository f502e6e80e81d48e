// models.json, which the user writes, and the cache of what providers listed.
import { type Static, Type } from "@sinclair/typebox";
import { Value, ValuePointer } from "@sinclair/typebox/value";
import {
  errorMessage,
  isRecord,
  readJsonObject,
  setOwnValue,
  updateJsonFile,
  writeFileAtomicSync,
} from "@tolvan-ai/base";
import { Compat } from "../compat";
import { Headers, ModelEntry } from "./model-entry";

export const ProviderEntry = Type.Partial(
  Type.Object({
    name: Type.String(),
    api: Type.String(),
    baseUrl: Type.String(),
    apiKey: Type.String(),
    headers: Headers,
    compat: Compat,
    models: Type.Array(ModelEntry),
  }),
);
export type ProviderEntry = Static<typeof ProviderEntry>;

export interface ModelsFile {
  providers: Map<string, ProviderEntry>;
  problems: string[];
}

/** Reads the user's own providers and models. A faulty entry costs only its own provider. */
export function readModelsFile(path: string): ModelsFile {
  const file: ModelsFile = { providers: new Map(), problems: [] };
  try {
    const { providers = {} } = readJsonObject(path);
    if (!isRecord(providers)) throw new Error(`${path} has no "providers" object.`);
    for (const [id, entry] of Object.entries(providers)) {
      for (const fault of takeCompatFaults(entry)) file.problems.push(`${path}: provider "${id}": ${fault}`);
      if (Value.Check(ProviderEntry, entry)) file.providers.set(id, entry);
      else file.problems.push(`${path}: provider "${id}" is left out: ${describeFault(entry)}.`);
    }
  } catch (error) {
    file.problems.push(errorMessage(error));
  }
  return file;
}

/** A detail of a wrong type costs only itself. */
function takeCompatFaults(entry: unknown): string[] {
  const faults = [...Value.Errors(ProviderEntry, entry)].filter((fault) => /\/compat\/[^/]+$/.test(fault.path));
  return [...new Map(faults.map((fault) => [fault.path, fault.message])).entries()].map(([place, message]) => {
    ValuePointer.Delete(entry, place);
    return `${place} is left out: ${message.toLowerCase()}.`;
  });
}

function describeFault(entry: unknown): string {
  const fault = Value.Errors(ProviderEntry, entry).First();
  return `${fault?.message.toLowerCase()} at ${fault?.path || "/"}`;
}

const Catalog = Type.Object({ address: Type.String(), models: Type.Array(ModelEntry) });
/** What a provider listed; it counts only while the provider has the address that it was asked at. */
export type Catalog = Static<typeof Catalog>;

/** A cache that cannot be read is an empty one: the next refresh fills it again. */
function readCache(path: string): Record<string, unknown> | undefined {
  try {
    return readJsonObject(path);
  } catch {
    return undefined;
  }
}

/** Reads the stored model catalogs. Unchecked, since most of it belongs to providers that nobody asks about. */
export function readCatalogs(path: string): Map<string, unknown> {
  return new Map(Object.entries(readCache(path) ?? {}));
}

export function checkCatalog(value: unknown): Catalog | undefined {
  return Value.Check(Catalog, value) ? value : undefined;
}

export async function storeCatalog(path: string, providerId: string, catalog: Catalog): Promise<void> {
  if (!readCache(path)) writeFileAtomicSync(path, "{}\n");
  await updateJsonFile(path, (cache) => setOwnValue(cache, providerId, catalog));
}
