// Models, their providers and sign-ins, as windows know them.
import { THINKING_LEVELS, type ThinkingLevel } from "@tolvan-ai/ai/thinking-levels";
import { isThisComputer, type Sentence } from "@tolvan-ai/base/portable";

export { THINKING_LEVELS, type ThinkingLevel };

export const CACHE_WARMING = ["off", "streaming", "idle"] as const;
export const CUSTOM_APIS = ["openai-completions", "anthropic-messages"] as const;

export type CacheWarmingMode = (typeof CACHE_WARMING)[number];
export type CustomApi = (typeof CUSTOM_APIS)[number];

export interface ModelRef {
  readonly provider: string;
  readonly id: string;
}

export function modelKey({ provider, id }: ModelRef): string {
  return `${provider}/${id}`;
}

export interface ModelView extends ModelRef {
  readonly providerName: string;
  readonly name: string;
  readonly contextWindow: number;
  /** Dollars per million tokens; null for a model that costs nothing. */
  readonly price: { readonly input: number; readonly output: number } | null;
  readonly thinkingLevels: readonly ThinkingLevel[];
  /** Whether it reads images. */
  readonly image: boolean;
}

export interface ModelDefaults {
  readonly model: ModelRef | null;
  readonly thinking: ThinkingLevel | null;
  /** By `modelKey`; a model's own level goes before `thinking`. */
  readonly modelThinking: Readonly<Record<string, ThinkingLevel>>;
  readonly cacheWarming: CacheWarmingMode;
}

/** Where a provider's credentials come from. */
export type ProviderStatus =
  | { readonly kind: "none" | "stored-key" | "models-json" }
  /** A server on this computer or network, whose models are offered although it has no key. */
  | { readonly kind: "keyless" }
  | { readonly kind: "signed-in"; readonly subscription: boolean }
  | { readonly kind: "environment"; readonly label: string | null };

export interface ProviderView {
  readonly id: string;
  readonly name: string;
  readonly account: { readonly name: Sentence; readonly subscription: boolean } | null;
  /** "ambient": the key is set up outside the application. */
  readonly apiKey: { readonly kind: "login" | "ambient"; readonly name: Sentence } | null;
  readonly status: ProviderStatus;
  /** Whether the warning about usage beyond the subscription applies. */
  readonly extraUsage: boolean;
}

export interface ModelCatalogSnapshot {
  readonly providers: readonly ProviderView[];
  /** Those of the providers with credentials. */
  readonly models: readonly ModelView[];
  readonly defaults: ModelDefaults;
  readonly custom: CustomProvidersView;
  readonly error: string | null;
}

export type CatalogRefresh =
  { readonly kind: "done" | "timed-out" } | { readonly kind: "failed"; readonly providers: readonly string[] };

/** Dollars per million tokens. */
export interface ModelCost {
  readonly input: number;
  readonly output: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
}

/** A model's entry in models.json; null where the entry says nothing. */
export interface CustomModelView {
  readonly id: string;
  readonly name: string | null;
  readonly contextWindow: number | null;
  readonly maxTokens: number | null;
  readonly reasoning: boolean;
  readonly thinkingLevels: readonly ThinkingLevel[];
  readonly image: boolean;
  readonly cost: ModelCost | null;
}

/** What is saved is what is shown. */
export type CustomModelEntry = CustomModelView;

export interface CustomProviderView {
  readonly id: string;
  readonly api: string | null;
  readonly baseUrl: string | null;
  readonly models: readonly CustomModelView[];
  /** Whether it has credentials from any source. */
  readonly hasKey: boolean;
  readonly problems: readonly "bad-base-url"[];
}

export type CustomProvidersView =
  | { readonly kind: "ok"; readonly providers: readonly CustomProviderView[] }
  | { readonly kind: "unreadable"; readonly fault: Sentence };

/** Of one custom provider. */
export const MAX_CUSTOM_MODELS = 2000;

export function isWebUrl(value: string): boolean {
  return URL.canParse(value) && /^https?:$/.test(new URL(value).protocol);
}

/**
 * Whether a key that was given for the one address may go to the other: on the same server, or on this computer. With
 * one that was mistyped, as without its "https://", it never went anywhere.
 */
export function keepsKey(from: string, to: string): boolean {
  if (!isWebUrl(from) || [from, to].every(isThisComputer)) return true;
  return isWebUrl(to) && new URL(from).origin === new URL(to).origin;
}
