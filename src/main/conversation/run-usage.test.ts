/*
 * Feeds RunMeter with made-up replies and tool calls and compares the record it gives. The tests
 * cover plain sums, values that become unknown once a single request leaves them out, and the
 * closing reply of a stopped run, which must not count as a request.
 */
import type { AssistantMessage } from "@tolvan-ai/ai";
import { expect, test } from "vitest";
import { answered, used } from "../../testing/entries";
import { RunMeter } from "./run-usage";

/**
 * Each request gets its own first-token time, 100, 200 and so on, which shows that only the first
 * one is kept.
 */
function meterOf(...requests: Partial<AssistantMessage>[]): RunMeter {
  const meter = new RunMeter();
  for (const [index, request] of requests.entries()) meter.answer(answered("", request), 100 * (index + 1));
  return meter;
}

test("a run adds up its requests and tools", () => {
  const usage = used(
    { input: 3, cacheRead: 4, cacheWrite: 5, output: 6, totalTokens: 18 },
    { total: 1, totalFromProvider: true },
  );
  const meter = meterOf(
    { model: "a", usage, timestamp: 1000, durationMs: 10, thinkingLevel: "low" },
    { model: "b", usage: { ...usage, reasoning: 2 }, timestamp: 2000, durationMs: 20 },
    { model: "a", usage, timestamp: 3000, durationMs: 30, thinkingLevel: "high" },
  );
  // The last reply ended at 3030; this call moves the end to 3500, and the next one, at 3400, must
  // not move it back. From the start at 1000 that makes 2500.
  meter.tool(40, 3500);
  meter.tool(undefined, 3400);

  // Model "a" was asked again after "b", so it moves to the end and shows the thinking level of
  // its latest request.
  expect(meter.usage(null)).toEqual({
    wallMs: 2500,
    models: [
      { provider: "acme", id: "b", thinking: null, requests: 1 },
      { provider: "acme", id: "a", thinking: "high", requests: 2 },
    ],
    tokens: {
      input: 9,
      cacheRead: 12,
      cacheWrite: 15,
      output: 18,
      total: 54,
      cost: 3,
      reasoning: 2,
      costReported: true,
    },
    modelMs: 60,
    toolMs: 40,
    firstTokenMs: 100,
  });
  // An end before the start gives 0, not a negative time.
  expect(meter.usage(0).wallMs).toBe(0);
});

test("what one request does not report is unknown for the whole run", () => {
  expect(meterOf({ usage: used() }, {}).usage(null).tokens).toBeNull();
  expect(meterOf({ usage: used(), stopReason: "error", content: [] }, {}).usage(null).tokens).toMatchObject({
    total: 15,
    costReported: false,
  });

  // The second request has no duration, which leaves the end of the run unknown; the tool call at
  // 9000 must not bring it back.
  const untimed = meterOf({ durationMs: 5 }, {});
  untimed.tool(7, 9000);
  expect(untimed.usage(null)).toMatchObject({ wallMs: null, modelMs: null, toolMs: 7 });
});

test("a stop between two requests is no request, and leaves the run's totals standing", () => {
  const stop = { usage: used(), stopReason: "aborted", content: [], durationMs: 0 } satisfies Partial<AssistantMessage>;
  expect(meterOf({}, stop).usage(null)).toMatchObject({ tokens: { total: 15 }, models: [{ requests: 1 }] });
  // With content in it, the aborted reply did begin, so its missing tokens make the sum unknown.
  expect(meterOf({}, { usage: used(), stopReason: "aborted" }).usage(null).tokens).toBeNull();
});
