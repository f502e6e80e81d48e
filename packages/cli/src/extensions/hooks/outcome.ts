// What a hook's exit code and output ask for.
import { errorMessage, isRecord, parseJson, tryParseJson } from "@tolvan-ai/base";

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
  try {
    const answer = parseJson(output);
    return isRecord(answer) ? outcomeOf(answer) : {};
  } catch (error) {
    throw new Error(`Its output is not valid JSON: ${errorMessage(error)}`, { cause: error });
  }
}

/** Reads a model's answer, which may stand in a code fence. It cannot change a call: the event could talk it into that. */
export function readVerdict(reply: string): HookOutcome {
  const answer = tryParseJson(reply.slice(reply.indexOf("{"), reply.lastIndexOf("}") + 1));
  if (!isRecord(answer) || !["allow", "deny", "ask"].includes(String(answer["decision"]))) {
    throw new Error("The model gave no decision.");
  }
  return { ...outcomeOf(answer), updatedInput: undefined };
}

function outcomeOf({ decision, reason, updatedInput, additionalContext }: Record<string, unknown>): HookOutcome {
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
