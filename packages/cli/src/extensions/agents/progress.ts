// The last few calls of a subagent, as its row shows them.
import type { ToolExecutionEvent } from "../../api/events";

export interface RecentCall {
  readonly name: string;
  readonly summary: string;
  readonly status: "running" | "done" | "error";
}

const SHOWN_CALLS = 5;
const SUMMARY_LIMIT = 120;
/**
 * In order of preference: a call with both `path` and `pattern` is summed up by its path.
 */
const TELLING_ARGUMENTS = ["command", "path", "file_path", "pattern", "query", "url", "description"];

/**
 * Takes the first argument that is not blank, and of it the first line: a command "\nls\npwd"
 * gives "ls". Without one the summary is empty.
 */
function summaryOf(args: Record<string, unknown>): string {
  const texts = TELLING_ARGUMENTS.map((name) => args[name]).filter((value) => typeof value === "string");
  const [firstLine = ""] =
    texts
      .find((text) => text.trim() !== "")
      ?.trim()
      .split("\n", 1) ?? [];
  return firstLine.slice(0, SUMMARY_LIMIT);
}

export class RecentCalls {
  /**
   * Setting a known id again keeps its place, so calls stay in the order of their start.
   */
  private readonly calls = new Map<string, RecentCall>();

  list(): RecentCall[] {
    // With seven calls, the third to the seventh are shown, even if the first still runs.
    return [...this.calls.values()].slice(-SHOWN_CALLS);
  }

  /** False when the event changes nothing. */
  follow(event: ToolExecutionEvent): boolean {
    if (event.type === "tool_execution_update") return false;
    const id = event.toolCallId;
    if (event.type === "tool_execution_start") {
      this.calls.set(id, { name: event.toolName, summary: summaryOf(event.args), status: "running" });
      return true;
    }
    const call = this.calls.get(id);
    if (call) this.calls.set(id, { ...call, status: event.isError ? "error" : "done" });
    // An end without a known start changes nothing.
    return call !== undefined;
  }
}
