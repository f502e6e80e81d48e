// Measures what a session has consumed.
import type { Usage } from "@tolvan-ai/ai";
import type { AgentSession, SessionEntry } from "@tolvan-ai/cli";
import type { CacheWarming, CacheWarmingState, SessionMeasure, SessionUsage } from "../../shared/session-details";

interface BilledUsage extends Usage {
  /** "provider/model"; null for what tools and summaries used. */
  readonly model: string | null;
}

/**
 * Finds the usage an entry carries and who is billed for it. Entries without usage, such as user
 * messages and labels, give undefined, and measureEntries skips them.
 */
function billed(entry: SessionEntry): BilledUsage | undefined {
  if (entry.type === "usage") return { ...entry.usage, model: `${entry.provider}/${entry.model}` };
  if (entry.type === "compaction" || entry.type === "branch_summary") {
    // Usage is optional here. Spreading a missing one would give an object without counts, and the
    // sums would turn into NaN.
    return entry.usage && { ...entry.usage, model: null };
  }
  if (entry.type !== "message") return undefined;
  const { message } = entry;
  if (message.role === "assistant") {
    // The model that really answered goes before the one that was asked for, so a routed request
    // is billed to its target.
    return { ...message.usage, model: `${message.provider}/${message.responseModel ?? message.model}` };
  }
  return message.role === "toolResult" && message.usage ? { ...message.usage, model: null } : undefined;
}

/**
 * Sums tokens over everything billed, but splits the costs: by model where there is one, and into
 * `toolsCost` where `billed` set the model to null.
 */
export function measureEntries(entries: readonly SessionEntry[]): SessionMeasure {
  const tokens = { input: 0, cacheRead: 0, cacheWrite: 0, output: 0 };
  const byModel = new Map<string, number>();
  let toolsCost = 0;
  for (const entry of entries) {
    const usage = billed(entry);
    if (!usage) continue;
    tokens.input += usage.input;
    tokens.cacheRead += usage.cacheRead;
    tokens.cacheWrite += usage.cacheWrite;
    tokens.output += usage.output;
    if (usage.model === null) toolsCost += usage.cost.total;
    else byModel.set(usage.model, (byModel.get(usage.model) ?? 0) + usage.cost.total);
  }
  // The dearest model comes first; models of equal cost stay in the order they were first billed.
  const costs = [...byModel].map(([model, cost]) => ({ model, cost })).sort((a, b) => b.cost - a.cost);
  return { messages: countMessages(entries), tokens, costs, toolsCost };
}

/**
 * Tool results count in the total without a count of their own, so the total can exceed user and
 * assistant messages together.
 */
function countMessages(entries: readonly SessionEntry[]): SessionMeasure["messages"] {
  const counts = { total: 0, user: 0, assistant: 0, toolCalls: 0 };
  for (const entry of entries) {
    if (entry.type !== "message") continue;
    const { message } = entry;
    // An imported file may hold system messages, which are no part of the conversation.
    const role: string = message.role;
    if (role !== "system") counts.total += 1;
    if (message.role === "user") counts.user += 1;
    if (message.role !== "assistant") continue;
    counts.assistant += 1;
    counts.toolCalls += message.content.filter((block) => block.type === "toolCall").length;
  }
  return counts;
}

/** The share of the latest reply's prompt that came from the cache, in percent; null where nothing is cached. */
export function latestCacheHits(entries: readonly SessionEntry[]): number | null {
  // Walks back from the end and stops at the first assistant message, even if that one has nothing
  // cached.
  for (let index = entries.length - 1; index >= 0; index--) {
    const entry = entries[index];
    if (entry?.type !== "message" || entry.message.role !== "assistant") continue;
    const { input, cacheRead, cacheWrite } = entry.message.usage;
    // `input` leaves out the cached tokens, so the prompt is the sum of all three: 100 new and 300
    // read give 75. The check also keeps a reply without usage from dividing 0 by 0.
    return cacheRead + cacheWrite > 0 ? (cacheRead / (input + cacheRead + cacheWrite)) * 100 : null;
  }
  return null;
}

/**
 * Reduces the status to one of three kinds. Whatever is neither refreshing nor scheduled with a
 * known time ends as inactive, a missing status included.
 */
export function cacheWarmingState({
  cacheWarmingStatus: status,
}: Pick<AgentSession, "cacheWarmingStatus">): CacheWarmingState {
  // The expected savings count only where the decision says the economics are available; otherwise
  // they are null, meaning unknown, not 0.
  const savings = status?.decision?.economicsAvailable ? status.decision.expectedSavings : null;
  if (status?.state === "refreshing") return { kind: "refreshing", savings };
  if (status?.state === "scheduled" && status.nextWarmAt !== undefined) {
    return { kind: "scheduled", at: status.nextWarmAt, savings };
  }
  return { kind: "inactive", reason: status?.reason ?? null };
}

export function cacheWarming(session: AgentSession): CacheWarming {
  return { mode: session.settingsManager.getCacheWarmingMode(), state: cacheWarmingState(session) };
}

/**
 * Gathers the figures of an open session; null while it has no model, since the compaction
 * settings are asked for by model.
 */
export function sessionUsage(session: AgentSession): SessionUsage | null {
  if (!session.model) return null;
  const context = session.getContextUsage();
  // A window of 0 stands for an unknown size and leaves `compactAt` null below. With a window of
  // 200000 and 1000 reserved tokens it would be 199000.
  const contextWindow = context?.contextWindow ?? 0;
  const compaction = session.settingsManager.getCompactionSettings(session.model);
  return {
    contextTokens: context?.tokens ?? null,
    contextWindow,
    compactAt: compaction.enabled && contextWindow > 0 ? contextWindow - compaction.reserveTokens : null,
    cost: session.getSessionStats().cost,
    cacheHits: session.sessionManager.readBranch(latestCacheHits),
    cacheWarming: cacheWarming(session),
  };
}
