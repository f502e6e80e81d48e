// One subscription for all views of a page that read the same stream, and the state its events add up to.
import type { StreamUpdate, WindowBridge } from "../shared/channels";

/** Views hear of a burst of events once a frame, however many it holds. */
const FRAME_MS = 16;

type Subscribe = WindowBridge["subscribe"];
export type Reduce<State, Event> = (state: State, event: Event) => State;

export interface StreamStore<State> {
  readonly subscribe: (listener: () => void) => () => void;
  /** Null until the snapshot has come, and again once nobody listens. */
  readonly read: () => State | null;
}

/** Follows a stream until the returned function is called, which may be before the subscription stands. */
export function follow<Snapshot, Event>(
  subscribe: Subscribe,
  stream: string,
  key: string | null,
  onUpdate: (update: StreamUpdate<Snapshot, Event>) => void,
  onFailure = (error: unknown) => console.error(`The ${stream} stream failed`, error),
): () => void {
  let ended = false;
  const stopping = subscribe(stream, key, (update) => {
    // The stream's name decides what it carries; the caller names both.
    if (!ended) onUpdate(update as StreamUpdate<Snapshot, Event>);
  }).catch(onFailure);
  return () => {
    ended = true;
    void stopping.then((stop) => stop?.());
  };
}

export function createStreamStore<State, Event>(
  subscribe: Subscribe,
  stream: string,
  key: string | null,
  reduce: Reduce<State, Event>,
  onState?: (state: State, before: State | null) => void,
): StreamStore<State> {
  const listeners = new Set<() => void>();
  const changed = oncePerFrame(() => {
    for (const listener of listeners) listener();
  });
  let state: State | null = null;
  let stop: (() => void) | undefined;

  function update(next: StreamUpdate<State, Event>): void {
    const before = state;
    if (next.kind === "snapshot") state = next.snapshot;
    else if (state !== null) state = reduce(state, next.event);
    if (state !== null) onState?.(state, before);
    changed();
  }

  return {
    read: () => state,
    subscribe(listener) {
      listeners.add(listener);
      stop ??= follow(subscribe, stream, key, update);
      return () => {
        listeners.delete(listener);
        if (listeners.size > 0) return;
        stop?.();
        stop = undefined;
        state = null;
      };
    },
  };
}

/** The first call runs at once; those that follow within a frame become one at its end. */
function oncePerFrame(run: () => void): () => void {
  let resting = false;
  let due = false;
  return function call() {
    due = resting;
    if (resting) return;
    resting = true;
    setTimeout(() => {
      resting = false;
      if (due) call();
    }, FRAME_MS);
    run();
  };
}
