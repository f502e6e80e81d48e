import type { Usage } from "./messages";
import type { Model } from "./types";

export interface TokenCounts {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  reasoning?: number | undefined;
  /** Dollars, where the provider states what it bills. */
  statedCost?: number | undefined;
}

export function emptyUsage(): Usage {
  const none = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  return { ...none, totalTokens: 0, cost: { ...none, total: 0 } };
}

export function priceUsage(counts: TokenCounts, prices: Model["cost"]): Usage {
  const { input, output, cacheRead, cacheWrite, reasoning, statedCost } = counts;
  const dollars = (kind: keyof Model["cost"]) => (counts[kind] * prices[kind]) / 1_000_000;
  const parts = {
    input: dollars("input"),
    output: dollars("output"),
    cacheRead: dollars("cacheRead"),
    cacheWrite: dollars("cacheWrite"),
  };
  const total =
    statedCost === undefined
      ? { total: parts.input + parts.output + parts.cacheRead + parts.cacheWrite }
      : { total: statedCost, totalFromProvider: true };
  return {
    input,
    output,
    cacheRead,
    cacheWrite,
    totalTokens: input + output + cacheRead + cacheWrite,
    ...(reasoning ? { reasoning } : {}),
    cost: { ...parts, ...total },
  };
}
