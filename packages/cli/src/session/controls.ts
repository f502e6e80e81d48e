// What the built-in extensions may do with a session beyond the API that every extension gets. The package does not
// export this, so an installed extension has no means to change the approval mode.
import type { Model, ToolCallPart, ToolResultMessage, Usage } from "@tolvan-ai/ai";
import type { ApprovalMode } from "../api/decisions";
import type { ToolExecutionEvent } from "../api/events";
import type { ExtensionEvents } from "../api/extension-api";
import type { ExtensionContext } from "../api/extension-context";
import type { ToolDefinition } from "../api/tool-definition";

export interface SubagentTask {
  /** The "agent" call that it works under. */
  readonly callId: string;
  readonly facts: ExtensionEvents["subagent_start"]["event"];
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly withoutSkills: true | undefined;
  /** Absent for the tools of the caller. */
  readonly toolNames: readonly string[] | undefined;
  readonly model: Model;
  readonly signal: AbortSignal;
  /** Hears of the subagent's own calls. */
  onCall(event: ToolExecutionEvent): void;
}

export interface SubagentEnd {
  readonly status: "completed" | "failed" | "cancelled";
  readonly answer: string;
  readonly usage: Usage;
}

/** These differ between the session and each of its subagents. */
export interface ToolControls {
  /** Those that the model is not told about with each request. */
  undeclaredTools(): ToolDefinition[];
  scriptTools(): ToolDefinition[];
  canRunScripts(): boolean;
  /** Runs calls under a script's own, on the road of every call. `terminated`: one of them ends the run. */
  runScriptCalls(
    scriptCallId: string,
    calls: readonly ToolCallPart[],
    signal: AbortSignal,
  ): Promise<{ results: ToolResultMessage[]; terminated: boolean }>;
}

export interface SessionControls extends ToolControls {
  prePlanMode(): ApprovalMode | undefined;
  setApprovalMode(mode: ApprovalMode): void;
  setModel(model: Model): void;
  setThinkingLevel(level: ExtensionContext["thinkingLevel"]): void;
  hasBuiltIn(extension: string): boolean;
  /** False when the tool was replaced, as it is when the working folder is on another machine. */
  isLocalTool(name: string): boolean;
  /** Switches these on and leaves the others as they are. A tool may come after its name. */
  activateTools(names: readonly string[]): void;
  /** Gives the session's tools another working folder. Subagents that are under way stay in theirs. */
  moveTools(folder: string): void;
  waitForIdle(): Promise<void>;
  /** Never rejects. */
  runSubagent(task: SubagentTask): Promise<SubagentEnd>;
}

const granted = new WeakMap<ExtensionContext, SessionControls>();

export function grantControls(context: ExtensionContext, controls: SessionControls): void {
  granted.set(context, controls);
}

export function controlsOf(context: ExtensionContext): SessionControls {
  const controls = granted.get(context);
  if (!controls) throw new Error("This can only be done inside a session.");
  return controls;
}

/** A context with some members replaced, whose other fields stay live. */
export function extendContext<Extra extends object>(
  base: ExtensionContext,
  extra: Extra,
  controls = controlsOf(base),
): ExtensionContext & Extra {
  const fields = { ...Object.getOwnPropertyDescriptors(base), ...Object.getOwnPropertyDescriptors(extra) };
  const context: ExtensionContext & Extra = Object.create(Object.prototype, fields);
  grantControls(context, controls);
  return context;
}
