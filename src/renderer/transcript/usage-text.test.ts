/*
 * Checks what a run's usage reads like in English, both as a line and as the rows of a card.
 * Records start from zeros and nulls, and each case sets only the figures it is about.
 */
import { expect, test } from "vitest";
import { type Translate, translate } from "../../shared/strings";
import type { RunTokens, RunUsageRecord } from "../../shared/transcript";
import { usageLine, usageRows } from "./usage-text";

const t: Translate = (key, values) => translate("en", key, values);

/**
 * `other` is spread last, so `{ tokens: null }` replaces the token record as a whole.
 */
function usage(tokens: Partial<RunTokens>, other: Partial<RunUsageRecord> = {}): RunUsageRecord {
  const none = { input: 0, cacheRead: 0, cacheWrite: 0, output: 0, total: 0, cost: 0, reasoning: null };
  const times = { wallMs: null, modelMs: null, toolMs: 0, firstTokenMs: null };
  return { ...times, models: [], tokens: { ...none, costReported: false, ...tokens }, ...other };
}

// 999,950 rounds up to "1000k" because the unit is chosen before rounding. A model time of 0
// leaves out the speed, and 25 tokens in 4 seconds give 6.25, shown as 6.3.
test.each<[string, RunUsageRecord]>([
  ["999 tokens · <$0.01", usage({ total: 999, cost: 0.004 })],
  ["1.2k tokens · $1.01", usage({ total: 1150, cost: 1.005 })],
  ["1000k tokens", usage({ total: 999_950, output: 5 }, { modelMs: 0 })],
  ["1.23M tokens · 6.3 tok/s", usage({ total: 1_234_567, output: 25 }, { modelMs: 4000 })],
  ["", usage({}, { tokens: null })],
])("the line reads %j", (expected, record) => {
  expect(usageLine(record, t)).toBe(expected);
});

test("a run of two models names the last in its line, and both on its card", () => {
  const models = [
    { provider: "acme", id: "small", thinking: "off", requests: 1 },
    { provider: "acme", id: "large", thinking: "high", requests: 2 },
  ];
  // `total` stays 0 despite the input and output, which shows that the line takes it as given and
  // does not add up the parts.
  const record = usage({ input: 12_000, output: 90, reasoning: 40 }, { models, wallMs: 65_000, modelMs: 2000 });
  expect(usageLine(record, t)).toBe("1m 5s · large +1 · High · 0 tokens · 45 tok/s");
  // Comparing as an object checks labels and values but not the order of the rows.
  expect(Object.fromEntries(usageRows(record, t))).toEqual({
    Requests: "3",
    Models: "small × 1, large · High × 2",
    "Input (not from cache)": "12,000",
    "Cache read": "0",
    "Cache write": "0",
    Output: "90 (40 reasoning)",
    "Run time": "1m 5s",
    "Model time": "2s",
    Cost: "$0.0000 · estimated from the price list",
  });
});
