// The messages that wait for a run to take them.
import type { CustomMessageInput, MessageContent } from "../api/messages";

export type Incoming =
  | {
      readonly kind: "user";
      readonly typed: string;
      readonly content: MessageContent;
      readonly onStored?: (() => void) | undefined;
    }
  | { readonly kind: "custom"; readonly message: CustomMessageInput };

export type Lane = "steering" | "followUp";
export type QueuedTexts = Record<Lane, string[]>;

const isUser = (incoming: Incoming) => incoming.kind === "user";

export class MessageQueue {
  private readonly lanes: Record<Lane, Incoming[]> = { steering: [], followUp: [] };
  private readonly onTextsChange: (texts: QueuedTexts) => void;

  constructor(onTextsChange: (texts: QueuedTexts) => void) {
    this.onTextsChange = onTextsChange;
  }

  /** The user's messages as typed, oldest first. */
  texts(): QueuedTexts {
    const typed = (lane: Lane) => this.lanes[lane].filter(isUser).map((incoming) => incoming.typed);
    return { steering: typed("steering"), followUp: typed("followUp") };
  }

  add(lane: Lane, incoming: Incoming): void {
    this.lanes[lane].push(incoming);
    if (isUser(incoming)) this.onTextsChange(this.texts());
  }

  /** "one-at-a-time" counts the user's messages only: notifications do not each cost a request. */
  take(lane: Lane, mode: "one-at-a-time" | "all"): Incoming[] {
    const waiting = this.lanes[lane];
    const first = waiting.findIndex(isUser);
    const second = mode === "all" ? -1 : waiting.findIndex((incoming, place) => place > first && isUser(incoming));
    // What follows a message may belong to it.
    const taken = waiting.splice(0, second === -1 ? waiting.length : second);
    if (taken.some(isUser)) this.onTextsChange(this.texts());
    return taken;
  }

  takeCustom(): Incoming[] {
    return this.remove((incoming) => !isUser(incoming));
  }

  /** Takes the user's messages back. Notifications stay: the user never saw them wait. */
  clear(): QueuedTexts {
    const texts = this.texts();
    this.remove(isUser);
    this.onTextsChange(this.texts());
    return texts;
  }

  private remove(matches: (incoming: Incoming) => boolean): Incoming[] {
    const { steering, followUp } = this.lanes;
    this.lanes.steering = steering.filter((incoming) => !matches(incoming));
    this.lanes.followUp = followUp.filter((incoming) => !matches(incoming));
    return [...steering, ...followUp].filter(matches);
  }
}
