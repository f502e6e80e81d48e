// The way of a message to the agent: held while the context is compacted, queued during a run, taken back on request.
import { setImmediate } from "node:timers/promises";
import { sentencesOf } from "@tolvan-ai/base";
import { type GoalCommand, goalMessage } from "../../../shared/goal";
import { type LoopSchedule, loopMessage } from "../../../shared/loops";
import type { Base64Image, QueueAction, QueueState, WrittenMessage } from "../../../shared/session";
import { tell } from "../../../shared/strings";
import { writtenMessage } from "../../conversation/message-text";
import type { SessionGoals } from "./goals";
import type { SessionCore } from "./options";

interface Message {
  readonly text: string;
  readonly attachments: readonly Base64Image[];
  readonly streamingBehavior: "steer" | "followUp";
  /** The runtime would not take the message, so it is written down nowhere. */
  readonly onRefused: (() => void) | undefined;
}

function imageParts(images: readonly Base64Image[]) {
  return images.map(({ mimeType, data }) => ({ type: "image" as const, mimeType, data }));
}

export class MessageQueue {
  private held: Message[] = [];
  /** What waits in the runtime's queue, which gives back only texts. */
  private queued: Message[] = [];
  /** Handed to the runtime, which has neither queued nor stored them yet: a hook or an image can take long. */
  private readonly arriving = new Set<Message>();
  private keepsSome = false;

  constructor(
    private readonly session: SessionCore,
    private readonly goals: SessionGoals,
    private readonly onSend: () => void,
  ) {}

  state(): QueueState {
    const { agent } = this.session;
    const held = this.held.map(({ text }) => text);
    return { steering: agent.getSteeringMessages(), followUp: [...agent.getFollowUpMessages(), ...held] };
  }

  publish(): void {
    this.queued = this.queued.filter((message) => this.waits(message));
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

  /** Starts a run, or steers the one that goes on. */
  prompt(text: string, attachments: readonly Base64Image[] = [], onRefused?: () => void): void {
    this.send({ text, attachments, streamingBehavior: "steer", onRefused });
  }

  /** Starts a run, or waits for the end of the one that goes on. */
  followUp(text: string, attachments: readonly Base64Image[], onRefused?: () => void): void {
    this.send({ text, attachments, streamingBehavior: "followUp", onRefused });
  }

  goal(command: GoalCommand): void {
    this.prompt(goalMessage(command));
  }

  loop(prompt: string, schedule: LoopSchedule): void {
    if (schedule.kind === "self-paced" && !prompt.trim()) throw new Error("A loop Tolvan paces needs a prompt.");
    this.prompt(loopMessage(prompt, schedule));
  }

  sendHeld(): void {
    if (this.held.length === 0 || this.session.agent.isCompacting) return;
    for (const message of this.held.splice(0)) this.send(message);
    this.publish();
  }

  /** Gives the messages that go back into the message box. */
  take(action: QueueAction): WrittenMessage[] {
    const { agent, options } = this.session;
    const { steering, followUp } = this.state();
    if (action.kind === "take-all") {
      const taken = [...this.written(steering, "steer"), ...this.written(followUp, "followUp")];
      this.held = [];
      agent.clearQueue();
      this.publish();
      return taken;
    }
    // The runtime empties its queue only as a whole, so one message can be taken only when no other waits.
    const alone = steering.length + followUp.length === 1 && this.held.length === 0;
    if (!alone || (action.steer ? steering : followUp)[0] !== action.text) throw new Error(options.t("queue.notAlone"));
    const sent = this.queued.findLast(({ text }) => text === action.text);
    const taken = this.written([action.text], action.steer ? "steer" : "followUp");
    agent.clearQueue();
    if (action.kind === "send-now") this.prompt(action.text, sent?.attachments, sent?.onRefused);
    return action.kind === "edit" ? taken : [];
  }

  /** The waiting texts of one lane with their images. Of messages with the same text, the oldest have left first. */
  private written(texts: readonly string[], lane: Message["streamingBehavior"]): WrittenMessage[] {
    const sent = [...this.queued, ...this.arriving].filter(({ streamingBehavior }) => streamingBehavior === lane);
    if (lane === "followUp") sent.push(...this.held);
    return texts.map((text, place) => {
      const fromEnd = texts.slice(place).filter((other) => other === text).length;
      const images = sent.filter((message) => message.text === text).at(-fromEnd)?.attachments ?? [];
      return writtenMessage([{ type: "text", text }, ...imageParts(images)]);
    });
  }

  private send(message: Message): void {
    this.onSend();
    if (!this.session.agent.isCompacting) {
      void this.deliver(message);
      return;
    }
    this.held.push(message);
    this.publish();
  }

  private async deliver(message: Message): Promise<void> {
    const { text, attachments, streamingBehavior } = message;
    // With images the runtime runs no command: the text goes to the model.
    const mayBeCommand = attachments.length === 0;
    const done = mayBeCommand ? this.goals.expect(text) : undefined;
    const images = imageParts(attachments);
    const onStored = () => {
      this.arriving.delete(message);
      // Messages that left the queue together are stored in one go; the others' turn is yet to come.
      queueMicrotask(() => this.keep(true));
    };
    // A command is never stored, and may work for as long as a run.
    if (!(mayBeCommand && text.trimStart().startsWith("/"))) this.arriving.add(message);
    try {
      await this.session.agent.prompt(text, { streamingBehavior, images, onStored });
      if (this.waits(message)) this.queued.push(message);
    } catch (error) {
      this.session.notice("error", tell(sentencesOf(error), this.session.options.t));
      message.onRefused?.();
    } finally {
      if (this.arriving.delete(message)) this.keep(false);
      done?.();
    }
  }

  private keep(atOnce: boolean): void {
    const { steering, followUp } = this.state();
    const arriving = [...this.arriving].filter((message) => !this.waits(message));
    const messages = [
      ...this.written(steering, "steer"),
      ...this.written(followUp, "followUp"),
      ...arriving.map(({ text, attachments }) => writtenMessage([{ type: "text", text }, ...imageParts(attachments)])),
    ];
    // The usual message finds nothing kept, and its reply does not wait for the disk.
    if (messages.length === 0 && !this.keepsSome) return;
    if (atOnce || messages.length > 0) this.keepsSome = messages.length > 0;
    const text = messages.flatMap((message) => message.text || []).join("\n\n");
    const attachments = messages.flatMap((message) => message.attachments);
    this.session.options.onUnsent?.(this.session.id, { text, attachments }, atOnce);
  }

  private waits({ text, streamingBehavior }: Message): boolean {
    const { agent } = this.session;
    return (streamingBehavior === "steer" ? agent.getSteeringMessages() : agent.getFollowUpMessages()).includes(text);
  }
}
