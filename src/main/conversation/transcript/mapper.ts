// Turns the runtime's events into changes of the transcript.

import type { AssistantMessage, AssistantMessageEvent } from "@tolvan-ai/ai";
import type { Sentence } from "@tolvan-ai/base";
import type { AgentSessionEvent, SessionEntry, SessionMessage, TurnFileRecord } from "@tolvan-ai/cli";
import { AGENT_ENDED_ENTRY } from "@tolvan-ai/cli";
import type { ModelRef } from "../../../shared/models";
import type { DecisionRecord } from "../../../shared/session";
import { inWords } from "../../../shared/strings";
import type { NoticeLevel, SessionActivity, TranscriptItem } from "../../../shared/transcript";
import { unreachable } from "../../../shared/unreachable";
import { type AgentEnd, agentNotification } from "../agent-rows";
import { ActivityTracker } from "./activity";
import { CallItems } from "./calls";
import { added, changed, type TranscriptEvent } from "./events";
import { agentEndOf, ItemMaker, type ItemOptions, type LastReply } from "./items";
import { StreamingReply } from "./reply";
import { BranchReader, newRun } from "./stored";

export interface MapperOptions extends ItemOptions {
  /** The last assistant message of the current branch. */
  readonly lastReply: () => LastReply | undefined;
}

type EventOf<Type extends AgentSessionEvent["type"]> = Extract<AgentSessionEvent, { type: Type }>;
/**
 * Both events carry the attempt, the delay and the error, so `retrying` and `retryText` can serve
 * either.
 */
type RetryEvent = EventOf<"auto_retry_start" | "summarization_retry_scheduled">;

function activity(next: SessionActivity): TranscriptEvent {
  return { kind: "activity", activity: next };
}

/** Numbers the items that it makes, so one mapper serves one transcript. */
export class TranscriptMapper {
  /**
   * Shared with `calls` and with the reader of stored branches, so that all items of the
   * transcript draw from one counter.
   */
  private readonly make: ItemMaker;
  private readonly calls: CallItems;
  private activity: ActivityTracker;
  /**
   * What the current run has gathered: its meter, whether a reply came, and a failure that a retry
   * may still rewrite. `endRun` and `itemsFor` replace it whole.
   */
  private run = newRun();
  /**
   * Set from an assistant's `message_start` to its `message_end`, and dropped by a rebuild.
   */
  private reply: StreamingReply | undefined;
  /** The turns that have an item. */
  private turnIds = new Set<string>();
  /** When the latest request went out, until its first update comes. */
  private requestAt: number | undefined;
  /**
   * Measured at the first update of a reply and handed to the meter at its end. It stays null when
   * no update came.
   */
  private firstTokenMs: number | null = null;

  constructor(private readonly options: MapperOptions) {
    this.make = new ItemMaker(options);
    this.calls = new CallItems(this.make);
    this.activity = new ActivityTracker(options.cwd);
  }

  /** Never fails: extensions put values of their own into events, and the run must go on whatever they are. */
  map(event: AgentSessionEvent): TranscriptEvent[] {
    // The calls of subagents and scripts have logs of their own.
    if ("parentToolCallId" in event && event.parentToolCallId !== undefined) return [];
    try {
      return this.mapEvent(event);
    } catch (error) {
      console.error(`The event ${event.type} cannot be shown`, error);
      return [];
    }
  }

  /** The transcript of a stored branch. Live events go on from where the branch stands. */
  itemsFor(branch: readonly SessionEntry[], turns: readonly TurnFileRecord[], running: boolean): TranscriptItem[] {
    this.reply = undefined;
    this.requestAt = undefined;
    this.activity = new ActivityTracker(this.options.cwd);
    // Has to come before the read below, which fills the calls again from the branch. Resetting
    // afterwards would lose the rows that later live events need to find.
    this.calls.reset();
    const reader = new BranchReader(this.make, this.calls, turns);
    // With `running` true the last run stays open, and the run returned here is the one that live
    // events carry on and `endRun` closes.
    this.run = reader.read(branch, running);
    // Taken over from the reader, so that a later event for one of these turns changes its item
    // instead of adding a second.
    this.turnIds = reader.turnIds;
    return reader.items;
  }

  notice(level: NoticeLevel, text: string): TranscriptEvent {
    return { kind: "item_added", item: this.make.notice(level, text) };
  }

  modelChange(from: ModelRef, to: ModelRef): TranscriptEvent {
    return { kind: "item_added", item: this.make.modelChange(from, to) };
  }

  thinkingChange(from: string, to: string): TranscriptEvent {
    return { kind: "item_added", item: this.make.thinkingChange(from, to) };
  }

