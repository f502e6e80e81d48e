import type { Wire } from "./wire";

const WIRES = new Map<string, () => Promise<Wire>>([
  ["openai-completions", async () => (await import("./openai-completions")).openaiCompletions],
  ["openai-responses", async () => (await import("./openai-responses")).openaiResponses],
  ["anthropic-messages", async () => (await import("./anthropic-messages")).anthropicMessages],
]);

/** The code that speaks a provider's interface. Loaded at the first request, to keep it off the application's start. */
export async function wireFor(api: string): Promise<Wire> {
  const load = WIRES.get(api);
  if (load) return load();
  throw new Error(`The interface "${api}" is not supported: use one of ${[...WIRES.keys()].join(", ")}.`);
}
