// What a session has consumed. Costs are in dollars.

export type CacheWarmingState =
  | { readonly kind: "inactive"; readonly reason: string | null }
  | { readonly kind: "scheduled"; readonly at: number; readonly savings: number | null }
  | { readonly kind: "refreshing"; readonly savings: number | null };

export interface CacheWarming {
  readonly mode: "off" | "streaming" | "idle";
  readonly state: CacheWarmingState;
}

export interface SessionMeasure {
  readonly messages: {
    readonly total: number;
    readonly user: number;
    readonly assistant: number;
    readonly toolCalls: number;
  };
  readonly tokens: {
    readonly input: number;
    readonly cacheRead: number;
    readonly cacheWrite: number;
    readonly output: number;
  };
  /** By "provider/model", the most expensive first. */
  readonly costs: readonly { readonly model: string; readonly cost: number }[];
  /** What tools and summaries cost. */
  readonly toolsCost: number;
}

export interface SessionDetails extends SessionMeasure {
  readonly id: string;
  readonly title: string | null;
  readonly cwd: string;
  /** Null until the session is first saved. */
  readonly file: string | null;
  /** Null for a session that is not open. */
  readonly cacheWarming: CacheWarming | null;
}

export interface SessionUsage {
  readonly contextTokens: number | null;
  readonly contextWindow: number;
  /** The context size at which the session compacts by itself. */
  readonly compactAt: number | null;
  readonly cost: number;
  /** The share of the latest prompt that was read from the cache, in percent. */
  readonly cacheHits: number | null;
  readonly cacheWarming: CacheWarming;
}
