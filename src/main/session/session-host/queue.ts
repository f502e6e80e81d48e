// The way of a message to the agent: held while the context is compacted, queued during a run, taken back on request.
import { setImmediate } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { sentencesOf, UserError } from "@tolvan-ai/base";
import { splitUserMessage, type WaitingWords } from "@tolvan-ai/cli";
import { type GoalCommand, goalMessage } from "../../../shared/goal";
import { type LoopSchedule, loopMessage } from "../../../shared/loops";
import type { Base64Image, QueueAction, QueueState, WrittenMessage } from "../../../shared/session";
import { inWords } from "../../../shared/strings";
import { writtenMessage } from "../../conversation/message-text";
import type { SessionExtensions } from "./extensions";
import type { SessionGoals } from "./goals";
import type { SessionHub } from "./options";

type OnRefused = (message: WrittenMessage) => void;

interface Message {
  readonly text: string;
  readonly attachments: readonly Base64Image[];
  readonly streamingBehavior: "steer" | "followUp";
  /** The runtime would not take the message, so it is written down nowhere. */
  readonly onRefused: OnRefused | undefined;
  /** What the user typed of a text that the application put together. */
  readonly words?: string | undefined;
}

function imageParts(images: readonly Base64Image[]) {
  return images.map(({ mimeType, data }) => ({ type: "image" as const, mimeType, data }));
}

function sentByExtension(text: string): Message {
  return { text, attachments: [], streamingBehavior: "followUp", onRefused: undefined };
}

function asWritten({ text, attachments }: Message): WrittenMessage {
  return writtenMessage([{ type: "text", text }, ...imageParts(attachments)]);
}

function joined(messages: readonly WrittenMessage[]): WrittenMessage {
  const text = messages.flatMap((message) => message.text || []).join("\n\n");
  return { text, attachments: messages.flatMap((message) => message.attachments) };
}

export class SessionQueue {
  private held: Message[] = [];
  /** Handed to the runtime, and not in the session's file yet. Oldest first. */
  private unsent: readonly Message[] = [];
  private keepsSome = false;
  private isQuitting = false;

  constructor(
    private readonly session: SessionHub,
    private readonly goals: SessionGoals,
    private readonly extensions: SessionExtensions,
  ) {}

  state(): QueueState {
    const { steering, followUp } = this.session.agent.getQueue();
    return {
      arriving: this.waiting().arriving.map(({ text }) => text),
      steering: steering.map(({ text }) => text),
      followUp: [...followUp, ...this.held].map(({ text }) => text),
    };
  }

  publish(): void {
    const queue = this.state();
    this.session.publish({ kind: "queue", queue });
    // Not at once: a message that has left the queue is not in the session's file yet.
    this.keep(false);
  }

  /** Settles when every message sent so far would outlast a kill. Most are in the session's file by then. */
  async secure(): Promise<void> {
    await setImmediate();
    this.keep(true);
  }

  /** What the user typed of the messages that have not come as far as the agent's own queue. */
  wordsOnTheWay(): WaitingWords {
    const messages = [...this.waiting().arriving, ...this.held];
    const of = (behavior: Message["streamingBehavior"]) =>
      messages
        .filter(({ streamingBehavior }) => streamingBehavior === behavior)
        .map(({ text, words }) => words ?? splitUserMessage(text).text);
    return { steering: of("steer"), followUp: of("followUp") };
  }

  /** Whether a message is on its way to its run. */
  isSending(): boolean {
    return this.waiting().arriving.length > 0;
  }

  /** To be called before a quit ends the session: what it refuses then stays kept, and comes back at the next start. */
  quit(): void {
    this.isQuitting = true;
  }

  /** Starts a run, or steers the one that goes on. */
  prompt(text: string, attachments: readonly Base64Image[] = [], onRefused?: OnRefused, words?: string): void {
    this.send({ text, attachments, streamingBehavior: "steer", onRefused, words });
  }

  /** Starts a run, or waits for the end of the one that goes on. */
  followUp(text: string, attachments: readonly Base64Image[], onRefused?: OnRefused, words?: string): void {
    this.send({ text, attachments, streamingBehavior: "followUp", onRefused, words });
  }

  goal(command: GoalCommand, words?: string): void {
    this.prompt(goalMessage(command), [], undefined, words && `/goal ${command.kind} ${words}`);
  }

  loop(prompt: string, schedule: LoopSchedule, words?: string): void {
    if (schedule.kind === "self-paced" && !prompt.trim()) throw new Error("A loop Tolvan paces needs a prompt.");
    this.prompt(loopMessage(prompt, schedule), [], undefined, words && loopMessage(words, schedule));
  }

