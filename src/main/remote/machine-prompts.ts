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
  /**
   * The question that showed when it closed by itself. It stays until the user closes it: they may be typing a password,
   * the rest of which would end up wherever the keyboard went.
   */
  private left: MachinePrompt | undefined;

  constructor(
    private readonly onChange: () => void,
    private readonly timeoutMs: number,
  ) {}

  /** The oldest first. */
  list(): MachinePrompt[] {
    return [...(this.left ? [this.left] : []), ...[...this.open.values()].map(({ prompt }) => prompt)];
  }

  /** Settles with the first of an answer, the signal and the time-out. */
  ask(serverId: string, serverName: string, ask: MachineAsk, signal: AbortSignal): Promise<PromptReply> {
    if (signal.aborted) return Promise.resolve({ kind: "cancelled" });
    return new Promise((resolve) => {
      const prompt = { id: randomUUID(), serverId, serverName, ask, isOpen: true };
      const close = (reply: PromptReply) => {
        this.open.delete(prompt.id);
        clearTimeout(timer);
        signal.removeEventListener("abort", cancel);
        resolve(reply);
        this.onChange();
      };
      const leave = (reply: PromptReply) => {
        if (this.list()[0] === prompt) this.left = { ...prompt, isOpen: false };
        close(reply);
      };
      const cancel = () => leave({ kind: "cancelled" });
      const timer = setTimeout(() => leave({ kind: "timeout" }), this.timeoutMs);
      signal.addEventListener("abort", cancel);
      this.open.set(prompt.id, { prompt, close });
      this.onChange();
    });
  }

  /** An answer that does not fit fails, and leaves the question open. */
  answer(promptId: string, answer: PromptAnswer): void {
    if (promptId === this.left?.id && answer.kind === "cancel") {
      this.left = undefined;
      this.onChange();
      return;
    }
    const question = this.open.get(promptId);
    if (!question) throw new Error("This question was already answered or has closed.");
    question.close(replyOf(question.prompt.ask, answer));
  }
}
