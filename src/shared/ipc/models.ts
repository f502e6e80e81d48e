// Models, signing in to their providers, and custom providers.
import { Type } from "@sinclair/typebox";
import { type CatalogRefresh, CUSTOM_APIS, MAX_CUSTOM_MODELS, type ModelView } from "../models";
import {
  between,
  Id,
  list,
  ModelRefSchema,
  oneOf,
  orNull,
  PlainName,
  request,
  SessionOrApp,
  ThinkingLevelSchema,
  text,
  whole,
  YesNo,
} from "../schema";

const CustomProviderId = PlainName;
/**
 * Shared by the saved list, a single entry and the removal, so an id accepted in one place is
 * accepted in the others.
 */
const CustomModelId = text(1, 300);
/**
 * Spread into both saving a provider and fetching its models, so models can be fetched from an
 * endpoint with the same fields before it is saved.
 */
const CustomEndpoint = { api: oneOf(CUSTOM_APIS), baseUrl: text(1, 2000) };
/** Null keeps, or uses, the stored key. */
const ApiKey = orNull(text(1, 10_000));
/**
 * Null leaves the number out; a given limit is whole and at least 1, so 0 cannot stand for
 * "unknown".
 */
const Tokens = orNull(whole(1, 100_000_000));
/**
 * Zero is allowed, as for a model that costs nothing.
 */
const Price = between(0, 1_000_000);
/**
 * The cost is null as a whole or has all four prices; a partly filled one does not fit.
 */
const CustomModelEntrySchema = Type.Object({
  id: CustomModelId,
  name: orNull(text(0, 200)),
  contextWindow: Tokens,
  maxTokens: Tokens,
  reasoning: YesNo,
  thinkingLevels: list(ThinkingLevelSchema, 7),
  image: YesNo,
  cost: orNull(Type.Object({ input: Price, output: Price, cacheRead: Price, cacheWrite: Price })),
});

/**
 * In "providers.saveCustomModel", `originalId` travels beside the model's own `id`, so an entry
 * whose id was edited can still be matched to its former one. "models.setThinking" takes a session
 * or the app, while "models.clearThinking" takes only the model.
 */
export const modelRequests = {
  "models.list": request({ sessionId: SessionOrApp }).answers<readonly ModelView[]>(),
  "models.refresh": request({ sessionId: SessionOrApp }).answers<CatalogRefresh>(),
  "models.reload": request({}),
  "models.setDefault": request({ model: ModelRefSchema }),
  "models.setThinking": request({ model: ModelRefSchema, level: ThinkingLevelSchema, sessionId: SessionOrApp }),
  "models.clearThinking": request({ model: ModelRefSchema }),

  "auth.signIn": request({ providerId: Id, method: oneOf(["oauth", "api_key"]) }).answers<{ signInId: string }>(),
  "auth.answer": request({ signInId: Id, fieldId: Id, value: text(0, 10_000) }),
  "auth.end": request({ signInId: Id }),
  "auth.signOut": request({ providerId: Id }),

  "providers.saveCustom": request({
    id: CustomProviderId,
    ...CustomEndpoint,
    apiKey: ApiKey,
    models: orNull(list(CustomModelId, MAX_CUSTOM_MODELS)),
  }),
  "providers.removeCustom": request({ id: CustomProviderId }),
  "providers.saveCustomModel": request({
    providerId: CustomProviderId,
    originalId: orNull(CustomModelId),
    model: CustomModelEntrySchema,
  }),
  "providers.removeCustomModel": request({ providerId: CustomProviderId, modelId: CustomModelId }),
  "providers.fetchModels": request({
    id: orNull(CustomProviderId),
    ...CustomEndpoint,
    apiKey: ApiKey,
  }).answers<readonly string[]>(),
};
