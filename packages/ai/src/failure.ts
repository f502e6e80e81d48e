// Why a request failed, and whether asking again can help.

import { isRecord, isSentence, type Sentence, type SentenceKey, UserError } from "@tolvan-ai/base";
import type { AssistantMessage } from "./messages";

export interface Failure {
  kind: "transient" | "context-too-long" | "permanent";
  status?: number;
  retryAfterMs?: number;
  requestId?: string;
  /** What `errorMessage` says in English. */
  sentences?: readonly Sentence[];
}

export class RequestError extends UserError {
  constructor(
    sentences: readonly Sentence[],
    readonly failure: Failure,
  ) {
    super(...sentences);
  }
}

const TOO_LONG =
  /context[ _-]?(length|window|limit|size)|(prompt|input|request) (is )?too (long|large)|maximum (prompt|model) length|exceeds max length|(input|prompt) token count|range of input length|reduce the length|exceeded model token limit|max_new_tokens.{0,99} must be <=/i;
/** Google gives an account a limit of 0 for a model that it may not use, and a time after which to try again. */
const OUT_OF_CREDIT = /insufficient[_ ]quota|insufficient balance|\blimit: 0\b/i;
/** What the model wrote was no call: another try most often is one. */
const MISCALLED = /tool_use_failed/i;
const RATE_LIMIT = /rate.?limit|tokens per min/i;
const PASSING = /overload|server.?error|api_error|unavailable|timed? ?out|try again/i;

/** Tells what kind of failure a provider's error is. `status` is absent for an error that came inside a stream. */
export function failureKind(text: string, status?: number): Failure["kind"] {
  if (status === 401 || OUT_OF_CREDIT.test(text)) return "permanent";
  if (status === 408 || status === 429 || MISCALLED.test(text)) return "transient";
  // A limit of tokens per minute also calls a request "too large", and one provider gives it the status for that.
  if ((status === 413 || status === undefined) && RATE_LIMIT.test(text)) return "transient";
  if (status === 413 || TOO_LONG.test(text)) return "context-too-long";
  if (status === undefined) return PASSING.test(text) ? "transient" : "permanent";
  return status >= 500 ? "transient" : "permanent";
}

function isFailure(value: unknown): value is Failure {
  return isRecord(value) && ["transient", "context-too-long", "permanent"].includes(String(value["kind"]));
}

/** Tells why a reply failed. Undefined for a reply that did not fail; an aborted one did not. */
export function failureOf(reply: AssistantMessage): Failure | undefined {
  if (reply.stopReason !== "error") return undefined;
  return reply.diagnostics?.find(isFailure) ?? { kind: "permanent" };
}

/** What a failed reply tells the user. Older session files hold only its English text. */
export function failureSentences(reply: AssistantMessage): readonly Sentence[] {
  const sentences: unknown = failureOf(reply)?.sentences;
  if (Array.isArray(sentences) && sentences.length > 0 && sentences.every(isSentence)) return sentences;
  return reply.errorMessage ? [reply.errorMessage] : [];
}

const NO_ACCESS: readonly SentenceKey[] = [
  "failure.noCredentials",
  "failure.noModel",
  "failure.modelAway",
  "failure.modelWithoutKey",
  "failure.signInExpired",
  "failure.signInNotRenewed",
];

/** Whether the next request will fail too unless the user does something about the key, the sign-in or the credit. */
export function needsUser(reply: AssistantMessage): boolean {
  const { kind, status = 0, sentences = [] } = failureOf(reply) ?? {};
  if (kind !== "permanent") return false;
  // The last of these passes, but for an account without credit.
  if ([401, 402, 403, 429].includes(status) || /credit balance/i.test(reply.errorMessage ?? "")) return true;
  return sentences.some((sentence) => typeof sentence !== "string" && NO_ACCESS.includes(sentence.key));
}

/** Shorter values are placeholders such as "none": hiding them would only garble the sentence. */
const SHORTEST_SECRET = 6;
const MAX_MESSAGE_LENGTH = 1000;

/** Makes a provider's words fit to be shown and stored: they may quote a key, and be a whole page. */
export function presentable(text: string, secrets: readonly (string | undefined)[]): string {
  let shown = text.replace(/(\/\/)[^\s/]*@/g, "$1");
  for (const secret of secrets) {
    if (secret && secret.length >= SHORTEST_SECRET) shown = shown.replaceAll(secret, "[hidden]");
  }
  return shown.length > MAX_MESSAGE_LENGTH ? `${shown.slice(0, MAX_MESSAGE_LENGTH)}…` : shown;
}

/** The same for all that an error tells. */
export function presentableSentences(
  sentences: readonly Sentence[],
  secrets: readonly (string | undefined)[],
): readonly Sentence[] {
  return sentences.map((sentence) => {
    if (typeof sentence === "string") return presentable(sentence, secrets);
    const values = Object.entries(sentence.values ?? {}).map(([name, value]) => [
      name,
      typeof value === "string" ? presentable(value, secrets) : value,
    ]);
    return { ...sentence, values: Object.fromEntries(values) };
  });
}
