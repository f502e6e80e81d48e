// The item of each tool call, be it a row, a card or a subagent, and what is kept of a call beside its item.

import type { ToolCallPart, ToolResultMessage } from "@tolvan-ai/ai";
import type { ApprovalRecord } from "../../../shared/decisions";
import type { CardItem, PlanItem, ToolItem, TranscriptItem, TranscriptStep } from "../../../shared/transcript";
import { field } from "../../base/fields";
import { AGENT_TOOL_NAME, startAgent } from "../agent-rows";
import { cardTool, endCard, startCard, unansweredCard, visualOf } from "../transcript-cards";
import { contentText, endStep, fullOutputPath, outputCut, startStep, tail } from "../transcript-steps";
import type { ItemMaker } from "./items";
import { SubagentRows } from "./subagents";

/**
 * A result as readResult boils it down, before it is known whether it will end a card, a subagent
 * or a row.
 */
interface CallResult extends Pick<ToolItem, "output" | "cut" | "images"> {
  readonly isError: boolean;
  readonly details: unknown;
}

interface Timing {
  readonly startedAt: number;
  readonly durationMs: number | null;
}

function endedRow(
  id: string,
  step: TranscriptStep,
  { isError, details, output, cut, images }: CallResult,
  { startedAt, durationMs }: Timing,
  approval: ApprovalRecord | null,
): ToolItem {
  // A failed call goes through endStep as well, so a command that exited with code 2 still shows
  // its code.
  const status = isError ? "failed" : "done";
  const ended = endStep(step, details, output);
  return { kind: "tool", id, step: ended, status, output, cut, images, approval, startedAt, durationMs };
}

/** All tables are by call id. */
export class CallItems {
  readonly subagents = new SubagentRows();
  /**
   * The HTML of each visual, kept here because its card carries only the title.
   */
  readonly visuals = new Map<string, string>();
  readonly fullOutputs = new Map<string, string>();
  /** The seconds after which questions were answered with their recommended options. */
  readonly countdowns = new Map<string, number>();
  /** The session file does not name them, so they outlive a rebuild. */
  readonly planFiles = new Map<string, string>();
  /**
   * Rows and cards are held only while their call is open: `start` puts them in and `end` takes
   * them out. Calls from the session file never enter these two tables.
   */
  private readonly rows = new Map<string, ToolItem>();
  private readonly cards = new Map<string, CardItem>();

  constructor(private readonly make: ItemMaker) {}

  reset(): void {
    this.subagents.reset();
    // The maps are emptied in place and not replaced, so a reference held elsewhere stays valid.
    for (const table of [this.visuals, this.fullOutputs, this.countdowns, this.rows, this.cards]) table.clear();
  }

  start(id: string, toolName: string, args: unknown): TranscriptItem {
    // The card is tried first. A card tool whose arguments do not fit gives none and goes on to
    // become an ordinary row.
    const card = this.openCard(id, toolName, args);
    if (card) {
      this.cards.set(id, card);
      return card;
    }
    // Subagents keep their own state and get no entry in `rows`. For that reason `update` and
    // `end` turn to them when an id has no row.
    if (toolName === AGENT_TOOL_NAME) return this.subagents.start(id, args);
    return this.keepRow({
      kind: "tool",
      id,
      step: startStep(toolName, args, this.make.options.cwd),
      status: "running",
      output: "",
      cut: null,
      images: [],
      approval: null,
      startedAt: Date.now(),
      durationMs: null,
    });
  }

  update(id: string, partialResult: unknown): TranscriptItem | undefined {
    const details = field(partialResult, "details");
    const row = this.rows.get(id);
    if (!row) return this.subagents.update(id, details);
    const text = contentText(partialResult);
    // A partial result replaces the output and is not appended to it. The cut is measured on the
    // whole text, before `tail` shortens it.
    return this.keepRow({ ...row, output: tail(text), cut: outputCut(details, text) });
  }

  approve(id: string, approval: ApprovalRecord): ToolItem | undefined {
    const row = this.rows.get(id);
    // The clock starts again at the approval, so the time spent waiting for it does not show as
    // running time. A call without an open row gives nothing.
    return row && this.keepRow({ ...row, approval, startedAt: Date.now() });
  }

  namePlanFile(id: string, file: string): PlanItem | undefined {
    // Stored before the card is looked up, so the name is kept even when no card is open; openCard
    // picks it up later.
    this.planFiles.set(id, file);
    const card = this.cards.get(id);
    if (card?.kind !== "plan") return undefined;
    const named = { ...card, file };
    this.cards.set(id, named);
    return named;
  }

