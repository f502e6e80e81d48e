// Decides what becomes of each message: it starts a run, joins the one that goes on, or is only written down.

import { TaskQueue, UserError } from "@tolvan-ai/base";
import type { DeliveryOptions, NavigateOptions, PromptOptions } from "../api/extension-api";
import type { CustomMessageInput } from "../api/messages";
import { Compactor, type Move } from "./compactor";
import { History } from "./history";
import type { ConversationParts } from "./parts";
import { type Incoming, MessageQueue } from "./queue";
import { Replies } from "./replies";
import { Run, type RunParts, type RunReport } from "./run";

/** A record, so that a promise of it does not wait for the run. */
interface StartedRun {
  readonly run: Run;
  readonly settled: Promise<RunReport>;
}

export class Conversation {
  readonly queue: MessageQueue;
  readonly replies: Replies;
  readonly compactor: Compactor;
  private readonly runParts: RunParts;
  /**
   * Everything that may start a run passes here. That keeps messages in their order, and keeps a listener that sends
   * one from starting a run while others have yet to see the present event.
   */
  private readonly intake = new TaskQueue();
  private current: StartedRun | undefined;
  private closed = false;

  constructor(private readonly parts: ConversationParts) {
    const history = new History(parts.sessionManager, parts.emit);
    this.queue = new MessageQueue((messages) => parts.emit({ type: "queue_update", ...messages }));
    this.replies = new Replies(parts, history);
    this.compactor = new Compactor(parts);
    const { queue, replies, compactor } = this;
    this.runParts = { parts, history, queue, replies, compactor, intake: this.intake, nextTurn: [] };
  }

  /** The signal of the run that goes on. */
  get signal(): AbortSignal | undefined {
    return this.current?.run.signal;
  }

  get isStreaming(): boolean {
    return this.current !== undefined;
  }

  get isCompacting(): boolean {
    return this.compactor.ended !== undefined;
  }

  get isIdle(): boolean {
    return !this.isStreaming && !this.isCompacting && !this.intake.busy;
  }

  /** Idle, and no message waits for the next run. */
  get isAtRest(): boolean {
    return this.isIdle && this.queue.isEmpty && this.runParts.nextTurn.length === 0;
  }

  /** `read` gives the message, or nothing when it was dealt with otherwise. Gives the end of the run it started. */
  async send(
    read: () => Promise<Incoming | undefined>,
    behavior?: PromptOptions["streamingBehavior"],
  ): Promise<RunReport | undefined> {
    const started = await this.intake.run(async () => {
      const incoming = await read();
      if (!incoming) return undefined;
      for (let busy = this.inTheWay(); busy; busy = this.inTheWay()) await busy;
      this.requireOpen();
      if (!this.current) {
        this.parts.model();
        // What has waited since a stop is older.
        return this.start([...this.queue.take("steering", "all"), ...this.queue.take("followUp", "all"), incoming]);
      }
      if (!behavior) throw new UserError({ key: "failure.stillAnswering" });
      this.queue.add(behavior === "steer" ? "steering" : "followUp", incoming);
      return undefined;
    });
    return started?.settled;
  }

  async sendCustom(message: CustomMessageInput, { deliverAs, triggerTurn }: DeliveryOptions = {}): Promise<void> {
    if (deliverAs === "nextTurn") {
      this.runParts.nextTurn.push(message);
      return;
    }
    const incoming = { kind: "custom", message } as const;
    const started = await this.intake.run(async () => {
      const before = this.current?.run.signal;
      for (let busy = this.inTheWay(); busy; busy = this.inTheWay()) await busy;
      if (this.current) this.queue.add(deliverAs === "followUp" ? "followUp" : "steering", incoming);
      // A run that the user has just stopped is not started again behind their back.
      else if (triggerTurn && !this.closed && !before?.aborted) return this.start([incoming]);
      else await this.writeDown(incoming);
      return undefined;
    });
    await started?.settled;
  }

  /** No run starts while the task goes on. */
  holdMessages<Value>(task: () => Promise<Value>): Promise<Value> {
    return this.intake.run(task);
  }

  /** Waits until nothing else goes on, and lets nothing begin until the task is done. */
  async whenIdle(task: () => Promise<void>): Promise<void> {
    for (let done = false; !done; ) {
      await this.waitForIdle();
      done = await this.holdMessages(async () => {
        if (this.isStreaming || this.isCompacting) return false;
        await task();
        return true;
      });
    }
  }

  async compact(instructions?: string): Promise<void> {
    if (this.isCompacting) throw new UserError({ key: "failure.alreadyCompacting" });
    while (!this.isIdle) await this.abort();
    this.requireOpen();
    const { errorMessage, sentences = [] } = await this.compactor.compact("manual", instructions);
    if (errorMessage !== undefined) throw new UserError(...sentences);
  }

  async move(entryId: string, options: NavigateOptions): Promise<Move> {
    while (this.intake.busy && !this.isStreaming && !this.isCompacting) await this.intake.ended();
    if (!this.isIdle) throw new UserError({ key: "failure.treeBusy" });
    this.requireOpen();
    return this.compactor.move(entryId, options);
  }

  /** Also stops a run that a message sent before this call is about to start. The queue stays as it is. */
  async abort(): Promise<void> {
    this.stop();
    if (this.intake.busy) {
      await this.intake.ended();
      this.stop();
    }
    await (this.current?.settled ?? this.compactor.ended);
  }

  async waitForIdle(): Promise<void> {
    while (!this.isIdle) await (this.current?.settled ?? this.compactor.ended ?? this.intake.ended());
  }

  /** From now on nothing starts a run; notifications are still written down. */
  close(): Promise<void> {
    this.closed = true;
    return this.abort();
  }

  /** The file of a closed session may be deleted or another session's by now, so nothing new may write to it. */
  requireOpen(): void {
    if (this.closed) throw new Error("The session is closed.");
  }

  /**
   * Also records what a stopped subagent has changed. In the next run's record it would stand with all that the user
   * has done to the same files since, and an undo would take that along.
   */
  private async writeDown(incoming: Incoming): Promise<void> {
    const entryId = this.runParts.history.deliver(incoming);
    if (!this.closed) await this.parts.hooks?.beforeSettled(entryId);
  }

  private stop(): void {
    this.current?.run.abort();
    this.compactor.abort();
  }

  /** What a message must wait for, since it can neither join a run nor start one. */
  private inTheWay(): Promise<unknown> | undefined {
    if (!this.current) return this.compactor.ended;
    return this.current.run.takesMessages ? undefined : this.current.settled;
  }

  private start(messages: readonly Incoming[]): StartedRun {
    const run = new Run(this.runParts);
    const settled = Promise.resolve().then(async () => this.settle(await run.work(messages)));
    const started = { run, settled };
    this.current = started;
    this.parts.emit({ type: "agent_start" });
    return started;
  }

  private settle(end: RunReport): RunReport {
    this.current = undefined;
    this.parts.emit({ type: "agent_settled", outcome: end.outcome });
    if (this.closed) return end;
    this.parts.hooks?.afterSettled(end.outcome, end.lastReply);
    // While nothing can be stored, each further run would lose the message that it took.
    if (end.outcome !== "aborted" && end.isStored) this.startQueued();
    return end;
  }

  /** A run that a tool or a failure of ours ended early may have left the user's messages waiting. */
  private startQueued(): void {
    const lane = this.queue.list().steering.length > 0 ? "steering" : "followUp";
    const messages = this.queue.take(lane, "one-at-a-time");
    if (messages.length > 0) this.start(messages);
  }
}
