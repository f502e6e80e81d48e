// When a failed request is made again, and how long after.
import { setTimeout as sleep } from "node:timers/promises";
import { type AssistantMessage, failureOf, failureSentences } from "@tolvan-ai/ai";
import type { RetryNotice } from "../api/events";

const FIRST_DELAY_MS = 2_000;
const LONGEST_DELAY_MS = 60_000;

export function nextRetry(
  reply: AssistantMessage,
  attemptsMade: number,
  settings: { enabled: boolean; maxRetries: number },
): RetryNotice | undefined {
  const failure = failureOf(reply);
  if (failure?.kind !== "transient" || !settings.enabled || attemptsMade >= settings.maxRetries) return undefined;
  return {
    attempt: attemptsMade + 1,
    maxAttempts: settings.maxRetries,
    delayMs: failure.retryAfterMs ?? Math.min(FIRST_DELAY_MS * 2 ** attemptsMade, LONGEST_DELAY_MS),
    errorMessage: reply.errorMessage ?? "",
    sentences: failureSentences(reply),
  };
}

/** Waits before the next attempt. False when the signal cut the wait short. */
export function waitToRetry({ delayMs }: RetryNotice, signal: AbortSignal): Promise<boolean> {
  return sleep(delayMs, true, { signal }).catch(() => false);
}
