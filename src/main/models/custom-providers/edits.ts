// Changes to models.json. Each touches only the fields it is about; their values have passed the request's schema.
import { thinkingWords } from "@tolvan-ai/ai";
import { setOwnValue } from "@tolvan-ai/base";
import { type CustomApi, type CustomModelEntry, THINKING_LEVELS, type ThinkingLevel } from "../../../shared/models";
import { requireWebUrl } from "./endpoint";
import { editModelsFile, findProvider, type OwnModel, requireProvider } from "./file";

export interface ProviderChange {
  readonly id: string;
  readonly api: CustomApi;
  readonly baseUrl: string;
  /** Null keeps the provider's list. */
  readonly models: readonly string[] | null;
}

/** To another server a provider takes no key that was written for the last one: it would count once a new one is gone. */
export function saveCustomProvider(path: string, { id, api, baseUrl, models }: ProviderChange, moves = false): void {
  requireWebUrl(baseUrl);
  editModelsFile(path, (data) => {
    const entry = { ...findProvider(data, id), api, baseUrl };
    if (moves) Reflect.deleteProperty(entry, "apiKey");
    const known = new Map(entry.models?.map((model) => [model.id, model]));
    if (models) entry.models = [...new Set(models)].map((modelId) => known.get(modelId) ?? { id: modelId });
    setOwnValue(data.providers, id, entry);
  });
}

export function removeCustomProvider(path: string, id: string): void {
  editModelsFile(path, (data) => {
    requireProvider(data, id);
    delete data.providers[id];
  });
}

/** Changes a custom provider's model; `originalId` null adds it. */
export function saveCustomModel(
  path: string,
  providerId: string,
  originalId: string | null,
  model: CustomModelEntry,
): void {
  editModelsFile(path, (data) => {
    const provider = requireProvider(data, providerId);
    const models = provider.models ?? [];
    const found = models.find(({ id }) => id === originalId);
    if (originalId !== null && !found) throw new Error(`${providerId} has no model ${originalId}.`);
    if (models.some((other) => other !== found && other.id === model.id)) {
      throw new Error(`${providerId} already has a model ${model.id}.`);
    }
    const entry = found ?? { id: model.id };
    fillEntry(entry, model);
    provider.models = found ? models : [...models, entry];
  });
}

export function removeCustomModel(path: string, providerId: string, modelId: string): void {
  editModelsFile(path, (data) => {
    const provider = requireProvider(data, providerId);
    if (!provider.models?.some(({ id }) => id === modelId)) throw new Error(`${providerId} has no model ${modelId}.`);
    provider.models = provider.models.filter(({ id }) => id !== modelId);
  });
}

function fillEntry(entry: OwnModel, model: CustomModelEntry): void {
  entry.id = model.id;
  setField(entry, "name", model.name?.trim() || null);
  setField(entry, "contextWindow", model.contextWindow);
  setField(entry, "maxTokens", model.maxTokens);
  setField(entry, "reasoning", model.reasoning || null);
  setField(entry, "input", model.image ? ["text", "image"] : null);
  setField(entry, "cost", model.cost && { ...entry.cost, ...model.cost });
  if (model.reasoning) entry.thinkingLevelMap = levelMap(entry.thinkingLevelMap ?? {}, model.thinkingLevels);
}

function setField<Field extends keyof OwnModel>(entry: OwnModel, field: Field, value: OwnModel[Field] | null) {
  if (value === null) delete entry[field];
  else entry[field] = value;
}

/** "xhigh" and "max" count only with a word of their own; the other levels count unless they are null. */
function levelMap(existing: Readonly<Record<string, unknown>>, picked: readonly ThinkingLevel[]) {
  // What the runtime reads is kept as it was written: a token budget stays a number.
  const words = new Map(Object.keys(thinkingWords(existing)).map((level) => [level, existing[level]]));
  for (const level of THINKING_LEVELS) {
    if (!picked.includes(level)) words.set(level, null);
    else if (level === "xhigh" || level === "max") words.set(level, words.get(level) ?? level);
    else if (words.get(level) === null) words.delete(level);
  }
  return Object.fromEntries(words);
}
