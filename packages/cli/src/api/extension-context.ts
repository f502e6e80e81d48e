// What a tool, a command or a handler is told about the session it runs in.
import type { Model, ModelRuntime, ThinkingLevel } from "@tolvan-ai/ai";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";
import type { ApprovalMode } from "./decisions";
import type { UIContext } from "./ui-context";

/** The session as an extension sees it. The fields are live: a context that was kept reads the present state. */
export interface ExtensionContext {
  readonly cwd: string;
  readonly agentDir: string;
  readonly sessionManager: SessionManager;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  readonly model: Model | undefined;
  readonly thinkingLevel: ThinkingLevel;
  readonly approvalMode: ApprovalMode;
  readonly ui: UIContext;
  /** The signal of the run that goes on. */
  readonly signal: AbortSignal | undefined;
  /** False also while a message is on its way in, and so inside a handler of "input". */
  isIdle(): boolean;
}
