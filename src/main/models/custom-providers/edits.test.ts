/*
 * Edits a `models.json` in a temporary folder through the exported functions and compares what is
 * then on disk with what `readCustomProviders` shows. The tests hold the edits to two promises:
 * whatever an edit is not about stays as it was, and a refused edit leaves the file's text
 * unchanged. Saving a model that was just read must therefore lose nothing, even where the file
 * says more than the view does.
 */
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { inEnglish } from "@tolvan-ai/base";
import { expect, test } from "vitest";
import type { CustomModelEntry } from "../../../shared/models";
import { tempFolder } from "../../../testing/folders";
import { readCustomProviders, removeCustomModel, removeCustomProvider, saveCustomModel, saveCustomProvider } from ".";

const ENDPOINT = { api: "openai-completions", baseUrl: "https://own.invalid/v1" } as const;
/**
 * Each optional field is at its empty value, so saving this entry removes the stored counterparts,
 * as with `reasoning` in the test of the levels.
 */
const PLAIN: CustomModelEntry = {
  id: "m",
  name: null,
  contextWindow: null,
  maxTokens: null,
  reasoning: false,
  thinkingLevels: [],
  image: false,
  cost: null,
};

/**
 * Text is written as it stands, which allows content that is not valid JSON. The returned
 * functions read the file anew at each call and so see later edits.
 */
function modelsFile(content: object | string) {
  const path = join(
    tempFolder({ "models.json": typeof content === "string" ? content : JSON.stringify(content) }),
    "models.json",
  );
  const text = () => readFileSync(path, "utf8");
  return { path, text, stored: () => JSON.parse(text()), view: () => readCustomProviders(path, () => false) };
}

test("changes only what an edit is about, in its place", () => {
  const kept = { id: "kept", compat: { a: 1 }, name: "Kept", input: ["text"] };
  const file = modelsFile({ note: 1, providers: { own: { headers: { x: "1" }, models: [kept, { id: "gone" }] } } });
  // The list of ids decides which models stay: "gone" goes, "kept" keeps its other fields, and the
  // repeated "new" is added once.
  saveCustomProvider(file.path, { id: "own", ...ENDPOINT, models: ["kept", "new", "new"] });
  // Null leaves the models alone, where an empty list would name none to keep.
  saveCustomProvider(file.path, { id: "own", ...ENDPOINT, models: null });
  // A blank name removes the stored one, and `image: false` removes `input`. The unknown `compat`
  // survives, and the renamed model keeps its place.
  saveCustomModel(file.path, "own", "kept", { ...PLAIN, id: "renamed", name: "  ", maxTokens: 9 });
  const models = [{ id: "renamed", compat: { a: 1 }, maxTokens: 9 }, { id: "new" }];
  const expected = { note: 1, providers: { own: { headers: { x: "1" }, models, ...ENDPOINT } } };
  // Comparing text rather than objects also fixes the order of the keys, the indentation and the
  // last line break.
  expect(file.text()).toBe(`${JSON.stringify(expected, null, 2)}\n`);
});

// The map is what the file should hold after saving the levels. A level that is not chosen gets
// null, "xhigh" and "max" need a text to be on, and the others are on without an entry. So "xhigh"
// keeps its own "x", while "max", which had no word yet, gets "max".
test.each([
  [["off", "minimal", "low", "medium", "high"], { low: "lo", xhigh: null, max: null }],
  [["off", "low", "xhigh", "max"], { low: "lo", minimal: null, medium: null, high: null, xhigh: "x", max: "max" }],
] as const)("stores the levels %j so that they read back, keeping the provider's own words", (thinkingLevels, map) => {
  const file = modelsFile({
    providers: { own: { models: [{ id: "m", thinkingLevelMap: { off: null, low: "lo", xhigh: "x" } }] } },
  });
  const model = { ...PLAIN, reasoning: true, thinkingLevels };
  saveCustomModel(file.path, "own", "m", model);
  expect(file.view()).toMatchObject({ providers: [{ models: [model] }] });
  // Switching reasoning off removes that flag but leaves the map, so the provider's words are
  // still there later.
  saveCustomModel(file.path, "own", "m", PLAIN);
  expect(file.stored().providers.own.models).toEqual([{ id: "m", thinkingLevelMap: map }]);
});

