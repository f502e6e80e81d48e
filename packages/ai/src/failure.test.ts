/*
 * Holds the judgement of failures to wordings that providers use. The first two tables feed a text
 * and a status to failureKind, where the order of its checks matters as much as its patterns. The
 * rest build partial replies, cast to the full type, and check what needsUser and failureSentences
 * make of their stored diagnostics.
 */
import { expect, test } from "vitest";
import { type Failure, failureKind, failureSentences, needsUser } from "./failure";
import type { AssistantMessage } from "./messages";

// With status 400, a text that matches no pattern would be permanent. The row without a status
// also says "try again", so it would turn transient if passing errors were tested first. The 413
// row would pass by its status alone.
test.each([
  ["This model's maximum context length is 128000 tokens. However, your messages resulted in 130000 tokens.", 400],
  ["Your input exceeds the context window of this model. Please adjust your input and try again.", undefined],
  ["prompt is too long: 213462 tokens > 200000 maximum", 400],
  ["input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000", 400],
  ["The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).", 400],
  ["This model's maximum prompt length is 131072 but the request contains 537812 tokens.", 400],
  ["Range of input length should be [1, 129024]", 400],
  ["Invalid request: Your request exceeded model token limit: 262144", 400],
  ["Prompt exceeds max length", 400],
  ["prompt token count of 130000 exceeds the limit of 128000", 400],
  ["The decoder prompt (length 40000) is longer than the maximum model length of 32768.", 400],
  ["the request exceeds the available context size, try increasing it", 400],
  ["Input is too long for requested model.", 400],
  ["Please reduce the length of the messages or completion.", 413],
])("%j is a full context", (text, status) => {
  expect(failureKind(text, status)).toBe("context-too-long");
});

// A limit of 0 must win over status 429, while a limit of 10 must not match the same pattern. The
// failed call is transient despite its 400.
test.each<[string, string, number?]>([
  ["Quota exceeded for metric: free_tier_requests, limit: 0, model: gemini-4-argon. Please retry in 34s.", "permanent"],
  ["Quota exceeded for metric: free_tier_requests, limit: 10, model: gemini-3.8-flash", "transient"],
  ['{"message": "Failed to call a function.", "code": "tool_use_failed"}', "transient", 400],
])("%j is %s", (text, kind, status = 429) => {
  expect(failureKind(text, status)).toBe(kind);
});

// The first row is decided by its text, since 400 is not among the statuses that need the user.
// The two rows without a status are told apart by their sentence keys alone.
test.each<[string, Failure, boolean]>([
  ["Your credit balance is too low to access the Anthropic API.", { kind: "permanent", status: 400 }, true],
  ["You exceeded your current quota.", { kind: "permanent", status: 429 }, true],
  ["The sign-in to Acme has expired.", { kind: "permanent", sentences: [{ key: "failure.signInExpired" }] }, true],
  ["Rate limit reached.", { kind: "transient", status: 429 }, false],
  ["Acme refused to finish the reply.", { kind: "permanent", sentences: [{ key: "failure.refused" }] }, false],
])("whether %j fails every other request too", (errorMessage, failure, expected) => {
  expect(needsUser({ stopReason: "error", errorMessage, diagnostics: [failure] } as AssistantMessage)).toBe(expected);
});

test("a stored failure is told by its English text where its sentences are not ours", () => {
  const told = (sentence: unknown) => {
    const diagnostics = [{ kind: "permanent", sentences: [sentence] }];
    return failureSentences({ stopReason: "error", errorMessage: "It failed.", diagnostics } as AssistantMessage);
  };
  const known = { key: "failure.refused", values: { name: "Acme", reason: null } };
  expect(told(known)).toEqual([known]);
  // An unknown key, a key that is no string, and a value that is an object. Turning an object
  // whose toString is 1 into text would throw, so these must be rejected before they are put into
  // words.
  const foreign = [
    { key: "failure.ofTomorrow" },
    { key: { toString: 1 } },
    { ...known, values: { name: { toString: 1 } } },
  ];
  for (const sentence of [...foreign, 7]) expect(told(sentence)).toEqual(["It failed."]);
});
