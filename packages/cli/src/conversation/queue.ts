// The messages that wait for a run to take them.
import { type CustomMessageInput, type MessageContent, textOf } from "../api/messages";
import type { QueuedMessages, WaitingWords } from "../api/records";

export type Incoming =
  | {
      readonly kind: "user";
      readonly typed: string;
      readonly tag?: unknown;
      readonly content: MessageContent;
      /** What the user typed of it, where it holds more. */
      readonly words?: string | undefined;
      readonly onStored?: (() => void) | undefined;
    }
  | { readonly kind: "custom"; readonly message: CustomMessageInput };

type Lane = keyof QueuedMessages;

const isUser = (incoming: Incoming) => incoming.kind === "user";

export class MessageQueue {
  private readonly lanes: Record<Lane, Incoming[]> = { steering: [], followUp: [] };

  constructor(private readonly onChange: (messages: QueuedMessages) => void) {}

  /** The user's messages. */
  list(): QueuedMessages {
    const of = (lane: Lane) => this.lanes[lane].filter(isUser).map(({ typed, tag }) => ({ text: typed, tag }));
    return { steering: of("steering"), followUp: of("followUp") };
  }

  words(): WaitingWords {
    const of = (lane: Lane) => this.lanes[lane].filter(isUser).map(({ words, content }) => words ?? textOf(content));
    return { steering: of("steering"), followUp: of("followUp") };
  }

  get isEmpty(): boolean {
    return this.lanes.steering.length + this.lanes.followUp.length === 0;
  }

  add(lane: Lane, incoming: Incoming): void {
    this.lanes[lane].push(incoming);
    if (isUser(incoming)) this.onChange(this.list());
  }

  /** "one-at-a-time" counts the user's messages only: notifications do not each cost a request. */
  take(lane: Lane, mode: "one-at-a-time" | "all"): Incoming[] {
    const waiting = this.lanes[lane];
    const first = waiting.findIndex(isUser);
    const second = mode === "all" ? -1 : waiting.findIndex((incoming, place) => place > first && isUser(incoming));
    // What follows a message may belong to it.
    const taken = waiting.splice(0, second === -1 ? waiting.length : second);
    if (taken.some(isUser)) this.onChange(this.list());
    return taken;
  }

  takeCustom(): Incoming[] {
    return this.remove((incoming) => !isUser(incoming));
  }

  /** Takes the user's messages back. Notifications stay: the user never saw them wait. */
  clear(): QueuedMessages {
    const messages = this.list();
    this.remove(isUser);
    this.onChange(this.list());
    return messages;
  }

  private remove(matches: (incoming: Incoming) => boolean): Incoming[] {
    const { steering, followUp } = this.lanes;
    this.lanes.steering = steering.filter((incoming) => !matches(incoming));
    this.lanes.followUp = followUp.filter((incoming) => !matches(incoming));
    return [...steering, ...followUp].filter(matches);
  }
}
