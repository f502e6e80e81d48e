// A stream: a snapshot for whoever subscribes, then every change as a numbered event.
import { CHANNEL_EVENT, type StreamMessage, type StreamName, type SubscribeReply } from "../../shared/channels";

/** A page that is reloaded keeps its id, and never gets to end its subscriptions. */
const ENDINGS = ["destroyed", "new-document"] as const;

/** As much of a window's page as a stream needs. */
export interface StreamTarget {
  readonly id: number;
  send(channel: string, message: unknown): void;
  on(event: (typeof ENDINGS)[number], listener: () => void): () => void;
}

interface Follower {
  readonly page: StreamTarget;
  readonly stopWatching: readonly (() => void)[];
  subscriptions: number;
}

export class Stream<Snapshot, Event = Snapshot> {
  private readonly targets = new Map<number, Follower>();
  private seq = 0;

  constructor(
    readonly name: StreamName,
    readonly key: string | null,
    readonly read: () => Snapshot,
    /** Told true when the first page starts following, false when the last one stops. */
    private readonly onFollowed?: (followed: boolean) => void,
  ) {}

  subscribe(page: StreamTarget): SubscribeReply<Snapshot> {
    const follower = this.targets.get(page.id);
    if (follower) {
      follower.subscriptions += 1;
    } else {
      const stopWatching = ENDINGS.map((ending) => page.on(ending, () => this.drop(page.id)));
      this.targets.set(page.id, { page, stopWatching, subscriptions: 1 });
      if (this.targets.size === 1) this.onFollowed?.(true);
    }
    const snapshot = this.read();
    return { seq: this.seq, snapshot };
  }

  unsubscribe(pageId: number): void {
    const follower = this.targets.get(pageId);
    if (!follower) return;
    follower.subscriptions -= 1;
    if (follower.subscriptions === 0) this.drop(pageId);
  }

  publish(event: Event): void {
    this.seq += 1;
    const message = this.message(event);
    for (const { page } of this.targets.values()) page.send(CHANNEL_EVENT, message);
  }

  /** Sends an event to one page alone. */
  tell(pageId: number, event: Event): void {
    this.seq += 1;
    this.targets.get(pageId)?.page.send(CHANNEL_EVENT, this.message(event));
  }

  follows(pageId: number): boolean {
    return this.targets.has(pageId);
  }

  /** Whether any page follows, not counting `except`. */
  hasSubscribers(except?: number): boolean {
    return [...this.targets.keys()].some((id) => id !== except);
  }

  private message(event: Event): StreamMessage<Event> {
    return { stream: this.name, key: this.key, seq: this.seq, event };
  }

  private drop(pageId: number): void {
    const follower = this.targets.get(pageId);
    if (!follower) return;
    for (const stop of follower.stopWatching) stop();
    this.targets.delete(pageId);
    if (this.targets.size === 0) this.onFollowed?.(false);
  }
}
