// models.json: the part of its shape that the desktop knows. Every other field stays as it is.

import { type Static, Type } from "@sinclair/typebox";
import { Value } from "@sinclair/typebox/value";
import { getSupportedThinkingLevels, ModelEntry, ProviderEntry, thinkingWords } from "@tolvan-ai/ai";
import {
  isRecord,
  ownValue,
  parseJson,
  readStoredTextSync,
  type Sentence,
  sentencesOf,
  UserError,
  writeFileAtomicSync,
} from "@tolvan-ai/base";
import { type CustomModelView, type CustomProvidersView, isWebUrl, type ModelCost } from "../../../shared/models";

/** Faults elsewhere in an entry are the agent's to tell, and no reason against an edit. */
const OwnModel = Type.Pick(ModelEntry, [
  "id",
  "name",
  "contextWindow",
  "maxTokens",
  "reasoning",
  "thinkingLevelMap",
  "input",
  "cost",
]);
const OwnProvider = Type.Composite([
  Type.Pick(ProviderEntry, ["api", "baseUrl"]),
  Type.Object({ models: Type.Optional(Type.Array(OwnModel)) }),
]);
const ModelsFile = Type.Object({
  providers: Type.Record(Type.String(), OwnProvider, { additionalProperties: false }),
});

export type OwnModel = Static<typeof OwnModel>;
type OwnProvider = Static<typeof OwnProvider>;
type ModelsFile = Static<typeof ModelsFile>;

function readModelsFile(path: string): { kind: "ok"; data: ModelsFile } | { kind: "unreadable"; fault: Sentence } {
  try {
    const text = readStoredTextSync(path);
    if (text === undefined) return { kind: "ok", data: { providers: {} } };
    const data = parseJson(text, path);
    if (Value.Check(ModelsFile, data)) return { kind: "ok", data };
    return { kind: "unreadable", fault: `${path} has no "providers" object.` };
  } catch (error) {
    const [fault = ""] = sentencesOf(error);
    return { kind: "unreadable", fault };
  }
}

export function editableFile(path: string): ModelsFile {
  const file = readModelsFile(path);
  if (file.kind === "unreadable") throw new UserError({ key: "failure.modelsNotPlain" }, file.fault);
  return file.data;
}

/** Edits models.json. It reads, changes and writes in one step, so that two edits never interleave. */
export function editModelsFile(path: string, edit: (data: ModelsFile) => void): void {
  const data = editableFile(path);
  edit(data);
  writeFileAtomicSync(path, `${JSON.stringify(data, null, 2)}\n`);
}

export function findProvider({ providers }: ModelsFile, id: string): OwnProvider | undefined {
  return ownValue(providers, id);
}

export function requireProvider(data: ModelsFile, id: string): OwnProvider {
  const entry = findProvider(data, id);
  if (!entry) throw new Error(`models.json has no provider ${id}.`);
  return entry;
}

/** Whether a provider or one of its models has a key written into it as a header, or also as such. */
export function holdsKey(entry: OwnProvider, alsoPlain: boolean): boolean {
  const headerNames = [entry, ...(entry.models ?? [])].flatMap((each) =>
    "headers" in each && isRecord(each.headers) ? Object.keys(each.headers) : [],
  );
  return (alsoPlain && "apiKey" in entry) || headerNames.some((name) => /auth|key|token|secret|cookie/i.test(name));
}

export function readCustomProviders(path: string, hasKey: (id: string) => boolean): CustomProvidersView {
  const file = readModelsFile(path);
  if (file.kind === "unreadable") return file;
  return {
    kind: "ok",
    providers: Object.entries(file.data.providers).map(([id, { api = null, baseUrl = null, models = [] }]) => ({
      id,
      api,
      baseUrl,
      models: models.map(modelOf),
      hasKey: hasKey(id),
      problems: baseUrl === null || isWebUrl(baseUrl) ? [] : ["bad-base-url"],
    })),
  };
}

function modelOf(entry: OwnModel): CustomModelView {
  const { id, name = null, contextWindow = null, maxTokens = null, reasoning = false } = entry;
  const thinkingLevelMap = thinkingWords(entry.thinkingLevelMap ?? {});
  return {
    id,
    name,
    contextWindow,
    maxTokens,
    reasoning,
    thinkingLevels: getSupportedThinkingLevels({ reasoning, thinkingLevelMap }),
    image: entry.input?.includes("image") ?? false,
    cost: costOf(entry.cost),
  };
}

/** A price that is written without its others counts; the runtime takes those as 0 too. */
function costOf(cost: OwnModel["cost"]): ModelCost | null {
  if (!cost) return null;
  const { input = 0, output = 0, cacheRead = 0, cacheWrite = 0 } = cost;
  return { input, output, cacheRead, cacheWrite };
}
