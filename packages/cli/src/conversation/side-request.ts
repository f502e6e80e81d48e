// One question to the fast model, beside the conversation.
import { type Model, resolveFastModel } from "@tolvan-ai/ai";
import type { ExtensionContext } from "../api/extension-context";
import { textOf } from "../api/messages";
import { userMessage } from "./context";

export function fastModel({ settingsManager, modelRuntime, model }: ExtensionContext) {
  const found = model && resolveFastModel(settingsManager.getSettings(), modelRuntime, model);
  if (!found) throw new Error("The session has no model.");
  return found;
}

/** The model that a file or a call names: "fast", "provider/id" or an id; the session's own for no name. */
export function namedModel(name: string | undefined, ctx: ExtensionContext): Model {
  if (name === "fast") return fastModel(ctx);
  const available = ctx.modelRuntime.getAvailableSnapshot();
  const model =
    name === undefined ? ctx.model : available.find(({ provider, id }) => [`${provider}/${id}`, id].includes(name));
  if (!model) throw new Error(`There is no model "${name}". Use "fast", or leave the model out.`);
  return model;
}

/** What it costs is written into the session. Fails with the provider's sentence. */
export async function askFastModel(
  ctx: ExtensionContext,
  {
    system,
    prompt,
    signal,
    model = fastModel(ctx),
  }: { system: string; prompt: string; signal: AbortSignal; model?: Model },
): Promise<string> {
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
