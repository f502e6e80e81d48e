// The items that a transcript lists.
import type { ApprovalMode, ApprovalRecord } from "../decisions";
import type { OutputCut, TranscriptStep } from "./steps";

export type TranscriptItem =
  | UserItem
  | TextItem
  | ThinkingItem
  | ToolItem
  | AgentItem
  | PlanItem
  | QuestionsItem
  | VisualItem
  | TurnFilesItem
  | NoticeItem
  | SummaryItem
  | CustomItem
  | ActionsItem;

/** Names a picture, which a window fetches when it shows it. */
export interface ImageRef {
  readonly id: string;
  readonly mimeType: string;
  readonly bytes: number;
}

export interface UserItem {
  readonly kind: "user";
  readonly id: string;
  /** The user's own words: without the attached files and the text of an invoked skill. */
  readonly text: string;
  readonly images: readonly ImageRef[];
  /** Base names of the attached files. */
  readonly files: readonly string[];
  readonly skill: string | null;
  readonly at: number;
}

export interface TextItem {
  readonly kind: "text";
  readonly id: string;
  readonly text: string;
}

export interface ThinkingItem {
  readonly kind: "thinking";
  readonly id: string;
  readonly text: string;
  /** Known only for a block that was watched streaming. */
  readonly durationMs: number | null;
}

export type ToolStatus = "running" | "done" | "failed";

export interface ToolItem {
  readonly kind: "tool";
  readonly id: string;
  readonly step: TranscriptStep;
  readonly status: ToolStatus;
  /** The end of the call's output; `cut` says what is left out. */
  readonly output: string;
  readonly cut: OutputCut | null;
  readonly images: readonly ImageRef[];
  readonly approval: ApprovalRecord | null;
  readonly startedAt: number;
  readonly durationMs: number | null;
}

type AgentStatus = "running" | "background" | "done" | "failed" | "cancelled";

export interface AgentCall {
  readonly name: string;
  readonly summary: string;
  readonly status: ToolStatus;
}

export interface AgentItem {
  readonly kind: "agent";
  readonly id: string;
  readonly agentType: string;
  readonly description: string;
  readonly status: AgentStatus;
  /** The subagent's most recent tool calls. */
  readonly calls: readonly AgentCall[];
  readonly startedAt: number;
  readonly durationMs: number | null;
}

export type PlanStatus =
  | { readonly kind: "waiting" }
  | { readonly kind: "approved"; readonly mode: ApprovalMode; readonly goal: boolean }
  | { readonly kind: "kept" };

export interface PlanItem {
  readonly kind: "plan";
  readonly id: string;
  readonly plan: string;
  readonly status: PlanStatus;
  /** Known only when this run of the application was asked to approve the plan. */
  readonly file: string | null;
}

export interface Question {
  readonly question: string;
  readonly header: string;
  readonly options: readonly { readonly label: string; readonly description: string | null }[];
  readonly multiSelect: boolean;
  /** An index into `options`. */
  readonly recommended: number | null;
}

export type QuestionAnswer =
  | { readonly kind: "options"; readonly labels: readonly string[] }
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "no-preference" };

type QuestionsStatus =
  | { readonly kind: "waiting" }
  | { readonly kind: "dismissed" }
  | {
      readonly kind: "answered";
      readonly answers: readonly QuestionAnswer[];
      /** The seconds after which the recommended options answered; null when the user did. */
      readonly timedOut: number | null;
    };

export interface QuestionsItem {
  readonly kind: "questions";
  readonly id: string;
  readonly questions: readonly Question[];
  readonly status: QuestionsStatus;
}

/** The page itself stays in the main process. */
export interface VisualItem {
  readonly kind: "visual";
  readonly id: string;
  readonly title: string;
}

export type CardItem = PlanItem | QuestionsItem | VisualItem;

export interface TurnFile {
  /** Relative to the session's folder when it lies inside. */
  readonly path: string;
  readonly kind: "added" | "modified" | "deleted";
  readonly additions: number;
  readonly deletions: number;
  readonly undoable: boolean;
}

export interface TurnFilesItem {
  readonly kind: "turn_files";
  readonly id: string;
  readonly turnId: string;
  readonly files: readonly TurnFile[];
  readonly undone: boolean;
}

export type NoticeLevel = "info" | "warning" | "error" | "success";

export interface NoticeItem {
  readonly kind: "notice";
  readonly id: string;
  readonly level: NoticeLevel;
  /** The finished line, already in the interface language. */
  readonly text: string;
}

export interface SummaryItem {
  readonly kind: "summary";
  readonly id: string;
  readonly source: "compaction" | "branch";
  readonly text: string;
  readonly tokensBefore: number | null;
  readonly read: readonly string[];
  readonly modified: readonly string[];
}

export interface CustomItem {
  readonly kind: "custom";
  readonly id: string;
  readonly customType: string;
  readonly text: string;
}

/** The row under a run's last reply. */
export interface ActionsItem {
  readonly kind: "actions";
  readonly id: string;
  /** The session entry of that reply. */
  readonly entryId: string;
  readonly at: number;
  readonly usage: RunUsageRecord;
}

export interface RunModel {
  readonly provider: string;
  readonly id: string;
  /** The thinking level of the model's latest request. */
  readonly thinking: string | null;
  readonly requests: number;
}

export interface RunTokens {
  readonly input: number;
  readonly cacheRead: number;
  readonly cacheWrite: number;
  readonly output: number;
  readonly total: number;
  readonly cost: number;
  readonly reasoning: number | null;
  /** Every request's cost came from the provider, none from a price list. */
  readonly costReported: boolean;
}

export interface RunUsageRecord {
  readonly wallMs: number | null;
  /** The model that answered last comes last. */
  readonly models: readonly RunModel[];
  /** Null when a request reported none: a partial sum would mislead. */
  readonly tokens: RunTokens | null;
  readonly modelMs: number | null;
  readonly toolMs: number;
  readonly firstTokenMs: number | null;
}
