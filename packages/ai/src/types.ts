// Models, providers, requests and sign-ins as callers see them.

import type { InWords, Sentence } from "@tolvan-ai/base";
import type { Compat } from "./compat";
import type { AssistantMessage, AssistantMessageEvent, Message } from "./messages";
import type { ThinkingLevel } from "./thinking-levels";

export interface Model {
  provider: string;
  id: string;
  name: string;
  api: string;
  baseUrl: string;
  reasoning: boolean;
  input: ("text" | "image")[];
  contextWindow: number;
  maxTokens: number;
  /** Dollars per million tokens. */
  cost: { input: number; output: number; cacheRead: number; cacheWrite: number };
  /** The provider's word for a level, or a number of tokens; null where the model lacks the level. */
  thinkingLevelMap?: Partial<Record<ThinkingLevel, string | null>>;
  samplingParams?: Record<string, unknown>;
  compat?: Compat;
  headers?: Record<string, string>;
}

export interface Provider {
  id: string;
  name: string;
  baseUrl?: string;
  headers?: Record<string, string>;
  registeredByExtension: boolean;
  auth: {
    oauth?: { name: Sentence; isSubscription?: boolean };
    /** With `login` the key can be typed in a sign-in; without, it comes from the surroundings. */
    apiKey?: { name: Sentence; login?: unknown };
  };
}

export interface ProviderAuthStatus {
  configured: boolean;
  source?: "runtime" | "stored" | "models-json" | "environment";
  /** For a key from the environment: the names of the variables. */
  label?: string;
}

export interface ProviderAuth {
  apiKey?: string;
  headers?: Record<string, string>;
}

export interface OAuthTokens {
  access: string;
  refresh: string;
  expires: number;
}

export interface LoginOptions {
  getDeviceId(): string;
  /** Shows a typed key to its provider first, and stores none that is refused. */
  checkKey?: boolean;
}

export interface OAuthDefinition {
  name: Sentence;
  isSubscription?: boolean;
  login(callbacks: LoginCallbacks, options: LoginOptions | undefined): Promise<OAuthTokens>;
  refresh(stored: OAuthTokens): Promise<OAuthTokens>;
}

export interface ProviderDefinition {
  id: string;
  name: string;
  api?: string;
  baseUrl?: string;
  headers?: Record<string, string>;
  apiKey?: string;
  auth?: { oauth?: OAuthDefinition; apiKey?: { name: Sentence } };
  /** A function is asked at each refresh over the network and after a sign-in. */
  models: Partial<Model>[] | ((signal: AbortSignal) => Promise<Partial<Model>[]>);
}

export interface ToolDeclaration {
  name: string;
  description: string;
  parameters: object;
}

export interface ModelContext {
  systemPrompt?: string | undefined;
  /** Need not be well-formed: unanswered calls, stray results and empty or failed replies are repaired. */
  messages: readonly Message[];
  tools?: readonly ToolDeclaration[] | undefined;
}

/** What the user's settings say about requests; `SettingsManager.getRequestSettings` gives it. */
export interface RequestSettings {
  proxy?: string | undefined;
  /** 0 for none. */
  idleTimeoutMs?: number | undefined;
  blockImages?: boolean | undefined;
  /** Name the application to providers that keep a list of them. */
  attribution?: boolean | undefined;
}

export interface RequestOptions extends RequestSettings {
  signal?: AbortSignal | undefined;
  cacheRetention?: "none" | "short" | "long" | undefined;
  sessionId?: string | undefined;
  thinkingLevel?: ThinkingLevel | undefined;
  /** For the answer; room for thinking is added. */
  maxTokens?: number | undefined;
  /** How many tokens the context holds, where the caller knows it from the last reply; else it is estimated. */
  contextTokens?: number | undefined;
  /** Ids in use outside the context; a call that arrives with one gets a new id, as does one used in the context. */
  isToolCallIdTaken?: ((id: string) => boolean) | undefined;
}

export type ReplyStream = AsyncIterable<AssistantMessageEvent> & { result(): Promise<AssistantMessage> };

export interface LoginCallbacks {
  signal: AbortSignal;
  prompt(question: LoginQuestion): Promise<string>;
  notify(notice: LoginNotice): void;
  /** In the interface's language, as all texts of a question and a notice are. */
  inWords: InWords;
}

/** A question's `signal` fires when its answer is no longer waited for. A "select" is answered with an option's id. */
export type LoginQuestion =
  | { type: "text" | "secret" | "manual_code"; message: string; placeholder?: string; signal?: AbortSignal }
  | {
      type: "select";
      message: string;
      options: { id: string; label: string; description?: string }[];
      signal?: AbortSignal;
    };

export type LoginNotice =
  | { type: "info"; message: string; links?: { url: string; label?: string }[] }
  | { type: "auth_url"; url: string; instructions?: string }
  | { type: "device_code"; userCode: string; verificationUri: string; expiresInSeconds?: number }
  | { type: "progress"; message: string };