  decided(decision: DecisionRecord): TranscriptEvent[] {
    switch (decision.kind) {
      case "approval":
        return changed(this.calls.approve(decision.callId, decision.record));
      case "sandbox":
        return added(this.make.approval(decision.record));
      case "questions":
        // No event yet: the seconds are only noted, and the card reads them when the call ends
        // with its answers.
        this.calls.countdowns.set(decision.callId, decision.seconds);
        return [];
      default:
        return unreachable(decision);
    }
  }

  planFile(id: string, file: string): TranscriptEvent[] {
    return changed(this.calls.namePlanFile(id, file));
  }

  fileOfPlan(id: string): string | undefined {
    return this.calls.planFiles.get(id);
  }

  visualHtml(id: string): string | undefined {
    return this.calls.visuals.get(id);
  }

  /** The path as the session recorded it: check it with `isOutputFile` before opening it. */
  fullOutput(stepId: string): string | undefined {
    return this.calls.fullOutputs.get(stepId);
  }

  private mapEvent(event: AgentSessionEvent): TranscriptEvent[] {
    switch (event.type) {
      case "agent_start":
        this.run.meter.begin(Date.now());
        return [{ kind: "run", running: true }];
      case "turn_start":
        // Starts the wait for the first update, which `updateReply` turns into `firstTokenMs`.
        this.requestAt = Date.now();
        return this.activity.change({ kind: "waiting" });
      case "message_start":
        return this.startMessage(event.message);
      case "message_update":
        return this.updateReply(event.assistantMessageEvent);
      case "message_end":
        return event.message.role === "assistant" ? this.endReply(event.message) : [];
      case "tool_execution_start":
        return added(this.calls.start(event.toolCallId, event.toolName, event.args));
      case "tool_execution_update":
        return changed(this.calls.update(event.toolCallId, event.partialResult));
      case "tool_execution_end":
        // Calls with a parent returned early in `map`, so their time is not counted on top of the
        // parent's.
        this.run.meter.tool(event.durationMs, Date.now());
        return changed(this.calls.end(event.toolCallId, event.result, event.isError, event.durationMs ?? null));
      case "entry_appended":
        return this.entryAppended(event.entry);
      case "turn_files":
        return this.turnFiles(event.turn);
      case "compaction_start":
        return this.startCompaction();
      case "compaction_end":
        // Clears both activities before the line about the outcome is added, whether the
        // compaction succeeded, was cancelled or failed.
        return [activity({ kind: "idle" }), ...this.activity.change({ kind: "none" }), ...this.compacted(event)];
      case "auto_retry_start":
        // A failed reply already has a line, which this rewrites. The summarization retry below
        // adds a notice of its own instead and leaves the run's failure alone.
        return [this.retrying(event), ...this.failureLine("warning", this.retryText(event))];
      case "auto_retry_end":
        return [activity({ kind: "idle" }), ...this.retried(event)];
      case "summarization_retry_scheduled":
        return [this.retrying(event), this.notice("warning", this.retryText(event))];
      case "summarization_retry_attempt_start":
        // A retried compaction shows its activity again, since the wait for the retry had replaced
        // it. Other sources show none.
        return event.source === "compaction" ? this.startCompaction() : [];
      case "agent_settled":
        // The actions row is added before the run is reported as over.
        return [...this.activity.change({ kind: "none" }), ...this.endRun(), { kind: "run", running: false }];
      default:
        return [];
    }
  }

  private startMessage(message: SessionMessage): TranscriptEvent[] {
    if (message.role === "user") return added(this.make.user(message));
    // The number is taken when the reply starts, so its blocks have their ids while it streams and
    // keep them to the end.
    if (message.role === "assistant") this.reply = new StreamingReply(this.make.nextId("a"));
    if (message.role !== "custom" || !message.display) return [];
    // The same end may also come as an appended entry. Here it finishes the row first and then
    // adds the notice that tells of it.
    return [...this.endTask(agentEndOf(message), message.timestamp), ...added(this.make.extensionMessage(message))];
  }

  private updateReply(update: AssistantMessageEvent): TranscriptEvent[] {
    // Only the first update finds `requestAt` set. Clearing it keeps later ones from measuring
    // again.
    if (this.requestAt !== undefined) this.firstTokenMs = Date.now() - this.requestAt;
    this.requestAt = undefined;
    return [...(this.reply?.update(update) ?? []), ...this.activity.follow(update)];
  }

