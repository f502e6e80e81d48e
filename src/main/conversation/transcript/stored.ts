// Reads the entries of a branch into the transcript that watching it would have left.

import type { AssistantMessage, ToolResultMessage } from "@tolvan-ai/ai";
import type { BashExecutionMessage, SessionEntry, SessionMessage, TurnFileRecord } from "@tolvan-ai/cli";
import { AGENT_ENDED_ENTRY, TURN_FILES_ENTRY } from "@tolvan-ai/cli";
import type { ApprovalRecord } from "../../../shared/decisions";
import type { ModelRef } from "../../../shared/models";
import type { NoticeItem, TranscriptItem } from "../../../shared/transcript";
import { type AgentEnd, agentNotification } from "../agent-rows";
import { DECISION_ENTRY, readDecision } from "../decision-records";
import { RunMeter } from "../run-usage";
import { outputCut, tail } from "../transcript-steps";
import type { CallItems } from "./calls";
import { agentEndOf, type ItemMaker, type LastReply } from "./items";
import { blockItem, isBlank } from "./reply";

/**
 * What a reading hands over so that live events can carry on the same run, with its usage so far
 * and an error line that may yet be rewritten.
 */
export interface RunState {
  readonly meter: RunMeter;
  /** An assistant message ended in this run. */
  replied: boolean;
  /** The error line of the latest reply, while a retry may still rewrite it. */
  failure: NoticeItem | undefined;
}

export function newRun(): RunState {
  return { meter: new RunMeter(), replied: false, failure: undefined };
}

/**
 * Good for one reading: items, counters and the remembered model are never reset. The items are
 * only appended to or overwritten in place, which keeps the indexes in places valid.
 */
export class BranchReader {
  readonly items: TranscriptItem[] = [];
  readonly turnIds = new Set<string>();
  private readonly results = new Map<string, ToolResultMessage>();
  private readonly approvals = new Map<string, ApprovalRecord>();
  /** Where the items stand that a later entry may change. */
  private readonly places = new Map<string, number>();
  private meter = new RunMeter();
  /** The reply that gets the next actions row. */
  private reply: LastReply | undefined;
  private failure: NoticeItem | undefined;
  /**
   * Index of the next turn record to place; it moves on by one with each turn entry that finds a
   * record.
   */
  private turnIndex = 0;
  private model: ModelRef | undefined;
  private level: string | undefined;
  /**
   * Set by the first user message. Until then, model and level changes are remembered but leave no
   * item.
   */
  private began = false;

  constructor(
    private readonly make: ItemMaker,
    private readonly calls: CallItems,
    private readonly turns: readonly TurnFileRecord[],
  ) {}

  /** Gives the run that live events go on with. */
  read(branch: readonly SessionEntry[], running: boolean): RunState {
    // A full pass of its own, because readReply builds a call's item in one go and needs its
    // result and approval at that moment.
    for (const entry of branch) this.gather(entry);
    for (const entry of branch) this.readEntry(entry);
    // Only after the last entry is it certain that no end follows for a background row.
    for (const row of this.calls.subagents.cancelOrphans()) this.replace(row);
    // A run still going gets no actions row yet; its meter goes on counting with the live events.
    if (running) return { meter: this.meter, replied: this.reply !== undefined, failure: this.failure };
    this.endReply();
    return newRun();
  }

  /** What belongs on a call's item stands after the call. */
  private gather(entry: SessionEntry): void {
    if (entry.type === "message" && entry.message.role === "toolResult") {
      this.results.set(entry.message.toolCallId, entry.message);
    } else if (entry.type === "custom" && entry.customType === DECISION_ENTRY) {
      const decision = readDecision(entry.data);
      if (decision?.kind === "approval") this.approvals.set(decision.callId, decision.record);
      // Kept on the shared CallItems rather than here, and set before the second pass builds the
      // call's item.
      if (decision?.kind === "questions") this.calls.countdowns.set(decision.callId, decision.seconds);
    }
  }

  private readEntry(entry: SessionEntry): void {
    switch (entry.type) {
      case "message":
        this.readMessage(entry.id, entry.message);
        break;
      case "model_change":
        this.changeModel({ provider: entry.provider, id: entry.modelId });
        break;
      case "thinking_level_change":
        this.changeLevel(entry.thinkingLevel);
        break;
      case "custom_message":
        if (!entry.display) break;
        // Ends the subagent's row further up, then adds the message as an item of its own. If the
        // end was already read from another entry, endTask finds no row and changes nothing.
        this.endTask(agentEndOf(entry), entry.timestamp);
        this.add(this.make.extensionMessage(entry));
        break;
      case "compaction":
        // Closes the reply first, so that its actions row stands above the summary.
        this.endReply();
        this.add(this.make.summary("compaction", entry.summary, entry.tokensBefore));
        break;
      case "branch_summary":
        this.endReply();
        this.add(this.make.summary("branch", entry.summary, null));
        break;
      case "custom":
        this.readCustom(entry.customType, entry.data, entry.timestamp);
        break;
    }
  }

