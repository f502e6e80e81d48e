// What is known of how long providers keep a prompt in their cache.
import type { ThinkingLevel } from "./thinking-levels";
import type { Model } from "./types";

export interface CacheRenewal {
  /** From the start of the last request that read or wrote it. */
  lifetimeMs: number;
  /** The output limit of a request that is sent only to renew the cache; absent where it must stay as it was. */
  maxTokens?: number;
}

const MARKED_LIFETIME_MS = 300_000;

export function needsCacheMarks({ id, compat }: Model): boolean {
  return compat?.cacheMarksFor !== undefined && id.startsWith(compat.cacheMarksFor);
}

/**
 * Tells how a model's prompt cache is kept alive. Undefined where repeating a request is not known to help: providers
 * that cache by themselves promise no lifetime.
 */
export function cacheRenewal(model: Model, level: ThinkingLevel): CacheRenewal | undefined {
  const isDirect = model.api === "anthropic-messages";
  if (!isDirect && !needsCacheMarks(model)) return undefined;
  if (level === "off") return { lifetimeMs: MARKED_LIFETIME_MS, maxTokens: 1 };
  // The thinking budget follows the limit and is part of the cache's key, so such a reply can only be broken off.
  // A router tells the cost at a reply's end, and then would never tell it.
  return isDirect ? { lifetimeMs: MARKED_LIFETIME_MS } : undefined;
}
