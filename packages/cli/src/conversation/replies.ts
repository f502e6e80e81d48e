// Streams the model's next reply, and asks again while the failure is one that passes.
import { type AssistantMessage, emptyUsage, failureSentences, type Model } from "@tolvan-ai/ai";
import { inEnglish, type Sentence } from "@tolvan-ai/base";
import { measuredTokens } from "./context";
import type { History } from "./history";
import { withNotes } from "./notes";
import type { ConversationParts } from "./parts";
import { nextRetry, waitToRetry } from "./retry";

/**
 * Requests a reply, stores it in the history and repeats the request after a delay while nextRetry
 * allows it. The loop in next decides; stream makes a single request and reports its first event
 * back. Between the two, the retry field holds the controller of an announced retry, and clearing
 * it goes together with the end event.
 */
const RETRY_CANCELLED: readonly Sentence[] = [{ key: "failure.retryCancelled" }];

function emptyReply(model: Model | undefined, timestamp: number): AssistantMessage {
  const { api = "", provider = "", id = "" } = model ?? {};
  return {
    role: "assistant",
    content: [],
    api,
    provider,
    model: id,
    usage: emptyUsage(),
    stopReason: "stop",
    timestamp,
  };
}

/** How a run that ends outside a request tells why. */
export function endingReply(model: Model | undefined, sentences?: readonly Sentence[]): AssistantMessage {
  const reply = { ...emptyReply(model, Date.now()), durationMs: 0 };
  if (!sentences) return { ...reply, stopReason: "aborted" };
  const diagnostics = [{ kind: "permanent", sentences }];
  return { ...reply, stopReason: "error", errorMessage: inEnglish(sentences), diagnostics };
}

export class Replies {
  /** From "auto_retry_start" to "auto_retry_end". */
  private retry: AbortController | undefined;

  constructor(
    private readonly parts: ConversationParts,
    private readonly history: History,
  ) {}

  get isRetrying(): boolean {
    return this.retry !== undefined;
  }

  abortRetry(): void {
    this.retry?.abort();
  }

  async next(runSignal: AbortSignal): Promise<AssistantMessage> {
    let attempt = 0;
    let signal = runSignal;
    try {
      for (;;) {
        // The first event of a repeated request ends the retry as a success. From then on
        // abortRetry has nothing to abort, and only the run's signal stops the stream.
        const reply = await this.stream(signal, () => this.retry && this.endRetry(attempt));
        const retry = signal.aborted
          ? undefined
          : nextRetry(reply, attempt, this.parts.settingsManager.getRetrySettings());
        if (!retry) {
          if (attempt > 0) this.endLastAttempt(attempt, reply);
          return reply;
        }
        // Counts from 1. With maxRetries 3, a lasting transient failure makes four requests, with
        // waits of 2, 4 and 8 seconds unless the failure names its own delay.
        attempt = retry.attempt;
        this.retry = new AbortController();
        // Covers both the wait and the next request, so either the run or abortRetry can stop
        // them.
        signal = AbortSignal.any([runSignal, this.retry.signal]);
        this.parts.emit({ type: "auto_retry_start", ...retry });
        if (!(await waitToRetry(retry, signal))) return reply;
      }
    } finally {
      // Still set when the wait was cut short, or when the repeated request was aborted or threw
      // before its first event. Without this, the announced retry would never end.
      if (this.retry) this.endRetry(attempt, RETRY_CANCELLED);
    }
  }

  /**
   * An error is announced even if the first event already ended the retry as a success. An aborted
   * reply is left to the finally block in next.
   */
  private endLastAttempt(attempt: number, reply: AssistantMessage): void {
    if (reply.stopReason === "error") this.endRetry(attempt, failureSentences(reply));
    else if (this.retry && reply.stopReason !== "aborted") this.endRetry(attempt);
  }

  /**
   * Cleared before the event goes out, so listeners already see isRetrying as false.
   */
  private endRetry(attempt: number, sentences?: readonly Sentence[]): void {
    this.retry = undefined;
    const end = sentences ? { success: false, finalError: inEnglish(sentences), sentences } : { success: true };
    this.parts.emit({ type: "auto_retry_end", attempt, ...end });
  }

  private async stream(signal: AbortSignal, onFirstUpdate: () => void): Promise<AssistantMessage> {
    const parts = this.parts;
    const { sessionManager, emit } = parts;
    const model = parts.model();
    // Messages, first date and token count come from this one reading of the branch, so they agree
    // with each other.
    const branch = sessionManager.getBranch();
    const { messages, firstDate } = withNotes(branch);
    const context = { systemPrompt: parts.systemPrompt(firstDate), messages, tools: parts.tools() };
    const thinkingLevel = parts.thinkingLevel();
    emit({ type: "turn_start" });
    const stream = parts.modelRuntime.stream(model, context, {
      ...parts.settingsManager.getRequestSettings(),
      signal,
      thinkingLevel,
      contextTokens: measuredTokens(branch),
      sessionId: sessionManager.getSessionId(),
      isToolCallIdTaken: this.history.isCallIdTaken,
    });

    let started = false;
    for await (const event of stream) {
      if (!started) {
        started = true;
        onFirstUpdate();
        emit({ type: "message_start", message: { ...event.partial, content: [] } });
      }
      emit({ type: "message_update", message: event.partial, assistantMessageEvent: event });
    }
    const reply = await stream.result();
    // Without a single event no message_start went out, so the reply is added whole instead of
    // finishing an open one.
    if (started) this.history.finish(reply);
    else this.history.add(reply);
    parts.hooks?.afterReply({ model, context, thinkingLevel }, reply);
    return reply;
  }
}
