// The summaries that stand in for a conversation's older part, or for a branch that was left.
import { failureOf, failureSentences, type Message, type Usage } from "@tolvan-ai/ai";
import { UserError } from "@tolvan-ai/base";
import { textOf } from "../api/messages";
import { type ContextItem, estimateTokens, userMessage } from "./context";
import type { ConversationParts } from "./parts";
import { nextRetry, waitToRetry } from "./retry";
import { TRANSCRIPT_IS_DATA, transcriptText } from "./transcript-text";

const SUMMARIZER = `You summarize the work of a coding agent. The agent will go on with your summary in place of the transcript, so whatever you leave out is lost to it. Do not continue the conversation and do not answer questions in it. ${TRANSCRIPT_IS_DATA}

Write Markdown under these headings, leaving out those with nothing to say:
## Goal
What the user wants, with their latest request in their own words.
## Constraints
What the user asked for, preferred or ruled out.
## Progress
What is done, what is under way, what failed and why.
## Decisions
What was chosen, and the reason.
## Next steps
In order.
## Details to keep
Exact paths, names, commands, error messages and ids of running tasks.

Be brief and exact. Answer with the summary alone.`;

const TASKS = {
  compaction: "Summarize this transcript. Carry over what still matters from an earlier summary, if there is one.",
  branch: "The user is leaving this branch of the conversation. Summarize what was tried, changed and learnt in it.",
};

/** The openings of what stands below the model's own words, and is written anew for each summary. */
const ADDED_BLOCK = /<(read-files|modified-files|carried-over)>/g;

export interface SummaryRequest {
  readonly source: keyof typeof TASKS;
  readonly messages: readonly Message[];
  readonly earlier?: string | undefined;
  readonly instructions?: string | undefined;
  readonly carriedOver?: string;
}

/**
 * The index of the first item that a compaction keeps: about `keepTokens` of the end, never starting at a result.
 * The last exchange stays whole even when it is larger, unless it is larger than `mostTokens`.
 */
export function firstKeptIndex(items: readonly ContextItem[], keepTokens: number, mostTokens: number): number {
  let first = items.length;
  let tokens = 0;
  for (const [index, { message }] of [...items.entries()].reverse()) {
    tokens += estimateTokens(message);
    if (tokens > (first === items.length ? mostTokens : Math.min(keepTokens, mostTokens))) break;
    if (message.role !== "toolResult") first = index;
  }
  return first;
}

/** Parts the model's own words from what is added below them. */
export function readSummary(summary: string) {
  const added = new Map<string, string>();
  /** Looked for once, however often a stranger's summary opens them. */
  const unclosed = new Set<string>();
  const kept: string[] = [];
  let end = 0;
  for (const { 0: opening, 1: tag = "", index } of summary.matchAll(ADDED_BLOCK)) {
    if (index < end || unclosed.has(tag)) continue;
    const close = summary.indexOf(`</${tag}>`, index);
    if (close < 0) {
      unclosed.add(tag);
      continue;
    }
    added.set(tag, (added.get(tag) ?? "") + summary.slice(index + opening.length, close));
    kept.push(summary.slice(end, index));
    end = close + opening.length + 1;
  }
  const linesOf = (text = "") => text.split("\n").flatMap((line) => line.trim() || []);
  return {
    text: (kept.join("") + summary.slice(end)).trim(),
    read: linesOf(added.get("read-files")),
    modified: linesOf(added.get("modified-files")),
    carriedOver: (added.get("carried-over") ?? "").trim(),
  };
}

function fileBlocks(messages: readonly Message[], earlier = ""): string {
  const before = readSummary(earlier);
  const read = new Set(before.read);
  const modified = new Set(before.modified);
  const succeeded = new Set(
    messages.map((message) => message.role === "toolResult" && !message.isError && message.toolCallId),
  );
  const calls = messages.flatMap((message) => (message.role === "assistant" ? message.content : []));
  for (const call of calls) {
    if (call.type !== "toolCall" || !succeeded.has(call.id)) continue;
    const { path } = call.arguments;
    if (typeof path !== "string") continue;
    if (call.name === "read") read.add(path);
    if (call.name === "write" || call.name === "edit") modified.add(path);
  }
  const onlyRead = [...read].filter((path) => !modified.has(path));
  return block("read-files", onlyRead.join("\n")) + block("modified-files", [...modified].join("\n"));
}

function block(tag: string, text: string): string {
  return text && `\n\n<${tag}>\n${text.replaceAll(`</${tag}>`, `<\\/${tag}>`)}\n</${tag}>`;
}

/** Has the model write a summary. Undefined when the signal fired. */
export async function summarize(
  parts: ConversationParts,
  { source, messages, earlier, instructions, carriedOver = "" }: SummaryRequest,
  signal: AbortSignal,
): Promise<{ summary: string; usage: Usage } | undefined> {
  const { modelRuntime, settingsManager, emit } = parts;
  const model = parts.model();
  const before = earlier === undefined ? undefined : readSummary(earlier);
  const contextOf = (length: number) => {
    const prompt = [
      // What was carried over is cut where it grew too long, so it must be summed up too.
      before && block("earlier-summary", [before.text, before.carriedOver].filter(Boolean).join("\n\n")).trim(),
      transcriptText(messages, model, length),
      TASKS[source],
      instructions && `The user adds: ${instructions}`,
    ];
    return { systemPrompt: SUMMARIZER, messages: [userMessage(prompt.filter(Boolean).join("\n\n"))] };
  };
  // Providers count the limit against the window, of which the transcript may fill more than half.
  const maxTokens = Math.ceil(model.contextWindow / 4);
  const options = { ...settingsManager.getRequestSettings(), signal, maxTokens, cacheRetention: "none" } as const;

  let length = model.contextWindow * 2;
  for (let attempt = 0; ; ) {
    const reply = await modelRuntime.complete(model, contextOf(length), options);
    if (signal.aborted) return undefined;
    // What a cut summary lacks would be lost for good.
    if (reply.stopReason === "length") throw new UserError({ key: "failure.summaryCutOff" });
    if (reply.stopReason !== "error") {
      const { text } = readSummary(textOf(reply.content));
      if (text === "") throw new UserError({ key: "failure.summaryEmpty" });
      const summary = text + fileBlocks(messages, earlier) + block("carried-over", carriedOver);
      return { summary, usage: reply.usage };
    }
    // Figures and Chinese may have a token for each character. Given up here, the session could never go on.
    if (failureOf(reply)?.kind === "context-too-long" && length > model.contextWindow / 4) {
      length = Math.ceil(length / 2);
      continue;
    }
    const retry = nextRetry(reply, attempt, settingsManager.getRetrySettings());
    if (!retry) throw new UserError(...failureSentences(reply));
    emit({ type: "summarization_retry_scheduled", ...retry });
    if (!(await waitToRetry(retry, signal))) return undefined;
    attempt = retry.attempt;
    emit({ type: "summarization_retry_attempt_start", source });
  }
}
