// How the page words models, the same way everywhere.
import { CENTS, SHORT_CENTS, SHORT_TENTHS } from "../../shared/figures";
import { type ModelRef, type ModelView, THINKING_LEVELS, type ThinkingLevel } from "../../shared/models";
import type { CacheWarming } from "../../shared/session-details";
import type { StringKey, Translate } from "../../shared/strings";
import { duration } from "../time";

/**
 * The record type demands a text for every level, so adding a level without one does not compile.
 */
export const THINKING_KEYS: Readonly<Record<ThinkingLevel, StringKey>> = {
  off: "thinking.off",
  minimal: "thinking.minimal",
  low: "thinking.low",
  medium: "thinking.medium",
  high: "thinking.high",
  xhigh: "thinking.xhigh",
  max: "thinking.max",
};

export const WARMING_KEYS: Readonly<Record<CacheWarming["mode"], StringKey>> = {
  off: "defaults.warmOff",
  streaming: "defaults.warmRunning",
  idle: "defaults.warmIdle",
};

/**
 * The id alone is not enough, since two providers may offer the same one. A missing `other` is
 * never the same, so callers can pass null or undefined without a check.
 */
export function same(model: ModelRef, other: ModelRef | null | undefined): boolean {
  return model.provider === other?.provider && model.id === other.id;
}

/** A model with "off" alone offers no choice. */
export function thinks(model: Pick<ModelView, "thinkingLevels">): boolean {
  return model.thinkingLevels.length > 1;
}

/** A session file may hold a level that this version does not know: it shows as it is. */
export function thinkingName(level: string, t: Translate): string {
  // Looking the text up in the known levels also turns a plain string into a `ThinkingLevel` that
  // can index the texts.
  const known = THINKING_LEVELS.find((each) => each === level);
  return known ? t(THINKING_KEYS[known]) : level;
}

export function levelOptions(levels: readonly ThinkingLevel[], t: Translate) {
  return levels.map((value) => ({ value, label: t(THINKING_KEYS[value]) }));
}

/**
 * Leaves "off" out, so a model that offers only "off" gives an empty text.
 */
export function levelNames(levels: readonly ThinkingLevel[], t: Translate): string {
  return levels.flatMap((level) => (level === "off" ? [] : t(THINKING_KEYS[level]))).join(" · ");
}

/**
 * The level is added only where the model leaves a choice; otherwise the id stands alone, even if
 * a level is set.
 */
export function modelControlText(model: ModelView, level: ThinkingLevel | null | undefined, t: Translate): string {
  return level && thinks(model) ? `${model.id} · ${t(THINKING_KEYS[level])}` : model.id;
}

/**
 * The unit is chosen before rounding: 1,048,576 reads "1M", but 999,999 is still under the limit
 * and reads "1000k". Below that it rounds to whole thousands, so 500 reads "1k".
 */
export function contextText(tokens: number): string {
  return tokens >= 1_000_000 ? `${SHORT_TENTHS.format(tokens / 1_000_000)}M` : `${Math.round(tokens / 1000)}k`;
}

/**
 * Input and output rates only, in that order. A null price gives a dash, which keeps an unknown
 * price apart from one of zero.
 */
export function priceText(price: ModelView["price"]): string {
  return price ? [price.input, price.output].map((amount) => SHORT_CENTS.format(amount)).join(" / ") : "—";
}

export function usd(amount: number): string {
  return `$${CENTS.format(amount)}`;
}

export function cacheWarmingText({ mode, state }: CacheWarming, now: number, t: Translate): string {
  // The mode always comes first. An inactive state adds at most its reason and returns there; the
  // others go on to the time left, counted from the caller's `now`, or to the running refresh.
  const parts = [t("overview.cacheWarming", { mode: t(WARMING_KEYS[mode]) })];
  if (state.kind === "inactive") return (state.reason ? [...parts, state.reason] : parts).join(" · ");
  parts.push(
    state.kind === "scheduled"
      ? t("overview.nextRefresh", { time: duration(state.at - now, t) })
      : t("overview.refreshing"),
  );
  // Unknown, zero or negative savings are left out.
  if (state.savings !== null && state.savings > 0) parts.push(t("overview.saves", { amount: usd(state.savings) }));
  return parts.join(" · ");
}