  /** `durationMs` leaves out the wait for an approval, and is null for a call that never ran. */
  end(id: string, returned: unknown, isError: boolean, durationMs: number | null): TranscriptItem | undefined {
    const now = Date.now();
    // Reading the result also stores the path of the full output, so this has to run for cards and
    // subagents too, not just for rows.
    const result = this.readResult(id, returned, isError);
    const card = this.cards.get(id);
    const row = this.rows.get(id);
    // Taken out before the item is built, so a late update or approval finds no open row to bring
    // back.
    this.cards.delete(id);
    this.rows.delete(id);
    if (card) return this.closeCard(card, result, { startedAt: now, durationMs: null });
    if (!row) return this.subagents.endCall(id, result.details, isError);
    // The start is counted back from the end: ending at 10000 after 3000 ms gives 7000. A call
    // that never ran has null, which counts as 0 here but stays null in the row.
    return endedRow(id, row.step, result, { startedAt: now - (durationMs ?? 0), durationMs }, row.approval);
  }

  /** A call from the session file. One without a result failed at `calledAt`. */
  stored(
    { id, name, arguments: args }: ToolCallPart,
    calledAt: number,
    message: ToolResultMessage | undefined,
    approval: ApprovalRecord | null,
  ): TranscriptItem {
    // Without a message the call counts as failed, with empty details and output.
    const result = this.readResult(id, message, message ? message.isError : true);
    const endedAt = message?.timestamp ?? calledAt;
    const durationMs = message?.durationMs ?? null;
    const card = this.openCard(id, name, args);
    // A plan or questions without a result get their unanswered state here. A visual has no such
    // state, so it goes on to closeCard, where the error turns it into a failed row.
    const left = card && !message && unansweredCard(card);
    if (left) return left;
    if (card) return this.closeCard(card, result, { startedAt: endedAt, durationMs });
    // The message's timestamp marks the end, so the duration is taken off to get the start.
    const startedAt = endedAt - (durationMs ?? 0);
    if (name === AGENT_TOOL_NAME) {
      return this.subagents.storedCall(startAgent(id, args, startedAt), result.details, result.isError);
    }
    return endedRow(id, startStep(name, args, this.make.options.cwd), result, { startedAt, durationMs }, approval);
  }

  keepFullOutput(id: string, details: unknown): void {
    const path = fullOutputPath(details);
    // A result without a path leaves an earlier entry alone.
    if (path) this.fullOutputs.set(id, path);
  }

  private keepRow(row: ToolItem): ToolItem {
    this.rows.set(row.id, row);
    return row;
  }

  private readResult(id: string, returned: unknown, isError: boolean): CallResult {
    const details = field(returned, "details");
    const text = contentText(returned);
    this.keepFullOutput(id, details);
    const images = this.make.toolImages(id, returned);
    // outputCut must get the whole text. For 8001 characters the row keeps 8000 and reports 1 as
    // cut; given the tail, it would report none.
    return { isError, details, output: tail(text), cut: outputCut(details, text), images };
  }

  private openCard(id: string, toolName: string, args: unknown): CardItem | undefined {
    const visual = visualOf(toolName, args);
    // Happens for live and stored calls alike, so the HTML is there again after a rebuild.
    if (visual) this.visuals.set(id, visual.html);
    const card = startCard(id, toolName, args);
    // startCard leaves a plan's file null. The name comes from the table that `reset` spares.
    return card?.kind === "plan" ? { ...card, file: this.planFiles.get(id) ?? null } : card;
  }

  /** A card that failed, or whose result does not say how it ended, becomes a row that shows the output. */
  private closeCard(card: CardItem, result: CallResult, timing: Timing): TranscriptItem {
    // The countdown is read at this moment, so it must be in the table before the call ends. Null
    // means that no countdown answered the questions.
    const ended = result.isError ? undefined : endCard(card, result.details, this.countdowns.get(card.id) ?? null);
    if (ended) return ended;
    // No visual card is left to show the HTML. For the other kinds of card there is nothing to
    // delete.
    this.visuals.delete(card.id);
    // endStep returns a step of kind "other" unchanged, so the row keeps the tool's name and an
    // empty summary.
    return endedRow(card.id, { kind: "other", name: cardTool(card), summary: "" }, result, timing, null);
  }
}
