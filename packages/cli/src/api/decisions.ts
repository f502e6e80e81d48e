// What a session asks its user, and the answers: approvals, plans and questions.
import type { Model, ThinkingLevel } from "@tolvan-ai/ai";
import type { ApprovalMode } from "../shared/approval-modes";

export { APPROVAL_MODES, type ApprovalMode } from "../shared/approval-modes";

export const APPROVAL_MODE_ENTRY = "tolvan.approval-mode";

export type ApprovalSubject =
  /**
   * `terminal` is the tab that gets the line, where it is one that the user may have put to another use. A program that it
   * runs, such as a session on a server, may read the line in the shell's place.
   */
  | { kind: "command"; command: string; terminal?: string; runsProgram?: boolean }
  /**
   * `path` is relative in the working folder, and whole outside it. `target` is the file that changes, where links lead
   * the path elsewhere.
   */
  | { kind: "edit"; path: string; target?: string; diff?: string }
  /** With a `risk` nobody is asked but the classifier of "auto" mode, which reads that sentence. */
  | { kind: "tool"; input: unknown; risk?: string };

export type ApprovalCause =
  | { kind: "mode" }
  | { kind: "plan-mode" }
  | { kind: "hook"; reason?: string }
  | { kind: "auto-blocked"; reason: string }
  | { kind: "auto-unavailable" };

/** What answering "always" would remember. */
export type ApprovalScope = { kind: "shell"; roots: string[] } | { kind: "edits" } | { kind: "tool"; name: string };

export interface ToolCallApprovalRequest {
  kind: "tool-call";
  toolName: string;
  toolCallId: string;
  subject: ApprovalSubject;
  cause: ApprovalCause;
  remember?: ApprovalScope;
  /** What the call would do, in the language named ("English", "Simplified Chinese"). */
  explain(language: string, signal: AbortSignal): Promise<string>;
}

export type SandboxAction = { kind: "command"; command: string } | { kind: "write"; path: string; reason: string };

export type ApprovalRequest = ToolCallApprovalRequest | { kind: "sandbox"; action: SandboxAction };

export type ApprovalAnswer = { kind: "once" } | { kind: "always" } | { kind: "deny"; feedback?: string };

export interface PlanRequest {
  toolCallId: string;
  plan: string;
  planFile?: string;
  previousMode: ApprovalMode;
  canRunAsGoal: boolean;
}

export type PlanAnswer =
  | { kind: "approve"; mode: ApprovalMode; goal: boolean; model?: Model; thinkingLevel?: ThinkingLevel }
  | { kind: "keep-planning"; feedback?: string };

export interface UserQuestion {
  question: string;
  header: string;
  options: { label: string; description?: string }[];
  multiSelect?: boolean;
  /** An index into `options`. */
  recommended?: number;
}

export interface QuestionsRequest {
  toolCallId: string;
  questions: UserQuestion[];
}

export type QuestionAnswer =
  /** `timedOut`: the recommended one, taken because the user did not answer in time. */
  { kind: "options"; labels: string[]; timedOut?: true } | { kind: "text"; text: string } | { kind: "no-preference" };