  private endReply(message: AssistantMessage): TranscriptEvent[] {
    // A reply whose start was not seen, for instance because a rebuild came in between, gets a new
    // number and is shown from its final message.
    const reply = this.reply ?? new StreamingReply(this.make.nextId("a"));
    this.run.replied = true;
    this.run.meter.answer(message, this.firstTokenMs);
    this.reply = undefined;
    this.requestAt = undefined;
    this.firstTokenMs = null;
    const ending = this.make.ending(message);
    // Kept so that a retry event can rewrite this very notice. Stopped and cut-off replies are no
    // failures and are not kept.
    if (ending?.level === "error") this.run.failure = ending;
    // The text comes first, so that the line about how the reply ended stands below it.
    return [...reply.end(message), ...added(ending), ...this.activity.change({ kind: "none" })];
  }

  private endRun(): TranscriptEvent[] {
    const { meter, replied } = this.run;
    // Replaced before the row is made, so the next run starts clean; the meter and the flag were
    // taken out above.
    this.run = newRun();
    this.calls.subagents.settle();
    // `lastReply` may still find a reply of an earlier run, so it is asked only when this run had
    // one. Otherwise the old reply would get a second row.
    const reply = replied ? this.options.lastReply() : undefined;
    return added(reply && this.make.actions(reply, meter.usage(Date.now())));
  }

  private entryAppended(entry: SessionEntry): TranscriptEvent[] {
    if (entry.type !== "custom" || entry.customType !== AGENT_ENDED_ENTRY) return [];
    // The time of the entry is used, not the present, so the duration is the same when the branch
    // is read later.
    return this.endTask(agentNotification(entry.data), Date.parse(entry.timestamp));
  }

  private endTask(end: AgentEnd | undefined, at: number): TranscriptEvent[] {
    return changed(end && this.calls.subagents.endTask(end, at));
  }

  private turnFiles(turn: TurnFileRecord): TranscriptEvent[] {
    // Must be asked before the turn is noted in the next step, or each turn would seem to have an
    // item already.
    const shown = this.turnIds.has(turn.turnId);
    this.turnIds.add(turn.turnId);
    return shown ? changed(this.make.turn(turn)) : added(this.make.turn(turn));
  }

  private startCompaction(): TranscriptEvent[] {
    return [activity({ kind: "compacting" }), ...this.activity.change({ kind: "compacting" })];
  }

  private compacted(event: EventOf<"compaction_end">): TranscriptEvent[] {
    const { result, aborted, errorMessage } = event;
    if (result) return added(this.make.summary("compaction", result.summary, result.tokensBefore));
    if (aborted) return [this.notice("info", this.options.t("notice.compactionCancelled"))];
    return errorMessage ? [this.notice("error", this.told(event, errorMessage))] : [];
  }

  private retrying(event: RetryEvent): TranscriptEvent {
    const { attempt, maxAttempts, delayMs } = event;
    const error = this.told(event, event.errorMessage);
    // Given as a point in time and not as a delay, so a countdown can be drawn from it: at 10_000
    // with a delay of 1500 it is 11_500.
    return activity({ kind: "retrying", attempt, maxAttempts, at: Date.now() + delayMs, error });
  }

  private retryText(event: RetryEvent): string {
    const { attempt, maxAttempts: max, delayMs } = event;
    const error = this.told(event, event.errorMessage);
    // Rounded up, so that a wait of 1500 ms reads as 2 seconds and a short one does not read as 0.
    return this.options.t("notice.retrying", { attempt, max, seconds: Math.ceil(delayMs / 1000), error });
  }

  private retried(event: EventOf<"auto_retry_end">): TranscriptEvent[] {
    const { success, attempt: attempts, finalError = "" } = event;
    const key = attempts === 1 ? "notice.retryFailedOne" : "notice.retryFailed";
    const error = this.told(event, finalError);
    // After a success nothing is added; the line about the retry stays as it is.
    return success ? [] : this.failureLine("error", this.options.t(key, { attempts, error }));
  }

  /** An event's failure in the interface language, or `english` where it has no more than that. */
  private told({ sentences }: { sentences?: readonly Sentence[] }, english: string): string {
    return sentences ? inWords(sentences, this.options.t) : english;
  }

  /** Rewrites the failed attempt's error in its place, so that one failure takes one line. */
  private failureLine(level: NoticeLevel, text: string): TranscriptEvent[] {
    const { failure } = this.run;
    // Cleared at once, because the next attempt may fail too and needs a line of its own.
    // Otherwise a later event would overwrite this one.
    this.run.failure = undefined;
    // The spread keeps the id, which is how the window finds the line to replace. Without a
    // failure to rewrite, the text becomes a new notice.
    return failure ? changed({ ...failure, level, text }) : [this.notice(level, text)];
  }
}