test("refuses edits of what is not there, or is taken, and leaves the file alone", () => {
  const { path, text } = modelsFile({ providers: { own: { models: [{ id: "m" }, { id: "n" }] } } });
  const before = text();
  expect(() => saveCustomModel(path, "own", "n", PLAIN)).toThrow("own already has a model m.");
  expect(() => saveCustomModel(path, "own", "x", PLAIN)).toThrow("own has no model x.");
  expect(() => removeCustomModel(path, "own", "x")).toThrow("own has no model x.");
  // Every plain object inherits `constructor` and `toString`, so a lookup that does not ask for
  // own keys would find a provider here.
  expect(() => saveCustomModel(path, "constructor", null, PLAIN)).toThrow("models.json has no provider constructor.");
  expect(() => removeCustomProvider(path, "toString")).toThrow("models.json has no provider toString.");
  // The slash in the password ends the host part for a URL parser, yet the message must show
  // neither the name nor the password.
  expect(() =>
    saveCustomProvider(path, { ...ENDPOINT, id: "own", baseUrl: "ftp://me:pa/ss@host", models: null }),
  ).toThrow(/^ftp:\/\/host is not an http or https URL\.$/);
  expect(text()).toBe(before);
});

test("makes a private file, in which names such as __proto__ are ordinary", () => {
  const path = join(tempFolder(), "agent", "models.json");
  // Plain assignment to the key `__proto__` sets an object's prototype instead of storing an
  // entry, and the provider would be lost on writing. The folder "agent" does not exist before the
  // first save.
  for (const id of ["__proto__", "constructor"]) saveCustomProvider(path, { id, ...ENDPOINT, models: ["__proto__"] });
  const models = [{ id: "__proto__" }];
  expect(readCustomProviders(path, () => true)).toMatchObject({
    providers: [
      { id: "__proto__", models },
      { id: "constructor", models },
    ],
  });
  // The mask leaves the permission bits: the owner may read and write, others nothing.
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

// The first content is no JSON, and a parser's own message could quote the key. The second parses,
// but one field of the wrong type makes the whole file unreadable. The `$` ensures that nothing
// follows the message.
test.each([
  ['{"providers": {"own": {"apiKey": sk-secret}}}', /models\.json is not valid JSON\.$/],
  ['{"providers": {"own": {"models": [{"id": "m", "contextWindow": "8k"}]}}}', /has no "providers" object\.$/],
])("shows why %s is unreadable without quoting it, and never writes over it", (content, message) => {
  const file = modelsFile(content);
  const view = file.view();
  // For a view that is readable after all, this gives `false`, which `toMatch` rejects.
  expect(view.kind === "unreadable" && inEnglish([view.fault])).toMatch(message);
  expect(() => saveCustomProvider(file.path, { id: "new", ...ENDPOINT, models: null })).toThrow("only as plain JSON");
  expect(file.text()).toBe(content);
});

test("a price written without those of the cache is shown, and so outlasts another change", () => {
  const file = modelsFile({ providers: { own: { models: [{ id: "m", cost: { input: 3, output: 15 } }] } } });
  // Missing cache prices read as 0, which gives the view a complete cost to hand back on the next
  // save.
  const cost = { input: 3, output: 15, cacheRead: 0, cacheWrite: 0 };
  expect(file.view()).toMatchObject({ providers: [{ models: [{ cost }] }] });
});

test("renaming a model keeps its thinking budgets, and the levels that only a budget switches on", () => {
  // The numbers are budgets. "max" is on because it has one, "xhigh" is off by its null, and
  // "minimal", "low" and "medium" are on without an entry.
  const thinkingLevelMap = { high: 32000, xhigh: null, max: 64000 };
  const file = modelsFile({ providers: { own: { models: [{ id: "m", reasoning: true, thinkingLevelMap }] } } });
  const thinkingLevels = ["off", "minimal", "low", "medium", "high", "max"] as const;
  expect(file.view()).toMatchObject({ providers: [{ models: [{ thinkingLevels }] }] });

  saveCustomModel(file.path, "own", "m", { ...PLAIN, id: "renamed", reasoning: true, thinkingLevels });
  // Saving the same levels again must not turn 32000 or 64000 into the level's name, nor add
  // entries.
  expect(file.stored().providers.own.models).toEqual([{ id: "renamed", reasoning: true, thinkingLevelMap }]);
});
