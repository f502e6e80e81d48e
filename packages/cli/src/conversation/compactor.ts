// Compactions and branch summaries: one at a time, each of which can be stopped.
import { inEnglish, type Sentence, sentencesOf, unlessAborted } from "@tolvan-ai/base";
import type { CompactionOutcome, CompactionReason } from "../api/events";
import type { NavigateOptions } from "../api/extension-api";
import { textOf } from "../api/messages";
import type { SessionEntry } from "../session-manager";
import { carriedOver } from "./carried-over";
import { branchContext, contextItems, contextTokens, estimateAll, isNote, modelMessages } from "./context";
import type { ConversationParts } from "./parts";
import { firstKeptIndex, type SummaryRequest, summarize } from "./summaries";

type Source = SummaryRequest["source"];

interface Work {
  readonly source: Source;
  readonly controller: AbortController;
  readonly ended: Promise<unknown>;
}

export interface Move {
  /**
   * True only when a branch summary was given up; the leaf then stays where it was.
   */
  cancelled: boolean;
  editorText?: string;
}

function failed(sentences: readonly Sentence[]): CompactionOutcome {
  return { sentences, errorMessage: inEnglish(sentences) };
}

export class Compactor {
  /**
   * Set by `exclusively` and cleared by its `release`, so `abort` and `ended` can reach the
   * running work.
   */
  private work: Work | undefined;

  constructor(private readonly parts: ConversationParts) {}

  /** There while something is being summarized; it never rejects. */
  get ended(): Promise<unknown> | undefined {
    return this.work?.ended;
  }

  abort(source?: Source): void {
    // This only signals. The work counts as running until its task has come to an end, so a caller
    // that needs it gone must wait for `ended`.
    if (source === undefined || this.work?.source === source) this.work?.controller.abort();
  }

  /** The context has grown into the reserve, and there is an older part to summarize. */
  isDue(): boolean {
    const model = this.parts.model();
    const { enabled, reserveTokens } = this.parts.settingsManager.getCompactionSettings(model);
    // `contextTokens` knows no number between a compaction and the next reply. Taking 0 then keeps
    // one compaction from setting off another.
    const tokens = this.parts.sessionManager.readBranch(contextTokens) ?? 0;
    // With a window of 100,000 and a reserve of 20,000, this is due from 80,001 tokens on. The
    // plan is made last, as it reads the whole branch, and "threshold" keeps it from forcing a cut
    // through a short context.
    return enabled && tokens > model.contextWindow - reserveTokens && this.plan("threshold").older.length > 0;
  }

  compact(reason: CompactionReason, instructions?: string): Promise<CompactionOutcome> {
    return this.exclusively("compaction", async (signal, release) => {
      this.parts.emit({ type: "compaction_start", reason });
      // A failure while writing becomes an outcome, so `compaction_end` follows it too and the
      // caller reads the error from the result.
      const outcome = await this.writeCompaction(reason, instructions, signal).catch((error: unknown) =>
        failed([{ key: "failure.notCompacted" }, ...sentencesOf(error)]),
      );
      // In one step with the event: its listeners may begin the next work, and nobody else may before they know.
      release();
      this.parts.emit({ type: "compaction_end", ...outcome });
      this.parts.hooks?.afterCompaction(reason, outcome);
      return outcome;
    });
  }

  /** A user's message is moved in front of, so that it can be sent again; any other entry becomes the leaf. */
  async move(entryId: string, options: NavigateOptions): Promise<Move> {
    const { sessionManager } = this.parts;
    const target = sessionManager.getEntry(entryId);
    if (!target) throw new Error(`The session has no entry ${entryId}.`);
    const asked = target.type === "message" && target.message.role === "user" ? target.message : undefined;
    const leafId = asked ? target.parentId : sessionManager.endOf(target.id);
    const fromId = sessionManager.getLeafId();
    // Read before the leaf moves, because `entriesLeft` compares the present branch with the one
    // that leads to the new leaf.
    const messages = options.summarize ? contextItems(this.entriesLeft(leafId)).map((item) => item.message) : [];
    const moved = { cancelled: false, ...(asked && { editorText: textOf(asked.content) }) };
    if (fromId === null || messages.length === 0) {
      sessionManager.moveLeaf(leafId);
      return moved;
    }
    return this.exclusively("branch", async (signal) => {
      const request = { source: "branch", messages, instructions: options.customInstructions } as const;
      const written = await summarize(this.parts, request, signal);
      // The leaf has not been moved yet, so stopping the summary, or an error in it, leaves the
      // conversation where it was.
      if (!written) return { cancelled: true };
      sessionManager.moveLeaf(leafId);
      sessionManager.append({ type: "branch_summary", fromId, ...written });
      return moved;
    });
  }

