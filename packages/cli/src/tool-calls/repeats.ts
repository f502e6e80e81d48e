// The brake on an agent that makes the same calls again and again in one run, though nothing comes of them.
import { createHash } from "node:crypto";
import type { ToolCallPart } from "@tolvan-ai/ai";
import type { ToolResult } from "../api/records";
import type { UIContext } from "../api/ui-context";

const MOST_REPEATS = 10;
/** A click on "Next" gives the same result each time, though something comes of it. */
const MOST_ACTS = 50;
/** After a wait as long as this one, it makes sense to look again. */
const WAIT_MS = 5_000;
/** A long output is saved under another name each time. */
const FILE_OF_OUTPUT = /-[0-9a-f]{16}\.log/g;

export class Repeats {
  private readonly seen = new Set<string>();
  private readonly counts = new Map<string, number>();

  constructor(private readonly ui: Pick<UIContext, "notify">) {}

  /** Gives the result as the agent reads it. The last of many that are the same ends the run. */
  mark(call: ToolCallPart, result: ToolResult, { durationMs = 0, acts = false }): ToolResult {
    const count = this.count(call, result, durationMs);
    const most = acts && !result.isError ? MOST_ACTS : MOST_REPEATS;
    if (count < most / 2) return result;
    const isLast = count === most;
    if (isLast) this.ui.notify([{ key: "notice.sameCall", values: { count } }], "warning");
    const next = isLast ? "The run ends here." : `Do something else, or say what is in your way: ${most} end the run.`;
    const text = `[This call has given the same result ${count} times. ${next}]`;
    return { ...result, content: [...result.content, { type: "text", text }], ...(isLast && { terminate: true }) };
  }

  /** How often the call has given this result since there was anything new. */
  private count({ name, arguments: args }: ToolCallPart, { content, isError }: ToolResult, durationMs: number): number {
    const text = JSON.stringify([name, args, content]).replace(FILE_OF_OUTPUT, "");
    const key = createHash("sha256").update(text).digest("base64");
    const hasWaited = !isError && durationMs >= WAIT_MS;
    if (!this.seen.has(key) || hasWaited) this.counts.clear();
    this.seen.add(key);
    const count = (this.counts.get(key) ?? 0) + 1;
    this.counts.set(key, count);
    return count;
  }
}
