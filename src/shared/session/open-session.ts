// What the host tells of an open session besides its snapshot, and what it can be asked.
import type { GoalStatus } from "../goal";

/** "question" and "waiting" say what the oldest open decision is; without one, how the last run stands. */
export type SessionState = "idle" | "running" | "failed" | "waiting" | "question";

export type RunEnd = "done" | "failed" | "goal-complete" | "goal-stopped";

export interface OpenSessionInfo {
  readonly id: string;
  readonly workspaceId: string;
  readonly cwd: string;
  /** Absent until the session's first entry is written. */
  readonly file: string | undefined;
  readonly title: string | null;
  readonly state: SessionState;
  /** When a run last started or ended. */
  readonly active: number;
  readonly messageCount: number;
}

/** The key of the status line that the agent shows while subagents work in the background. */
export const AGENTS_STATUS = "agents";

export interface OpenSessionActivity {
  readonly id: string;
  readonly title: string | null;
  readonly state: SessionState;
  readonly goal: GoalStatus | null;
  /** Whether a loop is scheduled. */
  readonly loops: boolean;
  /** Whether one works in the background, which it does also while the session is idle. */
  readonly subagents: boolean;
  /** Whether an editor, or another full-screen program, runs in one of its terminals. */
  readonly editor: boolean;
}

export interface SlashCommand {
  readonly name: string;
  readonly description: string | null;
  readonly source: "extension" | "prompt" | "skill";
  readonly hint: string | null;
}

/** Interface that only a terminal can give an extension. */
export type TerminalFeature = "terminal-input" | "widget" | "footer" | "header" | "custom" | "editor";

export type ExtensionIssue =
  | { readonly kind: "load-error"; readonly path: string; readonly error: string }
  | { readonly kind: "warning"; readonly text: string }
  | { readonly kind: "conflict"; readonly text: string }
  | { readonly kind: "desktop"; readonly what: TerminalFeature; readonly key: string | null }
  | {
      readonly kind: "runtime-error";
      readonly path: string;
      readonly event: string;
      readonly error: string;
      readonly stack: string | null;
    };

export type QueueAction =
  | { readonly kind: "take-all" }
  | { readonly kind: "edit" | "remove" | "send-now"; readonly steer: boolean; readonly text: string };

export type WrittenAttachment =
  | { readonly kind: "file"; readonly name: string; readonly text: string }
  | {
      readonly kind: "image";
      readonly name: string;
      readonly image: { readonly mimeType: string; readonly data: string };
    };

/** A user's message that goes back into the message box; `text` is null where there is none. */
export interface WrittenMessage {
  readonly text: string | null;
  readonly attachments: readonly WrittenAttachment[];
}

export const NO_MESSAGE: WrittenMessage = { text: null, attachments: [] };

export type TreeMove =
  { readonly kind: "here" } | { readonly kind: "cancelled" } | ({ readonly kind: "moved" } & WrittenMessage);

export function isMidRun(state: SessionState): boolean {
  return state === "running" || state === "waiting" || state === "question";
}
