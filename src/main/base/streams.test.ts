import { expect, test } from "vitest";
import { Stream } from "./streams";

/**
 * Keeps only the "destroyed" listeners; those for "new-document" are accepted and ignored.
 */
function page(id: number) {
  const received: unknown[] = [];
  const onDestroyed = new Set<() => void>();
  return {
    id,
    received,
    send: (_: string, message: unknown) => void received.push(message),
    on(event: string, listener: () => void) {
      if (event === "destroyed") onDestroyed.add(listener);
      return () => void onDestroyed.delete(listener);
    },
    // Runs over a copy, because dropping a follower removes its listeners from the set meanwhile.
    destroy: () => [...onDestroyed].map((listener) => listener()),
  };
}

test("counts events that nobody hears, and sends each once to a page that subscribed twice", () => {
  const stream = new Stream<string, number>("session", "k", () => "now");
  const follower = page(1);
  stream.publish(10);
  // The event 10 reached nobody but was counted, so the snapshot stands at 1 and the next event is
  // 2.
  expect(stream.subscribe(follower)).toEqual({ seq: 1, snapshot: "now" });
  stream.subscribe(follower);
  stream.publish(20);
  // Ends one of two subscriptions, so 30 still arrives; the second call ends the other, and 40
  // does not.
  stream.unsubscribe(1);
  stream.publish(30);
  stream.unsubscribe(1);
  stream.publish(40);
  expect(follower.received).toEqual([
    { stream: "session", key: "k", seq: 2, event: 20 },
    { stream: "session", key: "k", seq: 3, event: 30 },
  ]);
});

test("an event for one page reaches no other, and the next one still counts as new", () => {
  const stream = new Stream<string, number>("session", "k", () => "now");
  const [first, second] = [page(1), page(2)];
  for (const follower of [first, second]) stream.subscribe(follower);
  // Raises the shared counter to 1, although the second page gets nothing; 20 is then number 2 for
  // both.
  stream.tell(1, 10);
  stream.publish(20);
  const seen = (follower: typeof first) => follower.received.map((message) => Object(message).event);
  expect([seen(first), seen(second)]).toEqual([[10, 20], [20]]);
  expect(stream.subscribe(first).seq).toBe(2);
});

test("tells of the first follower and of the last one, also when its page is destroyed", () => {
  const told: boolean[] = [];
  const stream = new Stream(
    "session",
    null,
    () => null,
    (followed) => told.push(followed),
  );
  const [first, second] = [page(1), page(2)];
  for (const follower of [first, second, second]) stream.subscribe(follower);
  stream.unsubscribe(1);
  expect(told).toEqual([true]);
  // This page subscribed twice, but its end drops both subscriptions at once. It was the last
  // follower, hence the false.
  second.destroy();
  first.destroy();
  expect(told).toEqual([true, false]);
});
