// Everything a window shows of one open session, and the events that change it.
import type { ThinkingLevel } from "@tolvan-ai/ai";
import type { BrowserState } from "../browser";
import type { ChangeScope } from "../changes";
import type { ApprovalMode } from "../decisions";
import type { DesignsState } from "../design";
import type { LineRange } from "../files";
import type { GoalState, LoopsState } from "../goal";
import type { ModelView } from "../models";
import type { PanelState } from "../panes";
import type { SessionUsage } from "../session-details";
import type { TerminalsState } from "../terminals";
import type { RunActivity, SessionActivity } from "../transcript";
import type { ReviewComment } from "./comments";
import type { Decision } from "./decisions";
import type { ItemEvent, ItemList, OlderItems } from "./item-list";

/** How many characters of a background command's output a window gets when it starts to follow it. */
export const COMMAND_OUTPUT_LIMIT = 65_536;

export interface QueueState {
  /** On their way to the agent, which can take long: a hook may look at them first. */
  readonly arriving: readonly string[];
  readonly steering: readonly string[];
  /** Ends with the messages that are held while the agent compacts. */
  readonly followUp: readonly string[];
}

export interface ApprovalState {
  readonly mode: ApprovalMode;
  readonly prePlanMode: ApprovalMode | null;
  /** Whether Full access is allowed in the session's folder. */
  readonly trusted: boolean;
}

export interface ExtensionStatus {
  readonly key: string;
  readonly text: string;
}

export interface ExtensionWidget {
  readonly key: string;
  readonly lines: readonly string[];
}

export interface BackgroundCommand {
  readonly id: string;
  readonly command: string;
  readonly shell: "bash" | "powershell";
  readonly status: "running" | "exited" | "stopped";
  readonly exitCode: number | null;
  readonly startedAt: number;
  readonly endedAt: number | null;
  readonly error: string | null;
}

export type ReadSource =
  | { readonly kind: "file"; readonly path: string }
  | { readonly kind: "page"; readonly address: string }
  | { readonly kind: "mcp"; readonly server: string }
  | { readonly kind: "skill"; readonly name: string };

export type ComparisonSource =
  | { readonly kind: "git"; readonly scope: ChangeScope }
  | { readonly kind: "turn"; readonly turnId: string }
  | { readonly kind: "session" };

export interface ComparisonTarget {
  /** The repository path for a git source, the path in the session's folder otherwise. */
  readonly path: string;
  readonly source: ComparisonSource;
  readonly canOpenCurrent: boolean;
}

export type ComparisonMode = "file" | "comparison";

export interface OpenFile {
  readonly path: string;
  readonly lines: LineRange | null;
  /** Rises with every opening, so that a window can tell a new request to show the file from an old one. */
  readonly seq: number;
  readonly comparison?: ComparisonTarget;
  readonly mode?: ComparisonMode;
}

interface FilesState {
  readonly open: readonly OpenFile[];
}

export interface SessionSnapshot {
  readonly items: ItemList;
  readonly running: boolean;
  readonly activity: SessionActivity;
  readonly runActivity: RunActivity;
  readonly queue: QueueState;
  readonly model: ModelView | null;
  readonly thinking: ThinkingLevel;
  /** Oldest first. */
  readonly decisions: readonly Decision[];
  readonly approval: ApprovalState;
  /** The id that the session has now; windows that follow this stream switch to it. */
  readonly movedTo: string | null;
  readonly panel: PanelState;
  readonly statuses: readonly ExtensionStatus[];
  readonly widgets: readonly ExtensionWidget[];
  readonly commands: readonly BackgroundCommand[];
  readonly usage: SessionUsage | null;
  readonly comments: readonly ReviewComment[];
  readonly terminals: TerminalsState;
  readonly browser: BrowserState;
  readonly files: FilesState;
  readonly goal: GoalState;
  readonly loops: LoopsState;
  readonly designs: DesignsState;
  /** Newest first. */
  readonly sources: readonly ReadSource[];
}

export type SessionEvent =
  | ItemEvent
  /** For the one page that asked. */
  | ({ readonly kind: "older_items" } & OlderItems)
  | { readonly kind: "run"; readonly running: boolean }
  | { readonly kind: "activity"; readonly activity: SessionActivity }
  | { readonly kind: "run_activity"; readonly activity: RunActivity }
  | { readonly kind: "queue"; readonly queue: QueueState }
  | { readonly kind: "model"; readonly model: ModelView | null; readonly thinking: ThinkingLevel }
  | { readonly kind: "decision_open"; readonly decision: Decision }
  | { readonly kind: "decision_closed"; readonly id: string }
  | { readonly kind: "approval"; readonly approval: ApprovalState }
  | { readonly kind: "reset"; readonly snapshot: SessionSnapshot }
  | { readonly kind: "moved"; readonly sessionId: string }
  | { readonly kind: "panel"; readonly panel: PanelState }
  | { readonly kind: "status"; readonly key: string; readonly text: string | null }
  | { readonly kind: "widget"; readonly key: string; readonly lines: readonly string[] | null }
  | { readonly kind: "command"; readonly command: BackgroundCommand }
  | { readonly kind: "usage"; readonly usage: SessionUsage | null }
  | { readonly kind: "comments"; readonly comments: readonly ReviewComment[] }
  | { readonly kind: "terminals"; readonly terminals: TerminalsState }
  | { readonly kind: "browser"; readonly browser: BrowserState }
  | { readonly kind: "files"; readonly files: FilesState }
  | { readonly kind: "goal"; readonly goal: GoalState }
  | { readonly kind: "loops"; readonly loops: LoopsState }
  | { readonly kind: "designs"; readonly designs: DesignsState }
  | { readonly kind: "source"; readonly source: ReadSource };
