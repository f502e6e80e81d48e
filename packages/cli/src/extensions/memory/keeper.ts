// When a session's memory agent runs, and what it gets to read.
import type { Message } from "@tolvan-ai/ai";
import { type InWords, type Sentence, sentencesOf, TaskQueue } from "@tolvan-ai/base";
import type { ExtensionContext } from "../../api/extension-context";
import { fastModel, transcriptText, userMessage } from "../../conversation";
import { Heard, type SessionEntry } from "../../session-manager";
import { ASK_USER_QUESTION_TOOL_NAME } from "../questions";
import { consolidatedAt, markConsolidated, memoryFolder, readMemories } from "./store";

const RECENT_MESSAGES = 40;
const TRANSCRIPT_LIMIT = 40_000;
const CONSOLIDATE_AFTER = { ms: 24 * 60 * 60_000, changes: 10 };
/** The folders whose memories a session consolidates right now. */
const atWork = new Set<string>();

/**
 * What the user and the agent said, and what the agent asked. Attached files, other calls and all results stay out: a page or a
 * file could plant in them an instruction for every later session.
 */
function spoken(entry: SessionEntry, words: string | undefined): Message[] {
  const own = words === undefined ? [] : [userMessage(words)];
  if (entry.type !== "message" || entry.message.role !== "assistant") return own;
  const content = entry.message.content.filter(
    (part) => part.type === "text" || (part.type === "toolCall" && part.name === ASK_USER_QUESTION_TOOL_NAME),
  );
  return content.length > 0 ? [{ ...entry.message, content }, ...own] : own;
}

async function isConsolidationDue(folder: string): Promise<boolean> {
  const last = await consolidatedAt(folder);
  if (atWork.has(folder) || Date.now() - last < CONSOLIDATE_AFTER.ms) return false;
  const { memories } = await readMemories(folder);
  return memories.filter(({ changedAt }) => changedAt > last).length >= CONSOLIDATE_AFTER.changes;
}

function updated(names: readonly string[], inWords: InWords): Sentence[] {
  return [{ key: "notice.memoryUpdated", values: { names: names.join(inWords([{ key: "common.comma" }])) } }];
}

export class MemoryKeeper {
  private readonly jobs = new TaskQueue();
  private readonly ended = new AbortController();
  /** How many entries were read or passed over: reading them again would bring back what the user has had forgotten. */
  private readCount = 0;
  private hasWarned = false;

  passOver({ sessionManager }: ExtensionContext): void {
    this.readCount = sessionManager.getEntries().length;
  }

  /** Never rejects: the user hears of the first failure. */
  async afterRun(ctx: ExtensionContext, wanted: { save: boolean; dream: boolean }): Promise<void> {
    const added = new Set(ctx.sessionManager.getEntries().slice(this.readCount));
    const branch = ctx.sessionManager.getBranch();
    const said = new Map(new Heard(branch).said.map(({ entry, text }) => [entry, text]));
    const unread = wanted.save ? branch.filter((entry) => added.has(entry)) : [];
    const messages = unread.flatMap((entry) => spoken(entry, said.get(entry))).slice(-RECENT_MESSAGES);
    this.passOver(ctx);
    try {
      if (messages.some(({ role }) => role === "user")) await this.save(messages, ctx);
      if (wanted.dream && (await isConsolidationDue(memoryFolder(ctx)))) await this.consolidate(ctx);
    } catch (error) {
      if (this.ended.signal.aborted || this.hasWarned) return;
      this.hasWarned = true;
      ctx.ui.notify([{ key: "notice.memoryFailed" }, ...sentencesOf(error)], "warning");
    }
  }

  /** At the user's command. Never rejects: they are told how it ended. */
  async consolidateNow(ctx: ExtensionContext): Promise<void> {
    try {
      const changed = await this.consolidate(ctx);
      ctx.ui.notify(changed.length > 0 ? updated(changed, ctx.ui.inWords) : [{ key: "notice.memoryUnchanged" }]);
    } catch (error) {
      if (!this.ended.signal.aborted) ctx.ui.notify([{ key: "notice.memoryFailed" }, ...sentencesOf(error)], "error");
    }
  }

  end(): void {
    this.ended.abort();
  }

  private consolidate(ctx: ExtensionContext): Promise<string[]> {
    return this.jobs.run(async () => {
      const { CONSOLIDATING, runMemoryAgent } = await import("./agent");
      const folder = memoryFolder(ctx);
      atWork.add(folder);
      try {
        return await runMemoryAgent(CONSOLIDATING, ctx, this.ended.signal);
      } finally {
        atWork.delete(folder);
        // After a failure too, or each run would start it again. What the session's end cut short is still to be done.
        if (!this.ended.signal.aborted) await markConsolidated(folder);
      }
    });
  }

  private save(messages: readonly Message[], ctx: ExtensionContext): Promise<void> {
    return this.jobs.run(async () => {
      const { runMemoryAgent, saving } = await import("./agent");
      const job = saving(transcriptText(messages, fastModel(ctx), TRANSCRIPT_LIMIT));
      const changed = await runMemoryAgent(job, ctx, this.ended.signal);
      if (changed.length > 0) ctx.ui.notify(updated(changed, ctx.ui.inWords));
    });
  }
}