  private entriesLeft(leafId: string | null): SessionEntry[] {
    const { sessionManager } = this.parts;
    const staying = new Set<string>();
    // Walks from the new leaf up to the root; the check on the set ends the walk if parents form a
    // circle. On a branch A, B, C, D with B as the new leaf, A and B stay, and C and D are
    // returned.
    for (let id = leafId; id !== null && !staying.has(id); id = sessionManager.getEntry(id)?.parentId ?? null) {
      staying.add(id);
    }
    return sessionManager.getBranch().filter((entry) => !staying.has(entry.id));
  }

  private async exclusively<Value>(
    source: Source,
    task: (signal: AbortSignal, release: () => void) => Promise<Value>,
  ): Promise<Value> {
    const controller = new AbortController();
    const release = () => {
      // `compact` releases early and `finally` releases again. Without the comparison, the second
      // call would clear work that a listener began in between.
      if (this.work?.controller === controller) this.work = undefined;
    };
    // The task starts a microtask later, when `work` is already set below, so even its first event
    // finds the work in place. An error thrown at once also becomes a rejection this way.
    const result = Promise.resolve()
      .then(() => task(controller.signal, release))
      .finally(release);
    this.work = { source, controller, ended: Promise.allSettled([result]) };
    return result;
  }

  private plan(reason: CompactionReason) {
    const { sessionManager, settingsManager } = this.parts;
    const model = this.parts.model();
    const context = branchContext(sessionManager.getBranch());
    const { items } = context;
    const { keepRecentTokens } = settingsManager.getCompactionSettings(model);
    let first = firstKeptIndex(items, keepRecentTokens, model.contextWindow / 2);
    if (first === 0 && reason !== "threshold") {
      // It is short by our estimate, yet must shrink: keep only the last request, or failing that nothing.
      const lastRequest = items.findLastIndex(({ message }) => message.role === "user" && !isNote(message));
      // With the last request at index 3 of 5, items 0 to 2 are summarized. If it is at 0, or
      // there is none, all 5 are, since a cut at 0 would leave nothing to summarize.
      first = lastRequest > 0 ? lastRequest : items.length;
    }
    const older = items.slice(0, first).map((item) => item.message);
    return { context, older, firstKeptEntryId: items[first]?.entryId ?? "" };
  }

  private async writeCompaction(
    reason: CompactionReason,
    instructions: string | undefined,
    signal: AbortSignal,
  ): Promise<CompactionOutcome> {
    const { sessionManager, hooks } = this.parts;
    const { context, older, firstKeptEntryId } = this.plan(reason);
    if (older.length === 0) return failed([{ key: "failure.nothingToCompact" }]);
    // A refusal by the hook ends the same way as a stop: as aborted, with nothing written.
    if (hooks && !(await unlessAborted(hooks.mayCompact(reason, instructions), signal))) return { aborted: true };

    const branch = sessionManager.getBranch();
    // Counted before the new entry is appended, after which `contextTokens` would no longer know
    // the number. The estimate covers a second compaction with no reply since the first.
    const tokensBefore = contextTokens(branch) ?? estimateAll(modelMessages(context));
    // An id that is not on the branch gives -1, which is passed on below as the branch's length:
    // no entry is kept.
    const kept = branch.findIndex(({ id }) => id === firstKeptEntryId);
    // The messages begin where the last compaction left off, so its summary goes along as
    // `earlier`; otherwise the new summary would lose everything before that.
    const request: SummaryRequest = {
      source: "compaction",
      messages: older,
      earlier: context.summary,
      instructions,
      carriedOver: carriedOver(branch, {
        firstKept: kept < 0 ? branch.length : kept,
        commands: hooks?.backgroundCommands() ?? [],
        contextWindow: this.parts.model().contextWindow,
      }),
    };
    const written = await summarize(this.parts, request, signal);
    if (!written) return { aborted: true };
    sessionManager.append({ type: "compaction", tokensBefore, firstKeptEntryId, ...written });
    return { result: { summary: written.summary, tokensBefore } };
  }
}
