/*
 * Gives parseModelList small lists in the shapes that different providers use, and checks which
 * models remain and which facts are kept. No request is sent.
 */
import { expect, test } from "vitest";
import { parseModelList } from "./model-list";

test("takes the facts that lists give, and leaves out models that cannot call tools", () => {
  const yes = { supported: true };
  const data = [
    {
      id: "vendor/large",
      context_length: 1_000_000,
      architecture: { input_modalities: ["text", "image"] },
      supported_parameters: ["tools", "reasoning"],
      pricing: { prompt: "0.000003", completion: "0.000015", input_cache_read: "0.0000003" },
    },
    { id: "vendor/plain", supported_parameters: ["temperature"] },
    { id: "vendor/router", pricing: { prompt: "-1", completion: "-1" } },
    {
      id: "new",
      display_name: "New",
      capabilities: { thinking: { ...yes, types: { adaptive: yes } }, effort: { high: yes } },
    },
    { id: 7 },
  ];
  // A price of "0.000003" for one token becomes 3 for a million, and the missing cache write price
  // takes that of the input. The router's -1 is no price, so its entry has no cost, and the
  // numeric id 7 drops its item.
  expect(parseModelList(JSON.stringify({ data }))).toEqual([
    {
      id: "vendor/large",
      contextWindow: 1_000_000,
      input: ["text", "image"],
      reasoning: true,
      cost: { input: 3, output: 15, cacheRead: 0.3, cacheWrite: 3 },
    },
    { id: "vendor/router" },
    { id: "new", name: "New", reasoning: true, thinkingLevelMap: expect.objectContaining({ low: null, high: "high" }) },
  ]);
});

// One "chat" item is enough to turn "language" and "code" away.
test.each([
  ["one that marks them so", ["language", "embedding"], ["language"]],
  ["one that has chat models, too", ["chat", "language", "code", "image"], ["chat"]],
])("takes the models that talk from a list with types: %s", (_list, types, expected) => {
  const data = types.map((type) => ({ id: type, type }));
  expect(parseModelList(JSON.stringify({ data })).map(({ id }) => id)).toEqual(expected);
});
