// Tells of costs that the conversation itself does not show: a prompt that missed the provider's cache, a compaction.
import type { Usage } from "@tolvan-ai/ai";
import type { SessionEntry } from "@tolvan-ai/cli";
import { CENTS, FINE } from "../../shared/figures";
import type { Translate } from "../../shared/strings";

/** Providers cache in blocks, and not the last messages: less than this is no miss. */
const MIN_MISSED_TOKENS = 4096;

const promptTokens = ({ input, cacheRead, cacheWrite }: Usage) => input + cacheRead + cacheWrite;

function figures(tokens: number, { cost }: Usage, t: Translate): string {
  const count = tokens.toLocaleString("en-US");
  if (cost.total === 0) return t("notice.costTokens", { count });
  return t("notice.costPriced", { count, cost: `$${(cost.total < 0.01 ? FINE : CENTS).format(cost.total)}` });
}

/** What the last compaction of a branch took. */
export function compactionNotice(branch: readonly SessionEntry[], t: Translate): string | undefined {
  const usage = branch.findLast((entry) => entry.type === "compaction")?.usage;
  return usage && t("notice.compactionCost", { figures: figures(promptTokens(usage) + usage.output, usage, t) });
}

/** Of the last reply, and of the latest before it that had a prompt. */
function latestUsages(branch: readonly SessionEntry[]): Usage[] {
  const found: Usage[] = [];
  for (let index = branch.length - 1; found.length < 2; index--) {
    const entry = branch[index];
    // After a compaction the prompt is another one.
    if (!entry || entry.type === "compaction") break;
    if (entry.type !== "message" || entry.message.role !== "assistant") continue;
    const { usage } = entry.message;
    if (found.length === 0 || promptTokens(usage) > 0) found.push(usage);
  }
  return found;
}

/** A sentence when the last reply of a branch had most of the prompt before it, which was cached, read anew. */
export function cacheMissNotice(branch: readonly SessionEntry[], t: Translate): string | undefined {
  const [last, before] = latestUsages(branch);
  if (!last || !before || before.cacheRead + before.cacheWrite === 0) return undefined;
  const missed = Math.min(promptTokens(before), promptTokens(last)) - last.cacheRead;
  if (missed < MIN_MISSED_TOKENS || missed < last.cacheRead) return undefined;
  return t("notice.cacheMiss", { figures: figures(missed, last, t) });
}
