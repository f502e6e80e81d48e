// Tells the calls that take the work further from those that an agent makes again and again.
import { createHash } from "node:crypto";
import type { SessionEntry } from "../../session-manager";

/** Whoever only uses these gets nowhere. */
const IDLE_TOOLS = ["get_goal", "update_goal", "bash_output"];
/** After a call that took as long as this one, it makes sense to look again. */
const WAIT_MS = 5_000;

export class NewCalls {
  private readonly known = new Set<string>();

  /** Whether the entry holds a call that was not made before, or the result of one that took its time. */
  areIn(entry: SessionEntry): boolean {
    if (entry.type !== "message") return false;
    const { message } = entry;
    if (message.role === "toolResult")
      return !IDLE_TOOLS.includes(message.toolName) && !message.isError && (message.durationMs ?? 0) >= WAIT_MS;
    if (message.role !== "assistant") return false;
    const before = this.known.size;
    for (const part of message.content) {
      if (part.type !== "toolCall" || IDLE_TOOLS.includes(part.name)) continue;
      const text = JSON.stringify([part.name, part.arguments]);
      this.known.add(createHash("sha256").update(text).digest("base64"));
    }
    return this.known.size > before;
  }
}
