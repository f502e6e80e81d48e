import { useEffect, useState } from "react";
import { isWritten, WRITING_MS } from "../keys";
import { lazyView } from "../lazy-view";
import { useServers } from "../streams";

const PromptDialog = lazyView(async () => (await import("./PromptDialog")).PromptDialog);

/**
 * The oldest question of any connection. Every window shows it, and the first answer counts. It takes the
 * keyboard, so it waits until the user has finished writing.
 */
export function ServerPrompts() {
  const prompt = useServers()?.prompts[0];
  const writing = useWriting();
  return prompt && !writing && <PromptDialog key={prompt.id} prompt={prompt} />;
}

/** Whether the user is in the middle of writing, other than an answer to such a question. Enter ends it. */
function useWriting(): boolean {
  const [writing, setWriting] = useState(false);
  useEffect(() => {
    let rest: ReturnType<typeof setTimeout> | undefined;
    function hear(event: KeyboardEvent): void {
      if (event.target instanceof Element && event.target.closest("[data-asks]")) return;
      const writes = isWritten(event);
      if (!writes && event.key !== "Enter") return;
      setWriting(writes);
      clearTimeout(rest);
      if (writes) rest = setTimeout(() => setWriting(false), WRITING_MS);
    }
    addEventListener("keydown", hear, true);
    return () => {
      removeEventListener("keydown", hear, true);
      clearTimeout(rest);
    };
  }, []);
  return writing;
}
