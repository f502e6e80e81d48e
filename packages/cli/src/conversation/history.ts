// Writes messages to the branch and announces them; an entry is always there before its "message_end".
import type { AssistantMessage, Message } from "@tolvan-ai/ai";
import type { AgentSessionEvent } from "../api/events";
import type { EntryOf, SessionManager } from "../session-manager";
import { customMessageOf } from "./context";
import type { Incoming } from "./queue";

export class History {
  private readonly callIds = new Set<string>();
  private lastUserTime = 0;

  constructor(
    private readonly sessionManager: SessionManager,
    private readonly emit: (event: AgentSessionEvent) => void,
  ) {
    for (const entry of sessionManager.getEntries()) if (entry.type === "message") this.note(entry.message);
  }

  /** Over all branches, also those parts that a compaction took out of the context. */
  readonly isCallIdTaken = (id: string): boolean => this.callIds.has(id);

  /** Gives the id of the message's entry. `turnId` is that of the run's first, for a later one. */
  deliver(incoming: Incoming, turnId?: string): string {
    if (incoming.kind === "user") {
      // Images are named by their message's time, so no two messages of the user may share one.
      const timestamp = Math.max(Date.now(), this.lastUserTime + 1);
      const id = this.add({ role: "user", content: incoming.content, timestamp }, { turnId, words: incoming.words });
      incoming.onStored?.();
      return id;
    }
    const { customType, content, display, details } = incoming.message;
    const stored = { type: "custom_message", customType, content, display, details } as const;
    const entry = this.sessionManager.append(stored);
    const message = customMessageOf({ ...entry, ...stored });
    this.emit({ type: "message_start", message });
    this.emit({ type: "message_end", message });
    return entry.id;
  }

  add(message: Message, facts: Pick<EntryOf<"message">, "turnId" | "words"> = {}): string {
    this.emit({ type: "message_start", message });
    return this.finish(message, facts);
  }

  /** For a message whose start was announced. */
  finish(message: Message, facts: Pick<EntryOf<"message">, "turnId" | "words"> = {}): string {
    const { id } = this.sessionManager.append({ type: "message", message, ...facts });
    this.note(message);
    this.emit({ type: "message_end", message });
    return id;
  }

  /** The user must hear of a failure even when the failure is that nothing can be written; false then. */
  addFailure(message: AssistantMessage): boolean {
    try {
      this.add(message);
      return true;
    } catch {
      this.emit({ type: "message_end", message });
      return false;
    }
  }

  private note(message: Message | { role: "custom" | "bashExecution" }): void {
    if (message.role === "user" && message.timestamp > this.lastUserTime) this.lastUserTime = message.timestamp;
    if (message.role !== "assistant") return;
    for (const part of message.content) if (part.type === "toolCall") this.callIds.add(part.id);
  }
}
