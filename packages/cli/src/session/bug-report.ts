// Tells a problem report's reader what happened in a session, without handing them the conversation itself.
import type { Model } from "@tolvan-ai/ai";
import { UserError } from "@tolvan-ai/base";
import type { ExtensionContext } from "../api/extension-context";
import { textOf } from "../api/messages";
import { branchContext, modelMessages, TRANSCRIPT_IS_DATA, transcriptText, userMessage } from "../conversation";

const REPORTER = `The user of a coding agent is reporting a problem to the agent's makers, and sends them your summary in place of the transcript. In Markdown, say what the user was trying to do, what the agent did, what went wrong (with exact error messages and the tools involved) and how to make it happen again. Leave out source code, file contents, secrets and personal data. ${TRANSCRIPT_IS_DATA}`;

/**
 * Asks the given model once about the current branch, and rejects when that request fails or
 * outlasts `timeoutMs`.
 */
export async function summarizeForReport(
  { sessionManager, settingsManager, modelRuntime }: ExtensionContext,
  { model, hint, timeoutMs }: { model: Model; hint: string | undefined; timeoutMs: number },
): Promise<string> {
  const branch = sessionManager.getBranch();
  // An entry without an error message gives an empty list, which flatMap drops.
  const failures = branch.flatMap((entry) => {
    return (entry.type === "message" && entry.message.role === "assistant" && entry.message.errorMessage) || [];
  });
  // The Set keeps the place where a message first came up, so of twelve different ones the first
  // two are left out. Parts that are false or empty are filtered out before the joining.
  const prompt = [
    transcriptText(modelMessages(branchContext(branch)), model),
    failures.length > 0 && `Requests to the model failed with:\n${[...new Set(failures)].slice(-10).join("\n")}`,
    hint && `The user describes the problem so: ${hint}`,
  ];
  const reply = await modelRuntime.complete(
    model,
    { systemPrompt: REPORTER, messages: [userMessage(prompt.filter(Boolean).join("\n\n"))] },
    { ...settingsManager.getRequestSettings(), signal: AbortSignal.timeout(timeoutMs), cacheRetention: "none" },
  );
  // The timeout is the only signal that the request gets, so an abort means that the model took
  // too long.
  if (reply.stopReason === "aborted") throw new UserError({ key: "failure.modelLate" });
  if (reply.stopReason === "error") throw new Error(reply.errorMessage);
  // Comes after both throws, so a failed request leaves no usage entry; the summary itself is not
  // appended.
  sessionManager.append({ type: "usage", provider: model.provider, model: model.id, usage: reply.usage });
  return textOf(reply.content).trim();
}
