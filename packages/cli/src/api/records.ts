// Plain records that a session hands to its callers.
import type { ImagePart, TextPart, Usage } from "@tolvan-ai/ai";
import type { Sentence } from "@tolvan-ai/base";

/** What a tool dropped of its output. */
export interface Truncation {
  truncated: boolean;
  totalLines: number;
  outputLines: number;
  totalBytes: number;
  outputBytes: number;
}

export interface BackgroundCommandRecord {
  id: string;
  command: string;
  shell: "bash" | "powershell";
  status: "running" | "exited" | "stopped";
  exitCode: number | null;
  startedAt: number;
  endedAt?: number;
  error?: string;
}

/** A message of the user that waits for a run to take it: its text as typed, and the tag that it was sent with. */
export interface QueuedMessage {
  text: string;
  tag: unknown;
}

/** The messages that wait for a run, oldest first. */
export interface QueuedMessages {
  steering: QueuedMessage[];
  followUp: QueuedMessage[];
}

/** What the user typed of the messages that wait. */
export type WaitingWords = Readonly<Record<keyof QueuedMessages, readonly string[]>>;

export type FileVersion =
  { kind: "missing" } | { kind: "snapshot"; sha256: string; mode?: number } | { kind: "too-large" };

export interface TurnFile {
  /** Absolute. */
  path: string;
  kind: "added" | "modified" | "deleted";
  additions: number;
  deletions: number;
  undoable: boolean;
}

export interface TurnFileRecord {
  turnId: string;
  undone: boolean;
  files: TurnFile[];
}

export type UndoRefusal =
  "running" | "not-found" | "already-undone" | "later-turn" | "not-undoable" | "changed-on-disk";
export type UndoResult = { kind: "undone" } | { kind: "refused"; reason: UndoRefusal; paths: string[] };

export type NoticeLevel = "info" | "warning" | "error" | "success";

export interface Diagnostic {
  type: NoticeLevel;
  sentences: readonly Sentence[];
}

export interface ResourceDiagnostic {
  type: "collision" | "warning" | "error";
  message: string;
  path?: string;
}

export interface CacheWarmingStatus {
  state: "inactive" | "scheduled" | "refreshing";
  reason?: string;
  nextWarmAt?: number;
  decision?: { economicsAvailable: boolean; expectedSavings: number };
}

/** "terminated": a tool ended the run and waits for the user. */
export type RunOutcome = "completed" | "terminated" | "aborted" | "error";

export interface ToolResult<Details = unknown> {
  content: (TextPart | ImagePart)[];
  /** Stored unchanged with the result; the model never reads it. */
  details?: Details;
  isError?: true;
  /** The run ends after this result, without another request. */
  terminate?: true;
  usage?: Usage;
}
