/*
 * Checks that both text tables match, and how placeholders are filled and sentences joined.
 */
import { expect, test } from "vitest";
import { joinSentences, tables, translate } from ".";

test("both languages have the same keys in the same order, with the same placeholders", () => {
  // Placeholders are sorted because their order within a sentence may differ between languages;
  // the keys are not.
  const shape = (table: Record<string, string>) =>
    Object.entries(table).map(([key, text]) => [key, ...(text.match(/\{\w+\}/g) ?? []).sort()].join(" "));
  expect(shape(tables["zh-CN"])).toEqual(shape(tables.en));
});

test.each([
  [{ count: "5" }, "5m"],
  [{ count: "" }, "m"],
  [{ count: null }, "{count}m"],
  [{ other: "5" }, "{count}m"],
  [{ count: "{count} $&" }, "{count} $&m"],
])("fills placeholders once, from %j", (values, text) => {
  // The last row proves that a filled value is not scanned again.
  expect(translate("en", "time.minutes", values)).toBe(text);
});

test("a blank parts sentences, except after a Chinese full stop", () => {
  expect(joinSentences([false, "One.", null, "二。", "三。"])).toBe("One. 二。三。");
});
