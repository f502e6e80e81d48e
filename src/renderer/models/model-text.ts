// How the page words models, the same way everywhere.
import type { CacheWarming } from "../../shared/session-details";
import type { StringKey, Translate } from "../../shared/strings";
import { duration } from "../time";

export const WARMING_KEYS: Readonly<Record<CacheWarming["mode"], StringKey>> = {
  off: "defaults.warmOff",
  streaming: "defaults.warmRunning",
  idle: "defaults.warmIdle",
};

export function usd(amount: number): string {
  return `$${amount.toFixed(2)}`;
}

export function cacheWarmingText({ mode, state }: CacheWarming, now: number, t: Translate): string {
  const parts = [t("overview.cacheWarming", { mode: t(WARMING_KEYS[mode]) })];
  if (state.kind === "inactive") return (state.reason ? [...parts, state.reason] : parts).join(" · ");
  parts.push(
    state.kind === "scheduled"
      ? t("overview.nextRefresh", { time: duration(state.at - now, t) })
      : t("overview.refreshing"),
  );
  if (state.savings !== null && state.savings > 0) parts.push(t("overview.saves", { amount: usd(state.savings) }));
  return parts.join(" · ");
}
