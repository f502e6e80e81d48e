/*
 * Tests how createStreamStore shares, batches and ends subscriptions. The bridge is a fake that
 * records each subscribe call, so a test sends the updates and settles the promise in whatever
 * order it needs. Fake timers hold back the store's end-of-frame notices until a test runs them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { StreamUpdate } from "../shared/channels";
import { createStreamStore } from "./stream-store";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A store that adds up numbers, on a bridge whose subscriptions the test answers by hand. */
function summingStore() {
  const subscriptions: { send: (update: StreamUpdate) => void; answer: () => void; stop: () => void }[] = [];
  const store = createStreamStore<number, number>(
    (_stream, _key, send) =>
      new Promise((resolve) => {
        const stop = vi.fn();
        subscriptions.push({ send, stop, answer: () => resolve(stop) });
      }),
    "sums",
    null,
    (sum, event) => sum + event,
  );
  return { store, subscriptions };
}

test("views share one subscription, and hear of a burst once, with nothing lost", () => {
  const { store, subscriptions } = summingStore();
  const seen: unknown[] = [];
  const leave = store.subscribe(() => {});
  store.subscribe(() => seen.push(store.read()));
  leave();
  subscriptions[0]?.send({ kind: "snapshot", snapshot: 5 });
  // The snapshot's notice runs at once and sees 5. The thousand events fall within its frame and
  // share one notice at the end, which sees 5 + 1000.
  for (let count = 0; count < 1000; count++) subscriptions[0]?.send({ kind: "event", event: 1 });
  vi.runAllTimers();

  expect(subscriptions).toHaveLength(1);
  expect(seen).toEqual([5, 1005]);
});

test("a subscription that is answered after its views left is ended and touches nothing", async () => {
  const { store, subscriptions } = summingStore();
  const leave = store.subscribe(() => {});
  subscriptions[0]?.send({ kind: "snapshot", snapshot: 1 });
  leave();
  store.subscribe(() => {});
  // The first view's leaving emptied the store, so the next view opened a second subscription.
  const [old, fresh] = subscriptions;
  old?.send({ kind: "snapshot", snapshot: 2 });
  expect(store.read()).toBeNull();

  fresh?.send({ kind: "snapshot", snapshot: 10 });
  old?.send({ kind: "event", event: 1 });
  old?.answer();
  fresh?.answer();
  // Stops are called in promise callbacks, so the async variant is needed to let those run.
  await vi.runAllTimersAsync();
  expect(store.read()).toBe(10);
  expect(old?.stop).toHaveBeenCalledOnce();
  expect(fresh?.stop).not.toHaveBeenCalled();
});
