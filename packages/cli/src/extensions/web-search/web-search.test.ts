/*
 * Checks when the search tool is offered, what it sends, records and counts, and how it words a
 * failure. The scripted server of the rig, or one started in the test, plays the search service,
 * so nothing is billed. The failure cases go through a custom provider, which also shows that an
 * endpoint can qualify by its address alone.
 */
import { json } from "node:stream/consumers";
import { expect, test } from "vitest";
import { searchAnswer, serve } from "../../../../../src/testing/web";
import { resultOf, sessionFileOf, testRig } from "../../testing/in-tests";

test.each([
  ["alibaba", undefined, true],
  ["alibaba", false, false],
  ["scripted", undefined, false],
  ["scripted", true, true],
])("on %s with the switch at %s, the tool is offered: %s", async (provider, enabled, offered) => {
  // With the switch undefined the provider decides; either explicit value overrules it.
  const rig = await testRig({ provider, settings: { webSearch: { enabled } } });
  expect(rig.session.getActiveToolNames().includes("web_search")).toBe(offered);
});

test.each([
  [{}, { model: "qwen3.8-max", tools: [{ type: "web_search" }, { type: "web_extractor" }], enable_thinking: true }],
  [
    { webExtractor: false, model: "alibaba/other" },
    { model: "other", tools: [{ type: "web_search" }] },
  ],
])("a search follows the settings %j, is billed, and counts against the session's limit", async (chosen, sent) => {
  const rig = await testRig({ provider: "alibaba", settings: { webSearch: { ...chosen, maxPerSession: 1 } } });
  const asked: unknown[] = [];
  rig.server.route("/v1/responses", async (request, response) => {
    // The key and the body are stored in this order, and the comparison below relies on it.
    asked.push(request.headers.authorization, await json(request));
    response.end(JSON.stringify(searchAnswer("Version 9.", "https://a.example/", "https://a.example/")));
  });
  // The service names the same address twice, and it must be listed once.
  expect(await resultOf(rig, "web_search", { query: "newest?" })).toBe("Version 9.\n\nSources:\n- https://a.example/");
  expect(asked).toEqual([`Bearer ${rig.server.apiKey}`, { ...sent, input: expect.stringContaining("newest?") }]);
  expect(rig.user.approvals).toHaveLength(1);
  const billed = rig.session.sessionManager.getEntries().filter(({ type }) => type === "usage");
  expect(billed).toMatchObject([{ model: sent.model, usage: { totalTokens: 1000 } }]);

  // The first search used up the limit of one. The count must come from the session's file,
  // because nothing else outlives the reopening.
  await rig.open(sessionFileOf(rig));
  expect(await resultOf(rig, "web_search", { query: "again" })).toMatch(/^error: .*limit of searches \(1\)/);
});

test("a service that refuses, says nothing or never answers gives a sentence without the key", async () => {
  const key = "sk-search-0123456789";
  // The query is part of the body, so a word in it picks the behaviour. "hang" matches neither
  // word and is left without an answer.
  const origin = await serve(async (request, response) => {
    const body = JSON.stringify(await json(request));
    if (body.includes("refuse!")) response.writeHead(401).end(JSON.stringify({ error: { message: `Bad ${key}.` } }));
    if (body.includes("empty!")) response.end("<html>");
  });
  // The path `/compatible-mode/v1` is what makes this provider eligible for search.
  const providers = { own: { baseUrl: `${origin}/compatible-mode/v1`, apiKey: key, models: [] } };
  const failure = async (query: string, timeoutMs?: number) => {
    const settings = { webSearch: { enabled: true, timeoutMs } };
    const rig = await testRig({ agentFiles: { "models.json": JSON.stringify({ providers }) }, settings });
    return (await resultOf(rig, "web_search", { query })).replace("error: The search at own failed: ", "");
  };
  // The service sends the key back in its complaint, and it must come out as `[hidden]`.
  expect(await failure("refuse!")).toBe("It answered with status 401. Bad [hidden].");
  // Here the status is 200 but the body is not JSON, so the missing text is what gets reported.
  expect(await failure("empty!")).toBe("Its answer held no text.");
  expect(await failure("hang", 50)).toBe("It took more than 0.05 seconds.");
});
