// What the interfaces have in common.

import { type TSchema, Type } from "@sinclair/typebox";
import type { AssistantMessage, StopReason } from "../messages";
import type { ThinkingLevel } from "../thinking-levels";
import type { Model, ModelContext, RequestOptions } from "../types";
import type { SentMessage } from "./history";
import type { ReplyBuilder } from "./reply-builder";

export interface WireRequest extends Omit<ModelContext, "messages"> {
  model: Model;
  messages: readonly SentMessage[];
  level: ThinkingLevel;
  options: RequestOptions;
  /** Set by `amend`: the provider has refused the thinking in these messages. */
  thinkingRefused?: true;
}

/** Takes the events of one reply. */
export interface WireReader {
  /** False for an event that does not have the interface's shape. */
  read(event: unknown): boolean;
  /** Undefined until the provider has said why the reply ends; "refused" when it would not answer. */
  stopReason(): Exclude<StopReason, "aborted" | "error" | "toolUse"> | "refused" | undefined;
  /** The provider's reason for a refusal, if it gave one. */
  explanation?: string | undefined;
  /** Whether nothing more will come. */
  isOver(): boolean;
}

export interface Encoded {
  body: object;
  headers?: Record<string, string>;
  /** What the reply is to remember of its request. */
  notes?: Partial<AssistantMessage>;
}

export interface Wire {
  path: string;
  listPath: string;
  headers(apiKey: string | undefined): Record<string, string>;
  encode(request: WireRequest): Encoded;
  /** The request to send in place of one that was refused with these words, where the interface knows a way out. */
  amend?(request: WireRequest, words: string): WireRequest | undefined;
  reader(builder: ReplyBuilder, model: Model): WireReader;
}

/** Makes a schema's field optional and nullable. Providers write null as readily as they leave a field out. */
export function maybe<Schema extends TSchema>(schema: Schema) {
  return Type.Optional(Type.Union([schema, Type.Null()]));
}

/** What the model's map says for the level: a budget of tokens, the provider's own word, or nothing. */
export function mappedThinking({ model, level }: WireRequest): { budget?: number; word?: string } {
  const mapped = model.thinkingLevelMap?.[level];
  if (!mapped) return {};
  return /^\d+$/.test(mapped) ? { budget: Number(mapped) } : { word: mapped };
}

/** The tokens that a level may think for, where a model takes a budget and its map names none. */
const THINKING_BUDGETS: Record<ThinkingLevel, number> = {
  off: 0,
  minimal: 1024,
  low: 2048,
  medium: 8192,
  high: 16_384,
  xhigh: 32_768,
  max: 65_536,
};

export function thinkingBudget(request: WireRequest): number {
  return mappedThinking(request).budget ?? THINKING_BUDGETS[request.level];
}

const CHARACTERS_PER_TOKEN = 4;
const IMAGE_TOKENS = 1500;
/** The part of the window that is left free for the error of an estimate. */
const MARGIN = 0.03;
/**
 * The limit shrinks in steps, since a thinking budget follows it and is part of the cache's key. With less room than one
 * step a refusal, and the compaction that follows it, serves better than a reply cut short.
 */
const STEP = 4096;

/** The most output tokens to ask for, thinking included. Many providers count them against the window. */
export function outputLimit(request: WireRequest): number {
  const { model, options } = request;
  const { maxTokens, contextWindow } = model;
  const asked = (options.maxTokens ?? Infinity) + thinkingBudget(request);
  // Some lists give the window as the limit, which would leave no room for a wrong estimate.
  const most = maxTokens > contextWindow / 2 ? contextWindow / 4 : maxTokens;
  // Of a counted context only the end is estimated. A part of a large window would be more than a compaction reserves.
  const margin = Math.min(contextWindow * MARGIN, options.contextTokens === undefined ? Infinity : STEP);
  const room = contextWindow - margin - (options.contextTokens ?? estimateTokens(request));
  return Math.ceil(Math.min(asked, most, Math.max(1, Math.floor(room / STEP)) * STEP));
}

function estimateTokens({ systemPrompt = "", tools = [], messages }: WireRequest): number {
  let characters = systemPrompt.length + JSON.stringify(tools).length;
  for (const { content } of messages) {
    for (const part of content) {
      if (part.type === "text") characters += part.text.length;
      else if (part.type === "thinking") characters += part.thinking.length;
      else if (part.type === "toolCall") characters += JSON.stringify(part.arguments).length;
      else characters += IMAGE_TOKENS * CHARACTERS_PER_TOKEN;
    }
  }
  return characters / CHARACTERS_PER_TOKEN;
}

export function bearer(apiKey: string | undefined): Record<string, string> {
  return apiKey ? { authorization: `Bearer ${apiKey}` } : {};
}

export function cacheMark({ cacheRetention }: RequestOptions): { cache_control?: { type: "ephemeral"; ttl?: "1h" } } {
  if (cacheRetention === "none") return {};
  return { cache_control: { type: "ephemeral", ...(cacheRetention === "long" && { ttl: "1h" }) } };
}

export function markLast<Item extends object>(items: readonly Item[], mark: object): Item[] {
  return items.map((item, index) => (index === items.length - 1 ? { ...item, ...mark } : item));
}
