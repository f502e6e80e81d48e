/*
 * Checks the custom model form from typed text to saved entry: which problems are found, that an
 * entry survives opening and saving unchanged, and how the thinking levels react to toggling.
 */
import { expect, test } from "vitest";
import { entryOf, formOf, problemsOf, withLevelToggled, withReasoning } from "./custom-model-form";

/**
 * The spaces around the id show that it is trimmed before it is checked.
 */
const FORM = { ...formOf(null), id: " new " };
const PRICES = { input: "0", output: "0", cacheRead: "0", cacheWrite: "0" };

test.each([
  [{ ...PRICES, contextWindow: " 8000 " }, []],
  [{ id: " " }, ["idRequired"]],
  [{ id: "other " }, ["idTaken"]],
  [{ contextWindow: "0", maxTokens: "1.5" }, ["positive", "positive"]],
  [{ output: "1" }, ["priceAll"]],
  [{ ...PRICES, input: "1e3" }, ["priceBad"]],
  [{ ...PRICES, input: "9".repeat(400) }, ["priceBad"]],
])("finds in %j the problems %j", (typed, problems) => {
  // The values come in the order in which `problemsOf` builds them, so a row with two bad sizes
  // expects two entries. The 400 nines match the pattern for a price but convert to Infinity.
  const found = Object.values(problemsOf({ ...FORM, ...typed }, ["other"])).filter(Boolean);
  expect(found).toEqual(problems.map((problem) => `customModel.${problem}`));
});

test("saves an entry as it was opened, also with a price that would print with an exponent", () => {
  // Plain conversion would print the third rate as "1e-7", which the price check rejects.
  const cost = { input: 0.3, output: 15, cacheRead: 0.0000001, cacheWrite: 0 };
  const entry = {
    id: "m",
    name: "M",
    contextWindow: 200_000,
    maxTokens: null,
    reasoning: true,
    thinkingLevels: ["low", "max"],
    image: true,
    cost,
  } as const;
  expect(Object.values(problemsOf(formOf(entry), [])).filter(Boolean)).toEqual([]);
  expect(entryOf(formOf(entry))).toEqual(entry);
});

test("gives a model that begins to think the usual levels, and keeps picked ones in order", () => {
  // "off" alone counts as no levels, so the usual five are filled in. Toggling then adds "max",
  // removes "minimal" and adds "xhigh"; switching thinking off and on again must keep that choice.
  const thinking = withReasoning({ ...FORM, levels: ["off"] }, true);
  const picked = (["max", "minimal", "xhigh"] as const).reduce(withLevelToggled, thinking);
  expect(withReasoning(withReasoning(picked, false), true).levels).toEqual([
    "off",
    "low",
    "medium",
    "high",
    "xhigh",
    "max",
  ]);
});
