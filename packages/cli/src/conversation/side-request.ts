// One question to the fast model, beside the conversation.
import { resolveFastModel } from "@tolvan-ai/ai";
import type { ExtensionContext } from "../api/extension-context";
import { textOf } from "../api/messages";
import { userMessage } from "./context";

export function fastModel({ settingsManager, modelRuntime, model }: ExtensionContext) {
  const found = model && resolveFastModel(settingsManager.getSettings(), modelRuntime, model);
  if (!found) throw new Error("The session has no model.");
  return found;
}

/** What it costs is written into the session. Fails with the provider's sentence. */
export async function askFastModel(
  ctx: ExtensionContext,
  { system, prompt, signal }: { system: string; prompt: string; signal: AbortSignal },
): Promise<string> {
  const model = fastModel(ctx);
  const { content, usage, stopReason, errorMessage } = await ctx.modelRuntime.complete(
    model,
    { systemPrompt: system, messages: [userMessage(prompt)] },
    { ...ctx.settingsManager.getRequestSettings(), signal, cacheRetention: "none", thinkingLevel: "off" },
  );
  if (stopReason === "aborted") throw new Error("The model did not answer in time.");
  if (usage.totalTokens > 0)
    ctx.sessionManager.append({ type: "usage", provider: model.provider, model: model.id, usage });
  if (stopReason === "error") throw new Error(errorMessage);
  return textOf(content).trim();
}
