// Adds up what one run of the agent used.
import type { AssistantMessage, Usage } from "@tolvan-ai/ai";
import type { RunModel, RunTokens, RunUsageRecord } from "../../shared/transcript";

const NO_TOKENS: RunTokens = {
  input: 0,
  cacheRead: 0,
  cacheWrite: 0,
  output: 0,
  total: 0,
  cost: 0,
  reasoning: null,
  costReported: true,
};

export class RunMeter {
  private startedAt: number | null = null;
  /** When the run's last known activity ended. */
  private lastAt: number | null = null;
  /** The one that was asked last comes last. */
  private readonly models = new Map<string, RunModel>();
  private tokens: RunTokens | null = NO_TOKENS;
  private modelMs: number | null = 0;
  private toolMs = 0;
  private firstTokenMs: number | null = null;

  /** Only the first call counts. */
  begin(at: number): void {
    this.startedAt ??= at;
  }

  answer(message: AssistantMessage, firstTokenMs: number | null): void {
    const { timestamp, durationMs } = message;
    this.begin(timestamp);
    if (this.models.size === 0) this.firstTokenMs = firstTokenMs;
    if (this.models.size === 0 || !marksStop(message)) this.countRequest(message);
    this.tokens &&= withTokens(this.tokens, message);
    this.modelMs = this.modelMs === null || durationMs === undefined ? null : this.modelMs + durationMs;
    this.lastAt = durationMs === undefined ? null : timestamp + durationMs;
  }

  /** A call that did not run has no duration. */
  tool(durationMs: number | undefined, at: number): void {
    this.toolMs += durationMs ?? 0;
    if (this.lastAt !== null) this.lastAt = Math.max(this.lastAt, at);
  }

  /** Without `endedAt` the run ended with its last activity. */
  usage(endedAt: number | null): RunUsageRecord {
    const { startedAt, tokens, modelMs, toolMs, firstTokenMs } = this;
    const end = endedAt ?? this.lastAt;
    const wallMs = end === null || startedAt === null ? null : Math.max(0, end - startedAt);
    return { wallMs, models: [...this.models.values()], tokens, modelMs, toolMs, firstTokenMs };
  }

  private countRequest({ provider, model, thinkingLevel }: AssistantMessage): void {
    const key = `${provider}\n${model}`;
    const requests = (this.models.get(key)?.requests ?? 0) + 1;
    this.models.delete(key);
    this.models.set(key, { provider, id: model, thinking: thinkingLevel ?? null, requests });
  }
}

/** The runtime ends a run that was stopped between two requests with a reply that no model was asked for. */
function marksStop({ stopReason, content, durationMs }: AssistantMessage): boolean {
  return stopReason === "aborted" && content.length === 0 && durationMs === 0;
}

function withTokens(sums: RunTokens, { usage, stopReason, content }: AssistantMessage): RunTokens | null {
  // A reply that failed or was stopped before it began used nothing; any other without tokens leaves the sum unknown.
  const neverBegan = content.length === 0 && (stopReason === "error" || stopReason === "aborted");
  if (!reportsTokens(usage)) return neverBegan ? sums : null;
  return {
    input: sums.input + usage.input,
    cacheRead: sums.cacheRead + usage.cacheRead,
    cacheWrite: sums.cacheWrite + usage.cacheWrite,
    output: sums.output + usage.output,
    total: sums.total + usage.totalTokens,
    cost: sums.cost + usage.cost.total,
    reasoning: usage.reasoning === undefined ? sums.reasoning : (sums.reasoning ?? 0) + usage.reasoning,
    costReported: sums.costReported && usage.cost.totalFromProvider === true,
  };
}

function reportsTokens(usage: Usage): boolean {
  return usage.totalTokens > 0 || usage.input + usage.output + usage.cacheRead + usage.cacheWrite > 0;
}
