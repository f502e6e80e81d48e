// What a hook's exit code and output ask for.
import { isRecord } from "@tolvan-ai/base";

export interface HookOutcome {
  decision?: "deny" | "ask" | undefined;
  reason?: string | undefined;
  updatedInput?: Record<string, unknown> | undefined;
  context?: string | undefined;
}

export const BLOCKING_EXIT_CODE = 2;

const textOf = (value: unknown) => (typeof value === "string" ? value.trim() || undefined : undefined);

/**
 * Reads what a hook asks for. Output that is no JSON object asks for nothing. There is no "allow": a hook cannot spare
 * a call its approval.
 */
export function readOutput(output: string): HookOutcome {
  if (!output.trimStart().startsWith("{")) return {};
  const answer: unknown = JSON.parse(output);
  if (!isRecord(answer)) return {};
  const { decision, reason, updatedInput, additionalContext } = answer;
  return {
    decision: decision === "deny" || decision === "ask" ? decision : undefined,
    reason: textOf(reason),
    updatedInput: isRecord(updatedInput) ? updatedInput : undefined,
    context: textOf(additionalContext),
  };
}

/** The strictest decision holds, with the reasons given for it; the last changed input counts. */
export function combine(outcomes: readonly HookOutcome[]): HookOutcome {
  const decision = (["deny", "ask"] as const).find((kind) => outcomes.some((outcome) => outcome.decision === kind));
  const join = (texts: (string | undefined)[]) => texts.filter(Boolean).join("\n\n") || undefined;
  return {
    decision,
    reason: join(outcomes.map((outcome) => (decision && outcome.decision === decision ? outcome.reason : undefined))),
    updatedInput: outcomes.findLast((outcome) => outcome.updatedInput)?.updatedInput,
    context: join(outcomes.map((outcome) => outcome.context)),
  };
}
