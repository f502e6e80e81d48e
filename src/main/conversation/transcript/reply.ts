// The text and thinking items of one assistant message.
import type { AssistantMessage, AssistantMessageEvent } from "@tolvan-ai/ai";
import type { TextItem, ThinkingItem } from "../../../shared/transcript";
import { added, changed, type TranscriptEvent } from "./events";

/**
 * Gives undefined for a tool call, which has an item of its own kind. BranchReader builds its
 * items here too, so both readings shape them alike; it passes null as the duration.
 */
export function blockItem(
  id: string,
  block: AssistantMessage["content"][number],
  durationMs: number | null,
): TextItem | ThinkingItem | undefined {
  if (block.type === "text") return { kind: "text", id, text: block.text };
  return block.type === "thinking" ? { kind: "thinking", id, text: block.thinking, durationMs } : undefined;
}

export function isBlank(item: TextItem | ThinkingItem): boolean {
  return !/\S/.test(item.text);
}

export class StreamingReply {
  /** When each block began, by its index in the message. */
  private readonly started = new Map<number, number>();
  /**
   * Filled at thinking_end and read by end(); a block that never got that event keeps null.
   */
  private readonly thinkingMs = new Map<number, number>();
  /** Texts of which nothing shows yet. Many models write a mere line break before a call, which must part no steps. */
  private readonly blank = new Map<number, string>();

  constructor(private readonly key: string) {}

  update({ type, contentIndex: index, delta = "", content = "" }: AssistantMessageEvent): TranscriptEvent[] {
    const id = `${this.key}.${index}`;
    if (type === "thinking_start") {
      this.started.set(index, Date.now());
      return added({ kind: "thinking", id, text: "", durationMs: null });
    }
    if (type === "text_start") this.blank.set(index, "");
    const blank = this.blank.get(index);
    if (type === "text_delta" && blank !== undefined) {
      const text = blank + delta;
      this.blank.set(index, text);
      // Testing the delta alone is enough, as the text held so far is blank. With "\n\n" and then
      // "Done.", the first gives no event and the second adds an item with "\n\nDone.".
      if (!/\S/.test(delta)) return [];
      this.blank.delete(index);
      this.started.set(index, Date.now());
      return added({ kind: "text", id, text });
    }
    const startedAt = this.started.get(index);
    // Nothing was added for this block, as with a tool call or a text still blank, so there is no
    // item to change.
    if (startedAt === undefined) return [];
    if (type === "text_delta" || type === "thinking_delta") return [{ kind: "text_delta", id, delta }];
    if (type !== "thinking_end") return [];
    const durationMs = Date.now() - startedAt;
    this.thinkingMs.set(index, durationMs);
    return changed({ kind: "thinking", id, text: content, durationMs });
  }

  end(message: AssistantMessage): TranscriptEvent[] {
    return message.content.flatMap((block, index) => {
      const item = blockItem(`${this.key}.${index}`, block, this.thinkingMs.get(index) ?? null);
      // A block already shown is replaced by its final form. One that never showed is added now if
      // it has visible text, which leaves out calls and mere line breaks.
      if (this.started.has(index)) return changed(item);
      return item && !isBlank(item) ? added(item) : [];
    });
  }
}
