// One question to the fast model, beside the conversation.
import { type Model, resolveFastModel } from "@tolvan-ai/ai";
import { UserError } from "@tolvan-ai/base";
import type { ExtensionContext } from "../api/extension-context";
import { textOf } from "../api/messages";
import { userMessage } from "./context";
import { nextRetry, waitToRetry } from "./retry";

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

/** What it costs is written into the session. Fails with the provider's sentence; `retry` first asks again. */
export async function askFastModel(
  ctx: ExtensionContext,
  {
    system,
    prompt,
    signal,
    model = fastModel(ctx),
    retry = false,
  }: { system: string; prompt: string; signal: AbortSignal; model?: Model; retry?: boolean },
): Promise<string> {
  for (let attempt = 0; ; attempt++) {
    const reply = await ctx.modelRuntime.complete(
      model,
      { systemPrompt: system, messages: [userMessage(prompt)] },
      { ...ctx.settingsManager.getRequestSettings(), signal, cacheRetention: "none", thinkingLevel: "off" },
    );
    const { content, usage, stopReason, errorMessage } = reply;
    if (stopReason === "aborted") throw new UserError({ key: "failure.modelLate" });
    if (usage.totalTokens > 0)
      ctx.sessionManager.append({ type: "usage", provider: model.provider, model: model.id, usage });
    if (stopReason !== "error") return textOf(content).trim();
    const next = retry ? nextRetry(reply, attempt, ctx.settingsManager.getRetrySettings()) : undefined;
    if (!next || !(await waitToRetry(next, signal))) throw new Error(errorMessage);
  }
}
