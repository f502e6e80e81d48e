// What a session tells its subscribers.
import type { AssistantMessage, AssistantMessageEvent, ThinkingLevel } from "@tolvan-ai/ai";
import type { Sentence } from "@tolvan-ai/base";
import type { SessionEntry } from "../session-manager";
import type { SessionMessage } from "./messages";
import type { BackgroundCommandRecord, QueuedMessages, RunOutcome, ToolResult, TurnFileRecord } from "./records";

export type CompactionReason = "manual" | "threshold" | "overflow";

/** What an English text of an event says, for an interface in another language. */
interface Told {
  sentences?: readonly Sentence[];
}

/** Holds exactly one of `result`, `aborted` and `errorMessage`. */
export interface CompactionOutcome extends Told {
  result?: { summary: string; tokensBefore: number };
  aborted?: boolean;
  errorMessage?: string;
}

export interface RetryNotice extends Told {
  attempt: number;
  maxAttempts: number;
  delayMs: number;
  errorMessage: string;
}

/** A subagent's call names the call it runs under; its own id is the path of ids, joined by "/". */
interface CallIds {
  toolCallId: string;
  parentToolCallId?: string;
}

export type ToolOutput = Pick<ToolResult, "content" | "details">;

export type ToolExecutionEvent = CallIds &
  (
    | { type: "tool_execution_start"; toolName: string; args: Record<string, unknown> }
    | { type: "tool_execution_update"; partialResult: ToolOutput }
    | { type: "tool_execution_end"; toolName: string; result: ToolOutput; isError: boolean; durationMs?: number }
  );

export type AgentSessionEvent =
  | { type: "agent_start" }
  | { type: "turn_start" }
  | { type: "message_start"; message: SessionMessage }
  | { type: "message_update"; message: AssistantMessage; assistantMessageEvent: AssistantMessageEvent }
  | { type: "message_end"; message: SessionMessage }
  | ToolExecutionEvent
  | { type: "entry_appended"; entry: SessionEntry }
  | { type: "turn_files"; turn: TurnFileRecord }
  | ({ type: "queue_update" } & QueuedMessages)
  | { type: "compaction_start"; reason: CompactionReason }
  | ({ type: "compaction_end" } & CompactionOutcome)
  | ({ type: "auto_retry_start" } & RetryNotice)
  | ({ type: "auto_retry_end"; success: boolean; attempt: number; finalError?: string } & Told)
  | ({ type: "summarization_retry_scheduled" } & RetryNotice)
  | { type: "summarization_retry_attempt_start"; source: "compaction" | "branch" }
  | { type: "thinking_level_changed"; level: ThinkingLevel }
  | { type: "cache_warming_changed" }
  | { type: "session_info_changed"; name?: string }
  | { type: "background_command_start"; command: BackgroundCommandRecord }
  | { type: "background_command_end"; command: BackgroundCommandRecord }
  | { type: "background_command_output"; id: string; chunk: string }
  | { type: "agent_settled"; outcome: RunOutcome };
