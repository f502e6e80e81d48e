/*
 * Checks when a session repeats its last request to keep the provider's cache, what that costs,
 * and what ends it. A scripted server answers the requests, and a fake clock is moved to the
 * planned moment, so that minutes of idling pass at once. Most tests start from a session with one
 * reply that wrote 100,000 tokens to the cache. A reply must be queued before the clock reaches
 * the warm-up, because the request goes out while the clock is being moved.
 */
import { createHold, type ReplyScript, toolCall } from "@tolvan-ai/ai/testing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Rig, RigOptions } from "../testing";
import { conversationOf, testRig } from "../testing/in-tests";

const MINUTE = 60_000;
const WRITTEN = { input: 0, cacheWrite: 100_000 };
const HIT: ReplyScript = { text: "x", usage: { input: 0, output: 1, cacheRead: 100_000 } };

// The fake clock also moves along with real time, so code that waits on a timeout while a request
// is under way does not hang.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"], shouldAdvanceTime: true }));
afterEach(() => void vi.useRealTimers());

/** A session whose first reply has put a long prompt into the cache. */
async function answered(cacheWarming: string | undefined, options: RigOptions = {}): Promise<Rig> {
  const rig = await testRig({ api: "anthropic-messages", ...options, settings: { cacheWarming, ...options.settings } });
  rig.server.reply({ text: "Hello.", usage: WRITTEN });
  await rig.session.prompt("Hi");
  return rig;
}

/**
 * The timer fires inside the advance and the status changes before the first await, so
 * "refreshing" can be checked at once.
 */
function startWarmUp({ session }: Rig): void {
  vi.advanceTimersByTime((session.cacheWarmingStatus?.nextWarmAt ?? 0) - Date.now());
  expect(session.cacheWarmingStatus?.state).toBe("refreshing");
}

/**
 * The event for "refreshing" has been emitted by the time `startWarmUp` returns, so the next one
 * reports the end of the warm-up.
 */
async function warmUp(rig: Rig, reply = HIT): Promise<void> {
  rig.server.reply(reply);
  startWarmUp(rig);
  await rig.next("cache_warming_changed");
}

async function warmUpsUntilItStops(rig: Rig): Promise<number> {
  let count = 0;
  // The limit of 50 ends the loop if warming never stops by itself.
  for (; rig.session.cacheWarmingStatus?.state === "scheduled" && count < 50; count++) await warmUp(rig);
  return count;
}

const billed = ({ session }: Rig) => session.sessionManager.getEntries().filter((entry) => entry.type === "usage");

test("it is off until chosen; then the last request is repeated for one token and billed beside the conversation", async () => {
  const rig = await answered(undefined);
  expect(rig.session.cacheWarmingStatus).toBeUndefined();

  rig.session.setCacheWarmingMode("idle");
  // Half the chance of saving 0.345 dollars, less 0.03 for reading 100,000 tokens once; the one
  // output token is lost in the rounding.
  expect(rig.session.cacheWarmingStatus?.decision?.expectedSavings).toBeCloseTo(0.345 / 2 - 0.03, 3);
  await warmUp(rig);

  const [first, second] = rig.server.requests;
  expect(second?.body).toEqual({ ...first?.body, max_tokens: 1 });
  expect(billed(rig)).toMatchObject([{ model: "scripted-1", usage: { cacheRead: 100_000 } }]);
  expect(conversationOf(rig)).toEqual(["user: Hi", "assistant: Hello."]);
});

test("with thinking the request stays the same to the byte, and its reply is broken off", async () => {
  const rig = await answered("idle", { settings: { defaultThinkingLevel: "high" } });
  // The hold is never released, so this warm-up can end only because the warmer aborts after the
  // first piece.
  await warmUp(rig, { ...HIT, thinking: "Let me see", hold: createHold(), holdAfter: 1 });

  const [first, second] = rig.server.requests;
  expect(second?.body).toEqual(first?.body);
  expect(await second?.ended).toBe("dropped");
  expect(billed(rig)).toMatchObject([{ usage: { cacheRead: 100_000 } }]);
  expect(rig.session.cacheWarmingStatus?.state).toBe("scheduled");
});

