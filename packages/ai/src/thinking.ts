/*
 * Works out which thinking levels a model offers and moves a wanted level to the nearest of them.
 */
import type { ThinkingLevel } from "./thinking-levels";
import { THINKING_LEVELS } from "./thinking-levels";
import type { Model } from "./types";

type ThinkingFacts = Pick<Model, "reasoning" | "thinkingLevelMap">;

export function getSupportedThinkingLevels(model: ThinkingFacts): ThinkingLevel[] {
  if (!model.reasoning) return ["off"];
  return THINKING_LEVELS.filter((level) => {
    const word = model.thinkingLevelMap?.[level];
    if (word === null) return false;
    // A level without an entry counts as supported, except the top two, which need a word of their
    // own.
    return word !== undefined || (level !== "xhigh" && level !== "max");
  });
}

/** The nearest level that the model has; of two equally near, the lower. */
export function fitThinkingLevel(model: ThinkingFacts, wanted: ThinkingLevel): ThinkingLevel {
  const distance = (level: ThinkingLevel) => Math.abs(THINKING_LEVELS.indexOf(level) - THINKING_LEVELS.indexOf(wanted));
  // The sort is stable and starts from ascending levels, so a tie keeps the lower first.
  return getSupportedThinkingLevels(model).sort((a, b) => distance(a) - distance(b))[0] ?? "off";
}
