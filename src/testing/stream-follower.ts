// Follows a stream as a window does: every message crosses as JSON, and a reducer keeps the snapshot.
import type { Stream } from "../main/base/streams";
import type { StreamMessage } from "../shared/channels";

export interface StreamFollower<Snapshot, Event> {
  readonly snapshot: Snapshot;
  readonly events: Event[];
  /** Settles with the first snapshot, from now on, that passes the test. */
  until(test: (snapshot: Snapshot) => unknown): Promise<Snapshot>;
  stop(): void;
}

let lastPageId = 0;

export function followStream<Snapshot, Event>(
  stream: Stream<Snapshot, Event> | undefined,
  reduce: (snapshot: Snapshot, event: Event) => Snapshot,
): StreamFollower<Snapshot, Event> {
  if (!stream) throw new Error("There is no such stream.");
  const id = ++lastPageId;
  const events: Event[] = [];
  const waiting = new Set<() => void>();
  const send = (_channel: string, message: unknown) => {
    const { event }: StreamMessage<Event> = JSON.parse(JSON.stringify(message));
    events.push(event);
    snapshot = reduce(snapshot, event);
    for (const check of waiting) check();
  };
  let snapshot: Snapshot = JSON.parse(JSON.stringify(stream.subscribe({ id, send, on: () => () => {} }).snapshot));

  return {
    get snapshot() {
      return snapshot;
    },
    events,
    until: (test) =>
      new Promise((resolve) => {
        const check = () => test(snapshot) && waiting.delete(check) && resolve(snapshot);
        waiting.add(check);
        check();
      }),
    stop: () => stream.unsubscribe(id),
  };
}
