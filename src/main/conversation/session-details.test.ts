/*
 * Checks how tokens, costs and cache hits are read from session entries, and how the cache warming
 * status is turned into a state for display. Most tests pass hand-made entries or status objects
 * straight to the functions. The last one runs a session against a test server, so that the
 * figures pass through the session's own statistics and settings.
 */
import { expect, test } from "vitest";
import { answered, asked, branchOf, call, returned, used } from "../../testing/entries";
import { tempFolder } from "../../testing/folders";
import { startHost } from "../../testing/host";
import { cacheWarmingState, latestCacheHits, measureEntries, sessionUsage } from "./session-details";

test("costs are billed to the model that answered; tools and summaries count apart", () => {
  const costing = (total: number) => used({ input: 1, cacheRead: 2, cacheWrite: 3, output: 4 }, { total });
  // JSON.parse returns any, which lets through a message with a role and nothing else; it must add
  // neither to the messages nor to the tokens.
  const entries = branchOf(
    JSON.parse('{"role": "system"}'),
    asked("Go"),
    answered([call("a", "ls"), call("b", "ls")], { usage: costing(0.25) }),
    returned("a", "", { usage: costing(0.5) }),
    returned("b"),
    answered("Done", { responseModel: "routed", usage: costing(2) }),
    { type: "usage", provider: "acme", model: "large", usage: costing(1) },
    { type: "compaction", summary: "", tokensBefore: 1, firstKeptEntryId: "e1", usage: costing(4) },
  );

  // Five of the entries carry usage, hence 5 × 1 input tokens and 5 × 2 read from the cache.
  // "acme/large" pays 0.25 for its reply and 1 for the usage entry; the tool's 0.5 and the
  // compaction's 4 make 4.5.
  expect(measureEntries(entries)).toEqual({
    messages: { total: 5, user: 1, assistant: 2, toolCalls: 2 },
    tokens: { input: 5, cacheRead: 10, cacheWrite: 15, output: 20 },
    costs: [
      { model: "acme/routed", cost: 2 },
      { model: "acme/large", cost: 1.25 },
    ],
    toolsCost: 4.5,
  });
});

// 300 of 400 prompt tokens make 75. A reply that only wrote to the cache has 0 percent, while one
// without any caching has no share at all.
test.each([
  [{ input: 100, cacheRead: 300 }, 75],
  [{ input: 100, cacheWrite: 50 }, 0],
  [{ input: 100 }, null],
])("the latest reply's %j are cache hits of %s percent", (counts, hits) => {
  const earlier = answered("", { usage: used({ cacheRead: 1 }) });

  // The earlier reply and the question that follows must both be passed over.
  expect(latestCacheHits(branchOf(earlier, answered("", { usage: used(counts) }), asked("Next")))).toBe(hits);
});

test("a warm-up is scheduled only with a time, and has savings only where they are known", () => {
  const decision = { economicsAvailable: true, expectedSavings: 2 };

  expect(cacheWarmingState({ cacheWarmingStatus: { state: "scheduled", nextWarmAt: 5, decision } })).toEqual({
    kind: "scheduled",
    at: 5,
    savings: 2,
  });
  // Without a time, "scheduled" is shown as inactive and keeps its reason.
  expect(cacheWarmingState({ cacheWarmingStatus: { state: "scheduled", reason: "idle" } })).toEqual({
    kind: "inactive",
    reason: "idle",
  });
  const unknown = { ...decision, economicsAvailable: false };
  expect(cacheWarmingState({ cacheWarmingStatus: { state: "refreshing", decision: unknown } })).toEqual({
    kind: "refreshing",
    savings: null,
  });
});

test.each([true, false])("an open session's usage, with compaction enabled: %s", async (enabled) => {
  const { host, server } = await startHost({}, { compaction: { enabled, reserveTokens: 1000 } });
  const { agent } = host.session(await host.create("w", tempFolder()));
  server.reply({ text: "Hi", usage: { input: 100, cacheRead: 300, output: 10, cost: 0.5 } });
  await agent.prompt("Hello");
  const contextWindow = agent.model?.contextWindow ?? 0;

  // The context is the whole exchange, 100 + 300 + 10 tokens. Compaction is due 1000 tokens before
  // the window is full, or never when it is disabled.
  expect(sessionUsage(agent)).toMatchObject({
    contextTokens: 410,
    contextWindow,
    compactAt: enabled ? contextWindow - 1000 : null,
    cost: 0.5,
    cacheHits: 75,
  });
});
