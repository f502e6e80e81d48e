/*
 * Checks that only the unit words are translated, while numbers, slashes and dots stay as they
 * were, and that an empty line stays empty.
 */
import { expect, test } from "vitest";
import { type Language, translate } from "../../shared/strings";
import { goalMeters } from "./goal-meters";

test.each<[Language, string, string]>([
  ["en", "1.2m / 30.0m tokens · 1 turn · 4 / 90 min", "1.2m / 30.0m tokens · 1 turn · 4 / 90 min"],
  ["zh-CN", "1.2m / 30.0m tokens · 1 turn · 4 / 90 min", "1.2m / 30.0m token · 1 轮 · 4 / 90 分钟"],
  ["zh-CN", "950 tokens · 3 / 40 turns", "950 token · 3 / 40 轮"],
  ["zh-CN", "", ""],
])("in %s, %s reads %s", (language, meters, said) => {
  expect(goalMeters(meters, (key, values) => translate(language, key, values))).toBe(said);
});
