// One run: from the message that starts it, through replies and their calls, until nothing is left to answer.
import { setMaxListeners } from "node:events";
import { type AssistantMessage, failureOf, type Model, type ToolCallPart } from "@tolvan-ai/ai";
import { sentencesOf, type TaskQueue, unlessAborted } from "@tolvan-ai/base";
import { type CustomMessageInput, textOf } from "../api/messages";
import type { RunOutcome } from "../api/records";
import type { Compactor } from "./compactor";
import type { History } from "./history";
import type { ConversationParts } from "./parts";
import type { Incoming, MessageQueue } from "./queue";
import { endingReply, type Replies } from "./replies";

export interface RunParts {
  readonly parts: ConversationParts;
  readonly history: History;
  readonly replies: Replies;
  readonly compactor: Compactor;
  readonly queue: MessageQueue;
  /** Messages on their way to the queue. */
  readonly intake: TaskQueue;
  /** Messages that wait for the start of a run. */
  readonly nextTurn: CustomMessageInput[];
}

export interface RunReport {
  readonly outcome: RunOutcome;
  readonly lastReply: AssistantMessage | undefined;
  /** False when a message of the user, or even the run's failure, could not be written. */
  readonly isStored: boolean;
}

/** "more": the model has results to read. */
type TurnEnd = RunOutcome | "more";

const CUT_OFF =
  "The reply reached the output limit, so this call may be incomplete and was not run. Make it again, in smaller pieces.";

export class Run {
  private readonly with: RunParts;
  private readonly controller = new AbortController();
  readonly signal = this.controller.signal;
  /** The first message's entry. */
  private turnId: string | undefined;
  private looked = false;
  private isStored = true;
  private model: Model | undefined;
  private lastReply: AssistantMessage | undefined;
  /** A compaction that failed or was cancelled is not tried again after every reply. */
  private compactionFailed = false;

  constructor(parts: RunParts) {
    this.with = parts;
    setMaxListeners(0, this.signal);
  }

  /** False once the run has had its last look at the queue. */
  get takesMessages(): boolean {
    return !this.looked && !this.signal.aborted;
  }

  abort(): void {
    this.controller.abort();
  }

  /** Never rejects: whatever goes wrong ends the run with a reply that says so. */
  async work(messages: readonly Incoming[]): Promise<RunReport> {
    const { parts, history, queue } = this.with;
    let outcome = await this.guarded(async () => {
      this.deliver(messages, () => parts.hooks?.beforeFirstMessage());
      await this.prepare(messages);
      return this.turns();
    });
    this.looked = true;
    outcome = await this.guarded(async () => {
      for (const incoming of queue.takeCustom()) history.deliver(incoming);
      if (this.turnId !== undefined) await parts.hooks?.beforeSettled(this.turnId);
      return outcome;
    });
    return { outcome: this.signal.aborted ? "aborted" : outcome, lastReply: this.lastReply, isStored: this.isStored };
  }

  private async guarded(step: () => Promise<RunOutcome>): Promise<RunOutcome> {
    try {
      return await step();
    } catch (error) {
      this.lastReply = endingReply(this.model, sentencesOf(error));
      if (!this.with.history.addFailure(this.lastReply)) this.isStored = false;
      return "error";
    }
  }

  /** What the user wrote and cannot be stored waits in the queue, where they get it back. */
  private deliver(messages: readonly Incoming[], before = () => {}): void {
    const { history, queue } = this.with;
    const left = [...messages];
    try {
      before();
      for (const incoming of messages) {
        const id = history.deliver(incoming, this.turnId);
        this.turnId ??= id;
        left.shift();
      }
    } catch (error) {
      for (const incoming of left) if (incoming.kind === "user") queue.add("steering", incoming);
      this.isStored = false;
      throw error;
    }
  }

  private async prepare(messages: readonly Incoming[]): Promise<void> {
    const { parts, history, nextTurn } = this.with;
    this.model = parts.model();
    const texts = messages.map((each) => textOf(each.kind === "user" ? each.content : each.message.content));
    const prepared = parts.hooks?.afterFirstMessage(texts.join("\n\n"), this.turnId);
    const added = prepared && (await unlessAborted(prepared, this.signal));
    for (const message of [...nextTurn.splice(0), ...(added ?? [])]) history.deliver({ kind: "custom", message });
  }

  private async turns(): Promise<RunOutcome> {
    const { history, intake } = this.with;
    while (!this.signal.aborted) {
      const end = await this.turn();
      if (end === "aborted" || end === "terminated") return end;
      if (end !== "error") await this.compactWhenDue();
      // What was sent in answer to the last events, "compaction_end" above all, still belongs to this run.
      await unlessAborted(intake.ended(), this.signal);
      if (this.signal.aborted && end === "completed") return "aborted";
      if (this.signal.aborted) break;

      const next = this.look(end);
      this.deliver(next);
      if (next.length > 0 || end === "more") continue;
      this.looked = true;
      return end;
    }
    // The last reply is how callers tell a stopped run from a finished one, also after a reopening.
    this.lastReply = endingReply(this.model);
    history.add(this.lastReply);
    return "aborted";
  }

  private look(end: TurnEnd): Incoming[] {
    const { queue, parts } = this.with;
    const steering = queue.take("steering", parts.settingsManager.getSteeringMode());
    if (steering.length > 0 || end === "more") return steering;
    return queue.take("followUp", parts.settingsManager.getFollowUpMode());
  }

  private async turn(): Promise<TurnEnd> {
    const reply = await this.reply();
    this.lastReply = reply;
    if (reply.stopReason === "aborted" || reply.stopReason === "error") return reply.stopReason;
    const { parts, history } = this.with;
    const calls = reply.content.filter((part) => part.type === "toolCall");
    let terminated = false;
    if (reply.stopReason === "length") for (const call of calls) this.refuseCutCall(call);
    else terminated = await parts.runCalls(calls, this.signal, (result) => history.add(result));
    parts.hooks?.afterTurn(reply);
    if (terminated) return "terminated";
    return calls.length > 0 ? "more" : "completed";
  }

  private async reply(): Promise<AssistantMessage> {
    const { replies, compactor, parts } = this.with;
    const reply = await replies.next(this.signal);
    const tooLong = failureOf(reply)?.kind === "context-too-long";
    if (!tooLong || this.signal.aborted || !parts.settingsManager.getCompactionEnabled()) return reply;
    const { result } = await compactor.compact("overflow");
    return result ? replies.next(this.signal) : reply;
  }

  private async compactWhenDue(): Promise<void> {
    const { compactor } = this.with;
    if (this.compactionFailed || this.signal.aborted || !compactor.isDue()) return;
    const { result } = await compactor.compact("threshold");
    this.compactionFailed = result === undefined;
  }

  private refuseCutCall({ id: toolCallId, name: toolName, arguments: args }: ToolCallPart): void {
    const { parts, history } = this.with;
    const content = [{ type: "text" as const, text: CUT_OFF }];
    parts.emit({ type: "tool_execution_start", toolCallId, toolName, args });
    parts.emit({ type: "tool_execution_end", toolCallId, toolName, result: { content }, isError: true });
    history.add({ role: "toolResult", toolCallId, toolName, content, isError: true, timestamp: Date.now() });
  }
}
