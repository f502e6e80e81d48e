import "./sentences";

export { resolveTypedKey } from "./credentials";
export { type Failure, failureOf, failureSentences, needsUser, presentable } from "./failure";
export { resolveFastModel } from "./fast-model";
export { DEFAULT_KORRIN_GATEWAY, korrinGateway, normalizeKorrinGatewayUrl } from "./korrin";
export type * from "./messages";
export { ModelRuntime, type ModelRuntimeOptions, type RefreshOptions, type RefreshResult } from "./model-runtime";
export { cacheRenewal } from "./prompt-cache";
export { ModelEntry, ProviderEntry, thinkingWords, usableAddress } from "./providers";
export { environmentProxy, fetchWithLookup, isDirect, proxiedFetch, proxyVariables } from "./proxy";
export { listRequest, type Outgoing, transportFor } from "./requests";
export { CredentialSynchronizationError } from "./sign-in";
export { fitThinkingLevel, getSupportedThinkingLevels } from "./thinking";
export { THINKING_LEVELS, type ThinkingLevel } from "./thinking-levels";
export type * from "./types";
export { emptyUsage, priceUsage } from "./usage";
export { uuidv7 } from "./uuid";
