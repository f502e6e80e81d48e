// What the two interfaces have in common.

import { type TSchema, Type } from "@sinclair/typebox";
import type { StopReason } from "../messages";
import type { ThinkingLevel } from "../thinking-levels";
import type { Model, ModelContext, RequestOptions } from "../types";
import type { SentMessage } from "./history";
import type { ReplyBuilder } from "./reply-builder";

export interface WireRequest extends Omit<ModelContext, "messages"> {
  model: Model;
  messages: readonly SentMessage[];
  level: ThinkingLevel;
  options: RequestOptions;
}

/** Takes the events of one reply. */
export interface WireReader {
  /** False for an event that does not have the interface's shape. */
  read(event: unknown): boolean;
  /** Undefined until the provider has said why the reply ends; "refused" when it would not answer. */
  stopReason(): Exclude<StopReason, "aborted" | "error" | "toolUse"> | "refused" | undefined;
  /** Whether nothing more will come. */
  isOver(): boolean;
}

export interface Wire {
  path: string;
  listPath: string;
  headers(apiKey: string | undefined): Record<string, string>;
  body(request: WireRequest): object;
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

/**
 * The most output tokens to ask for. Providers count the limit against the window, so a limit as large as the window
 * would refuse every request.
 */
export function outputLimit({ maxTokens, contextWindow }: Model): number {
  return maxTokens > contextWindow / 2 ? Math.ceil(contextWindow / 4) : maxTokens;
}

export function cacheMark({ cacheRetention }: RequestOptions): { cache_control?: { type: "ephemeral"; ttl?: "1h" } } {
  if (cacheRetention === "none") return {};
  return { cache_control: { type: "ephemeral", ...(cacheRetention === "long" && { ttl: "1h" }) } };
}

export function markLast<Item extends object>(items: readonly Item[], mark: object): Item[] {
  return items.map((item, index) => (index === items.length - 1 ? { ...item, ...mark } : item));
}
