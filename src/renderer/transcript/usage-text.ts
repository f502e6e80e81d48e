// What a run used, as one line and as the rows of its card.
import { CENTS, FINE, SHORT_CENTS, SHORT_TENTHS, TENTHS } from "../../shared/figures";
import type { Translate } from "../../shared/strings";
import type { RunModel, RunTokens, RunUsageRecord } from "../../shared/transcript";
import { thinkingName } from "../models/model-text";
import { duration } from "../time";

type UsageRow = readonly [label: string, value: string];

/**
 * Built once and reused, as making a number format is costly beside using it.
 */
const FULL = new Intl.NumberFormat("en-US");

/** Writes a count out in full, with commas whatever the interface language. */
export function fullCount(count: number): string {
  return FULL.format(count);
}

/**
 * The unit follows from the exact count, before rounding: 1150 gives "1.2k", and 999,950 gives
 * "1000k", not "1M".
 */
function shortCount(count: number): string {
  if (count < 1000) return String(count);
  return count < 1_000_000 ? `${SHORT_TENTHS.format(count / 1000)}k` : `${SHORT_CENTS.format(count / 1_000_000)}M`;
}

/**
 * Null means that there is no level worth naming, whether none is recorded or thinking is off.
 */
function levelOf({ thinking }: RunModel, t: Translate): string | null {
  return thinking === null || thinking === "off" ? null : thinkingName(thinking, t);
}

/**
 * Names the last model and counts the others, as in "large +1", with the level of that last one.
 * Parts that are missing come out as `false`, null or undefined and are filtered out, so a record
 * without any gives an empty string.
 */
export function usageLine({ wallMs, models, tokens, modelMs }: RunUsageRecord, t: Translate): string {
  const last = models.at(-1);
  return [
    wallMs !== null && duration(wallMs, t),
    last && (models.length > 1 ? `${last.id} +${models.length - 1}` : last.id),
    last && levelOf(last, t),
    ...(tokens ? tokenParts(tokens, modelMs, t) : []),
  ]
    .filter(Boolean)
    .join(" · ");
}

function tokenParts({ total, cost, output }: RunTokens, modelMs: number | null, t: Translate): string[] {
  const parts = [t("usage.tokens", { count: shortCount(total) })];
  // No cost at all is left out here, while a real cost under a cent reads "<$0.01", so that it is
  // not rounded to nothing.
  if (cost > 0) parts.push(cost < 0.01 ? "<$0.01" : `$${CENTS.format(cost)}`);
  // Covers a model time that is null and one of 0, which would divide by zero.
  if (!modelMs || output === 0) return parts;
  // Tokens per second from milliseconds: 90 tokens in 2000 ms give 45.
  const speed = (output * 1000) / modelMs;
  return [...parts, t("usage.speed", { count: speed < 10 ? TENTHS.format(speed) : Math.round(speed) })];
}

/**
 * The order of the array is the order on the card: requests, models, tokens, times, cost.
 */
export function usageRows(usage: RunUsageRecord, t: Translate): UsageRow[] {
  const { models, tokens } = usage;
  // A null time gets no row. `toolMs` is a plain number, so its 0 is turned into null to be left
  // out in the same way.
  const times = [
    ["usage.wall", usage.wallMs],
    ["usage.modelTime", usage.modelMs],
    ["usage.toolTime", usage.toolMs || null],
    ["usage.firstToken", usage.firstTokenMs],
  ] as const;
  return [
    [t("usage.requests"), fullCount(models.reduce((sum, model) => sum + model.requests, 0))],
    ...modelRows(models, t),
    ...(tokens ? tokenRows(tokens, t) : []),
    ...times.flatMap(([key, ms]): UsageRow[] => (ms === null ? [] : [[t(key), duration(ms, t)]])),
    ...(tokens ? [costRow(tokens, t)] : []),
  ];
}

/**
 * A single model without a thinking level gets no row. Request counts stand beside the names only
 * when there are several models; for one, the "Requests" row already has the figure.
 */
function modelRows(models: readonly RunModel[], t: Translate): UsageRow[] {
  const several = models.length > 1;
  if (!several && !models.some((model) => levelOf(model, t))) return [];
  const names = models.map((model) => {
    const name = [model.id, levelOf(model, t)].filter(Boolean).join(" · ");
    return several ? `${name} × ${model.requests}` : name;
  });
  return [[t(several ? "usage.models" : "usage.model"), names.join(t("common.comma"))]];
}

/**
 * `reasoning` is shown inside the output figure, as in "90 (40 reasoning)". Null leaves it out,
 * while 0 is still written.
 */
function tokenRows({ input, cacheRead, cacheWrite, output, reasoning }: RunTokens, t: Translate): UsageRow[] {
  const written = fullCount(output);
  return [
    [t("usage.input"), fullCount(input)],
    [t("usage.cacheRead"), fullCount(cacheRead)],
    [t("usage.cacheWrite"), fullCount(cacheWrite)],
    [
      t("usage.output"),
      reasoning === null ? written : t("usage.reasoning", { output: written, reasoning: fullCount(reasoning) }),
    ],
  ];
}

/**
 * Amounts under a dollar use the finer format, since cents would hide most of them. Unlike the
 * line, the card shows a cost of zero too, and says whether the figure was reported or estimated.
 */
function costRow({ cost, costReported }: RunTokens, t: Translate): UsageRow {
  const amount = `$${(cost < 1 ? FINE : CENTS).format(cost)}`;
  return [t("usage.cost"), t(costReported ? "usage.costReported" : "usage.costEstimated", { cost: amount })];
}
