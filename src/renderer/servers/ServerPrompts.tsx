import { lazyView } from "../lazy-view";
import { useServers } from "../streams";

const PromptDialog = lazyView(async () => (await import("./PromptDialog")).PromptDialog);

/** The oldest open question of any connection. Every window shows it, and the first answer counts. */
export function ServerPrompts() {
  const prompt = useServers()?.prompts[0];
  return prompt && <PromptDialog key={prompt.id} prompt={prompt} />;
}
