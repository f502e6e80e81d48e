// The open questions of all connections. A secret passes through here and is kept nowhere.
import { randomUUID } from "node:crypto";
import type { MachineAsk, MachinePrompt, PromptAnswer } from "../../shared/servers";

export const PROMPT_TIMEOUT_MS = 300_000;

export type PromptReply =
  Extract<PromptAnswer, { kind: "secret" | "answers" }> | { readonly kind: "accepted" | "cancelled" | "timeout" };

function replyOf(ask: MachineAsk, answer: PromptAnswer): PromptReply {
  if (answer.kind === "cancel") return { kind: "cancelled" };
  if (ask.kind === "host-key") {
    if (answer.kind !== "accept") throw new Error("A host key is accepted or cancelled.");
    return { kind: "accepted" };
  }
  if (ask.kind === "keyboard-interactive") {
    if (answer.kind === "answers" && answer.values.length === ask.questions.length) return answer;
    throw new Error("Answer each of the server's questions.");
  }
  if (answer.kind !== "secret") throw new Error("This question takes a secret.");
  return answer;
}

export class MachinePrompts {
  private readonly open = new Map<string, { prompt: MachinePrompt; close(reply: PromptReply): void }>();

  constructor(
    private readonly onChange: () => void,
    private readonly timeoutMs: number,
  ) {}

  /** The oldest first. */
  list(): MachinePrompt[] {
    return [...this.open.values()].map(({ prompt }) => prompt);
  }

  /** Settles with the first of an answer, the signal and the time-out. */
  ask(serverId: string, serverName: string, ask: MachineAsk, signal: AbortSignal): Promise<PromptReply> {
    if (signal.aborted) return Promise.resolve({ kind: "cancelled" });
    return new Promise((resolve) => {
      const prompt = { id: randomUUID(), serverId, serverName, ask, expiresAt: Date.now() + this.timeoutMs };
      const close = (reply: PromptReply) => {
        this.open.delete(prompt.id);
        clearTimeout(timer);
        signal.removeEventListener("abort", cancel);
        resolve(reply);
        this.onChange();
      };
      const cancel = () => close({ kind: "cancelled" });
      const timer = setTimeout(() => close({ kind: "timeout" }), this.timeoutMs);
      signal.addEventListener("abort", cancel);
      this.open.set(prompt.id, { prompt, close });
      this.onChange();
    });
  }

  /** An answer that does not fit fails, and leaves the question open. */
  answer(promptId: string, answer: PromptAnswer): void {
    const question = this.open.get(promptId);
    if (!question) throw new Error("This question was already answered or has closed.");
    question.close(replyOf(question.prompt.ask, answer));
  }
}
