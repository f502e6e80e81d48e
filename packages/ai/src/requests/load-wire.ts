import type { Wire } from "./wire";

/**
 * The code that speaks a provider's interface. Loaded at the first request, to keep them off the application's start.
 */
export async function wireFor(api: string): Promise<Wire> {
  if (api === "openai-completions") return (await import("./openai-completions")).openaiCompletions;
  if (api === "anthropic-messages") return (await import("./anthropic-messages")).anthropicMessages;
  throw new Error(`The interface "${api}" is not supported: use "openai-completions" or "anthropic-messages".`);
}
