/*
 * Pins the edges at which an elapsed time or a duration changes its unit, and what is rounded on
 * the way, against the English texts.
 */
import { expect, test } from "vitest";
import { type Translate, translate } from "../shared/strings";
import { ago, DAY, duration, HOUR } from "./time";

const t: Translate = (key, values) => translate("en", key, values);

test.each([
  [-HOUR, "now"],
  [59_999, "now"],
  [HOUR - 1000, "59m"],
  [HOUR, "1h"],
  [29.9 * DAY, "29d"],
  [30 * DAY, "1mo"],
  [364 * DAY, "12mo"],
  [365 * DAY, "1y"],
])("%d ms ago reads %s", (elapsed, text) => {
  expect(ago(0, elapsed, t)).toBe(text);
});

// Below a second the decimal stays, so 999.96 reads 1.0s; 59_500 rounds to 60 seconds first.
test.each([
  [-5, "0.0s"],
  [999.96, "1.0s"],
  [1000, "1s"],
  [59_500, "1m 0s"],
  [HOUR - 1000, "59m 59s"],
  [HOUR - 500, "1h 0m"],
])("a duration of %d ms reads %s", (ms, text) => {
  expect(duration(ms, t)).toBe(text);
});