  private readMessage(entryId: string, message: SessionMessage): void {
    switch (message.role) {
      case "user":
        // Must come before begin: it writes the actions row from the old meter and puts a fresh
        // one in place for this run.
        this.endReply();
        // An error that a new prompt follows was not retried, so the next reply must leave it as
        // it is.
        this.failure = undefined;
        this.began = true;
        this.meter.begin(message.timestamp);
        this.add(this.make.user(message));
        break;
      case "assistant":
        this.readReply(message);
        // Each assistant message overwrites the last, so a run of six replies gets one actions
        // row, tied to the sixth, while the meter counts all six.
        this.reply = { entryId, at: message.timestamp };
        this.meter.answer(message, null);
        break;
      case "toolResult":
        this.meter.tool(message.durationMs, message.timestamp);
        break;
      case "bashExecution":
        this.readCommand(message);
        break;
    }
  }

  private readReply(message: AssistantMessage): void {
    const { failure, make } = this;
    if (failure) {
      // The copy keeps the notice's id, by which replace finds its place; the error line becomes a
      // warning where it stands.
      this.replace({ ...failure, level: "warning", text: make.options.t("notice.retried", { error: failure.text }) });
    }
    // Taken once per message and joined with the block's index, the same form of id that
    // StreamingReply gives.
    const key = make.nextId("a");
    message.content.forEach((block, index) => {
      if (block.type === "toolCall") {
        // The result may be missing too, when the session ended before the call returned; stored()
        // then gets undefined.
        const approval = this.approvals.get(block.id) ?? null;
        this.add(this.calls.stored(block, message.timestamp, this.results.get(block.id), approval));
        return;
      }
      const item = blockItem(`${key}.${index}`, block, null);
      if (item && !isBlank(item)) this.add(item);
    });
    const ending = make.ending(message);
    this.add(ending);
    // Only an error can be rewritten by the next reply. Another ending, such as the warning after
    // a truncated text, clears the field.
    this.failure = ending?.level === "error" ? ending : undefined;
  }

  /** A command that the user ran. */
  private readCommand(message: BashExecutionMessage): void {
    const id = this.make.nextId("b");
    // Filed under the id that the item below carries, so the two must stay the same.
    this.calls.keepFullOutput(id, message);
    this.add({
      kind: "tool",
      id,
      step: { kind: "command", shell: "bash", command: message.command, outcome: null },
      status: message.exitCode === 0 ? "done" : "failed",
      output: tail(message.output),
      cut: outputCut(message, message.output),
      images: [],
      approval: null,
      startedAt: message.timestamp,
      durationMs: null,
    });
  }

  private readCustom(customType: string, data: unknown, timestamp: string): void {
    if (customType === AGENT_ENDED_ENTRY) this.endTask(agentNotification(data), timestamp);
    if (customType === TURN_FILES_ENTRY) this.addTurn();
    const decision = customType === DECISION_ENTRY ? readDecision(data) : undefined;
    // Only sandbox decisions become items here; approvals and question countdowns were gathered in
    // the first pass for their calls.
    if (decision?.kind === "sandbox") this.add(this.make.approval(decision.record));
  }

  /** The runtime reports the turns in the order of their entries on the branch. */
  private addTurn(): void {
    const turn = this.turns[this.turnIndex];
    // An entry without a matching record adds nothing and leaves the index alone.
    if (!turn) return;
    this.turnIndex += 1;
    this.turnIds.add(turn.turnId);
    this.add(this.make.turn(turn));
  }

  private changeModel(model: ModelRef): void {
    const known = this.model;
    this.model = model;
    // The new model is stored above even when this returns. Going from A to B after the first
    // prompt gives one item, and a second entry for B gives none.
    if (!this.began || !known || (known.provider === model.provider && known.id === model.id)) return;
    this.endReply();
    this.add(this.make.modelChange(known, model));
  }

  private changeLevel(level: string): void {
    const known = this.level;
    this.level = level;
    if (!this.began || known === undefined || known === level) return;
    this.endReply();
    this.add(this.make.thinkingChange(known, level));
  }

  private endTask(end: AgentEnd | undefined, timestamp: string): void {
    // The entry's time is text, while the row's start is in milliseconds; the row's duration is
    // the difference.
    const row = end && this.calls.subagents.endTask(end, Date.parse(timestamp));
    if (row) this.replace(row);
  }

  private endReply(): void {
    // Makes repeated calls harmless: without a reply there is no row, and the meter keeps what it
    // has counted.
    if (!this.reply) return;
    this.add(this.make.actions(this.reply, this.meter.usage(null)));
    this.reply = undefined;
    this.meter = new RunMeter();
  }

  private add(item: TranscriptItem | undefined): void {
    if (!item) return;
    // Only these kinds are ever replaced: agent rows when their task ends or is cancelled, notices
    // when a retry follows.
    if (item.kind === "agent" || item.kind === "notice") this.places.set(item.id, this.items.length);
    this.items.push(item);
  }

  private replace(item: TranscriptItem): void {
    const place = this.places.get(item.id);
    if (place !== undefined) this.items[place] = item;
  }
}