// At 0.3 the first decision expects about 0.142 dollars and each warm-up costs 0.03: after four,
// 0.022 is left, after five it is below zero. At 0.01 money would last, but a seventh would start
// over 30 minutes after the reply. At 3 one warm-up costs 0.3, against 0.0375 to gain.
test.for([
  [0.3, 5, /costs/],
  [0.01, 6, /30 idle minutes/],
  [3, 0, /costs/],
] as const)("at $%d for a cache read an idle session is warmed %d times", async ([cacheRead, times, reason]) => {
  const cost = { input: 3, output: 15, cacheRead, cacheWrite: 3.75 };
  const rig = await answered("idle", { models: [{ id: "priced", cost }] });
  expect(await warmUpsUntilItStops(rig)).toBe(times);
  expect(rig.session.cacheWarmingStatus?.reason).toMatch(reason);
});

test('"streaming" warms while a call waits, as long as that pays, and not after the run', async () => {
  const rig = await answered("streaming");
  expect(rig.session.cacheWarmingStatus).toEqual({ state: "inactive" });
  const user = createHold();
  // The unanswered approval keeps the run going, which is what "streaming" asks for.
  rig.user.onApproval = () => user.wait().then(() => undefined);
  rig.server.reply({ ...toolCall("bash", { command: "make" }), usage: WRITTEN });
  const running = rig.session.prompt("Build");
  await user.reached;

  // During a run the whole 0.345 counts and the idle limit does not apply: after ten warm-ups
  // about 0.015 is left, after eleven nothing.
  expect(await warmUpsUntilItStops(rig)).toBe(11);

  // Queued only now, since a warm-up would have taken it from the same server.
  rig.server.reply({ text: "Denied.", usage: WRITTEN });
  user.release();
  await running;
  expect(conversationOf(rig).at(-1)).toBe("assistant: Denied.");
  expect(rig.session.cacheWarmingStatus).toEqual({ state: "inactive" });
});

test("a provider that promises no lifetime is left alone", async () => {
  const rig = await answered("idle", { api: "openai-completions" });
  expect(rig.session.cacheWarmingStatus).toMatchObject({ state: "inactive", reason: expect.stringMatching(/cannot/) });
});

test.for<[string, (rig: Rig) => unknown]>([
  ["a failed warm-up", (rig) => warmUp(rig, { error: { status: 500 } })],
  ["a warm-up that missed the cache", (rig) => warmUp(rig, { text: "x", usage: WRITTEN })],
  ["a computer that slept", () => vi.setSystemTime(Date.now() + 10 * MINUTE)],
  ["switching it off", ({ session }) => session.setCacheWarmingMode("off")],
  ["another thinking level", ({ session }) => session.setThinkingLevel("high")],
  [
    "a move in the tree",
    ({ session }) => session.navigateTree(session.getForkPoints()[0]?.entryId ?? "", { summarize: false }),
  ],
  ["the session's end", ({ session }) => session.dispose()],
])("%s ends it", async ([, happen]) => {
  const rig = await answered("idle");
  await happen(rig);
  // Lets a timer that is still pending fire. After the sleep, which moved the date but ran no
  // timer, this is how the expiry is noticed.
  vi.advanceTimersByTime(5 * MINUTE);
  expect(rig.session.cacheWarmingStatus?.state ?? "inactive").toBe("inactive");
});

test("the session's end drops a warm-up on its way, and nothing more is written", async () => {
  const rig = await answered("idle");
  const hold = createHold();
  rig.server.reply({ ...HIT, hold, holdAfter: 1 });
  startWarmUp(rig);
  // Makes sure that the request has reached the server, so that disposing has something to drop.
  await hold.reached;

  await rig.session.dispose();

  expect(await rig.server.requests[1]?.ended).toBe("dropped");
  expect(billed(rig)).toEqual([]);
});

test("a scheduled warm-up does not keep the process alive", async () => {
  // Node lists only timers that keep the process alive, and fake ones would not show there at all.
  vi.useRealTimers();
  const rig = await answered("off");
  const timers = () => process.getActiveResourcesInfo().filter((kind) => kind === "Timeout").length;
  const before = timers();
  rig.session.setCacheWarmingMode("idle");
  expect([rig.session.cacheWarmingStatus?.state, timers()]).toEqual(["scheduled", before]);
});
