/*
 * Runs the bridge on a fake port to check the order of updates around a snapshot and that
 * listeners are removed at the end.
 */
import { expect, test } from "vitest";
import type { StreamUpdate } from "../shared/channels";
import { createBridge } from "./bridge";

/**
 * `reply` answers every request, so a test decides whether subscribing succeeds. `listeners` shows
 * who still listens, and `sent` keeps the messages that expect no answer.
 */
function connect(reply: Promise<unknown>) {
  const listeners = new Set<(message: unknown) => void>();
  const sent: unknown[] = [];
  const bridge = createBridge({
    platform: "linux",
    request: () => reply,
    send: (channel, message) => void sent.push([channel, message]),
    listen(_, listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
  const publish = (seq: number, key = "k") =>
    [...listeners].map((listener) => listener({ stream: "s", key, seq, event: `${key}${seq}` }));
  return { bridge, listeners, sent, publish };
}

test("events that overtake the snapshot come after it, none lost and none twice", async () => {
  const { bridge, sent, publish } = connect(Promise.resolve({ seq: 3, snapshot: "up to 3" }));
  const updates: StreamUpdate[] = [];
  const subscribing = bridge.subscribe("s", "k", (update) => updates.push(update));
  // These three arrive before the reply is handled. The snapshot at 3 already covers event 3,
  // event 4 has to wait for it, and 9 belongs to another key.
  publish(3);
  publish(4);
  publish(9, "other");
  const stop = await subscribing;
  publish(5);
  stop();
  // Sent after the stop, so it must not show up below.
  publish(6);
  expect(updates).toEqual([
    { kind: "snapshot", snapshot: "up to 3" },
    { kind: "event", event: "k4" },
    { kind: "event", event: "k5" },
  ]);
  expect(sent).toEqual([["tolvan:unsubscribe", { stream: "s", key: "k" }]]);
});

test("a refused subscription stops listening", async () => {
  const { bridge, listeners } = connect(Promise.reject(new Error("Unknown stream: s k")));
  await expect(bridge.subscribe("s", "k", () => {})).rejects.toThrow("Unknown stream: s k");
  expect(listeners.size).toBe(0);
});
