// A live session, as its callers see it.
import type { Model, ModelRuntime, ThinkingLevel } from "@tolvan-ai/ai";
import type { ApprovalMode } from "../api/decisions";
import type { AgentSessionEvent } from "../api/events";
import type {
  DeliveryOptions,
  ExtensionBindings,
  ExtensionRunner,
  NavigateOptions,
  PromptOptions,
  ShutdownReason,
} from "../api/extension-api";
import type { CustomMessageInput, SessionMessage } from "../api/messages";
import type {
  BackgroundCommandRecord,
  CacheWarmingStatus,
  QueuedMessages,
  TurnFileRecord,
  UndoResult,
} from "../api/records";
import type { ToolExposure } from "../api/tool-definition";
import type { Allowances } from "../approvals";
import type { ResourceLoader } from "../resources";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";

export interface ToolInfo {
  name: string;
  label: string;
  namespace?: string;
  exposure: ToolExposure;
  description: string;
  readOnly: boolean;
}

export interface ContextUsage {
  /** Absent while unknown, which it is right after a compaction. */
  tokens?: number;
  contextWindow: number;
}

export interface AgentSession {
  readonly sessionId: string;
  readonly sessionFile: string | undefined;
  /** Where its tools work: its own folder, or a worktree that the agent has entered. */
  readonly toolFolder: string;
  readonly sessionName: string | undefined;
  /** From "agent_start" until just before "agent_settled", the waits before retries included. */
  readonly isStreaming: boolean;
  /** Also while a branch is being summarized. */
  readonly isCompacting: boolean;
  readonly isRetrying: boolean;
  readonly approvalMode: ApprovalMode;
  /** Only in plan mode. */
  readonly prePlanApprovalMode: ApprovalMode | undefined;
  readonly model: Model | undefined;
  readonly thinkingLevel: ThinkingLevel;
  /** The messages of the current branch. */
  readonly messages: SessionMessage[];
  readonly modelRuntime: ModelRuntime;
  readonly settingsManager: SettingsManager;
  readonly sessionManager: SessionManager;
  readonly resourceLoader: ResourceLoader;
  readonly extensionRunner: ExtensionRunner;
  readonly cacheWarmingStatus?: CacheWarmingStatus | undefined;
  /**
   * Whether it does nothing, and a reopening would lose nothing but the output of commands that have ended. Whatever else
   * lives in memory alone must be named here.
   */
  readonly isAtRest: boolean;
  /** In memory alone: whoever closes a session to open it again gives them back to it. */
  readonly allowances: Allowances;
  allow(allowances: Allowances): void;

  getContextUsage(): ContextUsage | undefined;
  /** Dollars, over all branches. */
  getSessionStats(): { cost: number };
  getQueue(): QueuedMessages;
  getTurnFileChanges(): TurnFileRecord[];
  getBackgroundCommands(): BackgroundCommandRecord[];
  readBackgroundOutput(id: string): string | undefined;
  getAllTools(): ToolInfo[];
  getActiveToolNames(): string[];
  /** The user's messages on the branch, oldest first. */
  getForkPoints(): { entryId: string; text: string }[];

  subscribe(listener: (event: AgentSessionEvent) => void): () => void;
  bindExtensions(bindings: ExtensionBindings): Promise<void>;
  /**
   * When idle, settles with the run it starts; during a run, once the text is queued. It rejects only for what is
   * refused before a run starts: a failure inside a run is told by events.
   */
  prompt(text: string, options?: PromptOptions): Promise<void>;
  sendCustomMessage(message: CustomMessageInput, options?: DeliveryOptions): Promise<void>;
  clearQueue(): QueuedMessages;
  abort(): Promise<void>;
  waitForIdle(): Promise<void>;
  reload(): Promise<void>;
  compact(instructions?: string): Promise<void>;
  abortCompaction(): void;
  abortBranchSummary(): void;
  abortRetry(): void;
  navigateTree(entryId: string, options: NavigateOptions): Promise<{ cancelled: boolean; editorText?: string }>;
  setModel(model: Model): Promise<void>;
  setThinkingLevel(level: ThinkingLevel): void;
  setCacheWarmingMode(mode: "off" | "streaming" | "idle"): void;
  setApprovalMode(mode: ApprovalMode): void;
  setSessionName(name: string): void;
  /** False when the command is not running. */
  stopBackgroundCommand(id: string): Promise<boolean>;
  undoTurn(turnId: string): Promise<UndoResult>;
  exportHtml(file: string): Promise<void>;
  exportJsonl(file: string): void;
  summarizeForBugReport(hint: string | undefined, options: { timeoutMs: number }): Promise<string>;
  dispose(reason?: ShutdownReason): Promise<void>;
}
