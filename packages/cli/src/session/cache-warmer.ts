// Repeats a session's last request shortly before the provider forgets it, so that the next one is read from the cache.
import { isDeepStrictEqual } from "node:util";
import { type AssistantMessage, cacheRenewal, type Model, type ModelRuntime, type Usage } from "@tolvan-ai/ai";
import { errorMessage } from "@tolvan-ai/base";
import type { CacheWarmingStatus } from "../api/records";
import type { ModelRequest } from "../conversation";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";

interface CacheWarmerOptions {
  readonly sessionManager: SessionManager;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  isRunning(): boolean;
  /** Whether the session's next request would still go to this model, at this thinking level. */
  isCurrent(request: ModelRequest): boolean;
  onChange(): void;
}

interface CachedPrompt {
  readonly request: ModelRequest;
  readonly usage: Usage;
  readonly repliedAt: number;
  renewedAt: number;
  /** Dollars, for all its warm-ups so far. */
  spent: number;
  /** Why it is not warmed again. */
  givenUp?: string;
}

/** A warm-up starts this long before the cache expires, and may take as long. */
const LEAD_MS = 30_000;
const IDLE_LIMIT_MS = 30 * 60_000;
/** A run is sure to ask again; a user who has their answer may not. */
const CHANCE_OF_RETURN = 0.5;

/** In dollars: what finding the cache is worth, less all that keeping it will have cost after one more warm-up. */
function expectedSavings({ cost }: Model, { usage, spent }: CachedPrompt, chance: number): number {
  const cached = usage.cacheRead + usage.cacheWrite;
  const miss = cached * (Math.max(cost.cacheWrite, cost.input) - cost.cacheRead);
  const warmUp = cached * cost.cacheRead + usage.input * cost.input + cost.output;
  return (chance * miss - warmUp) / 1_000_000 - spent;
}

function inactive(reason?: string): CacheWarmingStatus {
  return { state: "inactive", ...(reason && { reason }) };
}

export class CacheWarmer {
  private prompt: CachedPrompt | undefined;
  private lastStatus: CacheWarmingStatus | undefined;
  private timer: NodeJS.Timeout | undefined;
  private warmUp: AbortController | undefined;
  private disposed = false;

  constructor(private readonly options: CacheWarmerOptions) {}

  /** Absent while warming is off. */
  get status(): CacheWarmingStatus | undefined {
    return this.lastStatus;
  }

  keep(request: ModelRequest, { usage, timestamp, stopReason }: AssistantMessage): void {
    if (stopReason === "error" || this.disposed) return;
    this.prompt = { request, usage, repliedAt: Date.now(), renewedAt: timestamp, spent: 0 };
    this.update();
  }

  /** The next request will not begin as the last one did, or is on its way. */
  forget(): void {
    this.prompt = undefined;
    this.update();
  }

  dispose(): void {
    this.disposed = true;
    this.warmUp?.abort();
    this.forget();
  }

  /** Decides anew; to be called when anything that the decision rests on has changed. */
  update(): void {
    clearTimeout(this.timer);
    const plan = this.plan();
    const { nextWarmAt, decision } = plan ?? {};
    const prompt = this.prompt;
    if (prompt && nextWarmAt !== undefined && !this.warmUp) {
      if (nextWarmAt <= Date.now()) void this.warm(prompt);
      else this.timer = setTimeout(() => this.update(), nextWarmAt - Date.now()).unref();
    }
    const status: typeof plan = this.warmUp && decision ? { state: "refreshing", decision } : plan;
    if (isDeepStrictEqual(status, this.lastStatus)) return;
    this.lastStatus = status;
    if (!this.disposed) this.options.onChange();
  }

  private plan(): CacheWarmingStatus | undefined {
    const mode = this.options.settingsManager.getCacheWarmingMode();
    if (mode === "off") return undefined;
    const prompt = this.prompt;
    const isRunning = this.options.isRunning();
    if (!prompt || !this.options.isCurrent(prompt.request) || (mode === "streaming" && !isRunning)) return inactive();
    const { model, thinkingLevel } = prompt.request;
    const renewal = cacheRenewal(model, thinkingLevel);
    if (!renewal) return inactive("This model's cache cannot be kept warm.");
    if (prompt.givenUp) return inactive(prompt.givenUp);
    const expiresAt = prompt.renewedAt + renewal.lifetimeMs;
    const nextWarmAt = expiresAt - LEAD_MS;
    if (!isRunning && nextWarmAt > prompt.repliedAt + IDLE_LIMIT_MS) return inactive("Stopped after 30 idle minutes.");
    const savings = expectedSavings(model, prompt, isRunning ? 1 : CHANCE_OF_RETURN);
    if (savings <= 0) return inactive("It would not save more than it costs.");
    // After the computer has slept, a warm-up would pay for the whole prompt.
    if (Date.now() >= expiresAt) return inactive("The cache has expired.");
    return { state: "scheduled", nextWarmAt, decision: { economicsAvailable: true, expectedSavings: savings } };
  }

  private async warm(prompt: CachedPrompt): Promise<void> {
    const stop = new AbortController();
    const limit = setTimeout(() => stop.abort(), LEAD_MS).unref();
    this.warmUp = stop;
    try {
      const { usage, provider, model, timestamp } = await this.repeat(prompt.request, stop);
      if (this.disposed) return;
      prompt.renewedAt = timestamp;
      prompt.spent += usage.cost.total;
      if (usage.totalTokens === 0) prompt.givenUp = "The last refresh failed.";
      else if (usage.cacheRead <= usage.cacheWrite) prompt.givenUp = "The last refresh missed the cache.";
      if (usage.totalTokens > 0) this.options.sessionManager.append({ type: "usage", provider, model, usage });
    } catch (error) {
      prompt.givenUp = `The last refresh failed: ${errorMessage(error)}`;
    } finally {
      clearTimeout(limit);
      this.warmUp = undefined;
      this.update();
    }
  }

  private async repeat(
    { model, context, thinkingLevel }: ModelRequest,
    stop: AbortController,
  ): Promise<AssistantMessage> {
    const { modelRuntime, settingsManager, sessionManager } = this.options;
    const maxTokens = cacheRenewal(model, thinkingLevel)?.maxTokens;
    const stream = modelRuntime.stream(model, context, {
      ...settingsManager.getRequestSettings(),
      signal: stop.signal,
      sessionId: sessionManager.getSessionId(),
      thinkingLevel,
      maxTokens,
    });
    // With the first piece of a reply the prompt has been read; the rest would only cost.
    for await (const _event of stream) if (maxTokens === undefined) stop.abort();
    return stream.result();
  }
}