  sendHeld(): void {
    if (this.held.length === 0 || this.session.agent.isCompacting) return;
    for (const message of this.held.splice(0)) this.send(message);
    this.publish();
  }

  /** What waits goes back to the user: sent now, each message would fail like the one before it. */
  giveBack(): void {
    const taken = this.take({ kind: "take-all" });
    if (taken.length > 0) this.session.options.onGivenBack?.(this.session.id, joined(taken));
  }

  /** Gives the messages that go back into the message box. */
  take(action: QueueAction): WrittenMessage[] {
    const { agent } = this.session;
    const { queued } = this.waiting();
    if (action.kind === "take-all") {
      const taken = [...queued, ...this.held].map(asWritten);
      this.held = [];
      this.forget(queued);
      agent.clearQueue();
      this.publish();
      return taken;
    }
    // The runtime empties its queue only as a whole, so one message can be taken only when no other waits.
    const [message, ...others] = [...queued, ...this.held];
    const { steering, followUp } = this.state();
    const [text] = action.steer ? steering : followUp;
    if (!message || others.length > 0 || text !== action.text) throw new UserError({ key: "queue.notAlone" });
    this.held = [];
    this.forget(queued);
    agent.clearQueue();
    if (action.kind === "send-now") this.send({ ...message, streamingBehavior: "steer" });
    return action.kind === "edit" ? [asWritten(message)] : [];
  }

  /** What waits in the runtime's queue, and what is still on its way there: a hook or an image can take long. */
  private waiting(): { queued: Message[]; arriving: Message[] } {
    const { steering, followUp } = this.session.agent.getQueue();
    const queued = [...steering, ...followUp].map(
      ({ text, tag }) => this.unsent.find((message) => message === tag) ?? sentByExtension(text),
    );
    return { queued, arriving: this.unsent.filter((message) => !queued.includes(message)) };
  }

  /** With images the runtime runs no command: the text goes to the model. */
  private isCommand({ text, attachments }: Message): boolean {
    const [, name = ""] = /^\s*\/(\S+)/.exec(text) ?? [];
    return attachments.length === 0 && this.session.agent.extensionRunner.getCommand(name) !== undefined;
  }

  private forget(messages: readonly Message[]): void {
    this.unsent = this.unsent.filter((message) => !messages.includes(message));
  }

  private send(message: Message): void {
    this.extensions.expectAnswers();
    if (!this.session.agent.isCompacting) {
      void this.deliver(message);
      return;
    }
    this.held.push(message);
    this.publish();
  }

  private async deliver(message: Message): Promise<void> {
    const { text, attachments, streamingBehavior, words } = message;
    // A command is never stored, and may work for as long as a run.
    if (this.isCommand(message)) this.goals.expect(text);
    else this.unsent = [...this.unsent, message];
    // Most have arrived by then, and show as what they have become.
    void setImmediate().then(() => this.showArriving());
    const images = imageParts(attachments);
    const onStored = () => {
      this.forget([message]);
      this.showArriving();
      // Messages that left the queue together are stored in one go; the others' turn is yet to come.
      queueMicrotask(() => this.keep(true));
    };
    try {
      await this.session.agent.prompt(text, { streamingBehavior, images, words, tag: message, onStored });
      this.goals.followLoops();
    } catch (error) {
      this.session.notice("error", inWords(sentencesOf(error), this.session.options.t));
      message.onRefused?.(asWritten(message));
    } finally {
      // Neither queued nor stored: it was refused, or a hook has dealt with it.
      if (!this.isQuitting && this.waiting().arriving.includes(message)) {
        this.forget([message]);
        this.showArriving();
        this.keep(false);
      }
    }
  }

  private showArriving(): void {
    const queue = this.state();
    if (!isDeepStrictEqual(queue.arriving, this.session.snapshot.queue.arriving))
      this.session.publish({ kind: "queue", queue });
  }

  private keep(atOnce: boolean): void {
    const { queued, arriving } = this.waiting();
    const messages = [...queued, ...this.held, ...arriving].map(asWritten);
    // The usual message finds nothing kept, and its reply does not wait for the disk.
    if (messages.length === 0 && !this.keepsSome) return;
    if (atOnce || messages.length > 0) this.keepsSome = messages.length > 0;
    this.session.options.onUnsent?.(this.session.id, joined(messages), atOnce);
  }
}
