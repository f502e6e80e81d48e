// What an extension is, what it may do and what it may listen to.
import type { AssistantMessage, ImagePart, ProviderDefinition } from "@tolvan-ai/ai";
import type { Sentence } from "@tolvan-ai/base";
import type { CompactionOutcome, CompactionReason } from "./events";
import type { ExtensionContext } from "./extension-context";
import type { CustomMessageInput, SessionMessage } from "./messages";
import type { RunOutcome, ToolResult, WaitingWords } from "./records";
import type { ToolDefinition } from "./tool-definition";
import type { UIContext } from "./ui-context";

export type ExtensionFactory = (api: ExtensionAPI) => void | Promise<void>;

export interface NamedExtension {
  name: string;
  /** The extension is listed on the extensions page, where it can be switched off. */
  builtin?: boolean;
  hidden?: boolean;
  factory: ExtensionFactory;
}

export type ExtensionDescriptor = ExtensionFactory | NamedExtension;

/**
 * During a run a message joins after the current tool calls ("steer", the default) or at the run's end ("followUp").
 * When idle it is only written down, unless `triggerTurn` starts a run with it. "nextTurn" waits for the next run.
 */
export interface DeliveryOptions {
  deliverAs?: "nextTurn" | "steer" | "followUp";
  triggerTurn?: boolean;
}

export interface PromptOptions {
  streamingBehavior?: "steer" | "followUp" | undefined;
  images?: ImagePart[] | undefined;
  /** What the user typed of it, where that is neither the whole text nor the text without its attached files. */
  words?: string | undefined;
  /** The sender knows the message by this value while it is queued. */
  tag?: unknown;
  /** Called when the message stands in the session, which for a queued one is long after `prompt` has settled. */
  onStored?: (() => void) | undefined;
}

/** A plain object of closures: callers copy it and replace single members. */
export interface ExtensionAPI {
  /** May be called at any time; a later tool of the same name replaces the earlier one. */
  registerTool(tool: ToolDefinition): void;
  unregisterTool(name: string): void;
  registerCommand(name: string, command: Command): void;
  /** Any answer but undefined says that the task was this extension's. */
  registerTaskStopper(stop: TaskStopper): void;
  registerProvider(provider: ProviderDefinition): void;
  on<Name extends keyof ExtensionEvents>(event: Name, handler: ExtensionHandler<Name>): void;

  // These need the session, which does not exist yet while the factory runs.
  appendEntry(customType: string, data?: unknown): void;
  sendMessage(message: CustomMessageInput, options?: DeliveryOptions): void;
  /** Sends the text as if the user had typed it, commands and templates included. */
  sendUserMessage(text: string, options?: PromptOptions): Promise<void>;
  getActiveTools(): string[];
  setActiveTools(names: string[]): void;
}

export type TaskStopper = (taskId: string) => unknown;

export interface Command {
  description?: string;
  handler(args: string, ctx: CommandContext): Promise<void>;
}

export interface NavigateOptions {
  summarize: boolean;
  customInstructions?: string | undefined;
}

export interface NewSessionOptions {
  parentSession?: string;
}

export interface ForkOptions {
  /** "before" (the default) leaves the entry, a user message, out of the new session; "at" ends with it. */
  position?: "before" | "at";
}

export interface SwitchSessionOptions {
  /** The folder to work in, in place of the one the file records. */
  cwd?: string;
}

export interface CommandContextActions {
  waitForIdle(): Promise<void>;
  newSession(options?: NewSessionOptions): Promise<{ cancelled: boolean }>;
  fork(entryId: string, options?: ForkOptions): Promise<{ cancelled: boolean }>;
  navigateTree(targetId: string, options: NavigateOptions): Promise<{ cancelled: boolean }>;
  switchSession(path: string, options?: SwitchSessionOptions): Promise<{ cancelled: boolean }>;
  reload(): Promise<void>;
}

export interface CommandContext extends ExtensionContext, CommandContextActions {
  /** What the user typed of the command's arguments. What they pasted may be another's, and is quoted in it. */
  readonly words: string;
}

export interface SessionStartEvent {
  reason: "startup" | "new" | "resume" | "fork" | "import" | "reload";
  previousSessionFile?: string;
}

export type ShutdownReason = "quit" | Exclude<SessionStartEvent["reason"], "startup">;

/** What the system prompt is made from, after the handlers of "before_agent_start" had their say. */
export interface SystemPromptOptions {
  cwd: string;
  platform: string;
  /** Further sections at the prompt's end. */
  sections: string[];
}

export interface DiscoveredResources {
  skillPaths?: string[];
  promptPaths?: string[];
  themePaths?: string[];
}

interface ToolCallFacts {
  toolName: string;
  /** The tool whose place this one takes here: what is said of that one holds for it. */
  standsInFor: string | undefined;
  toolCallId: string;
  input: Record<string, unknown>;
}

interface SubagentFacts {
  agentId: string;
  agentType: string;
  description: string;
}

/** What the handlers of each event get, and what they may answer. */
export interface ExtensionEvents {
  /** Comes before there is a session, so its handlers get no context. */
  resources_discover: { event: { cwd: string }; answer: DiscoveredResources };
  /** Comes at each binding and after each reload: the moment to set status lines. */
  session_start: { event: SessionStartEvent; answer: never };
  session_shutdown: { event: { reason: ShutdownReason }; answer: never };
  /** A refused message goes back into the user's message box, and they are told the reason. */
  input: {
    event: { text: string; images: ImagePart[]; streamingBehavior: PromptOptions["streamingBehavior"] };
    answer:
      | { action: "transform"; text: string }
      | { action: "handled" }
      | { action: "refused"; reason: readonly Sentence[] };
  };
  /** `message` is appended after the message that starts the run. */
  before_agent_start: {
    event: { prompt: string; systemPromptOptions: SystemPromptOptions };
    answer: { message?: CustomMessageInput };
  };
  /** Comes for subagents' calls too. No answer can spare a call its approval. */
  tool_call: {
    event: ToolCallFacts;
    answer: { block?: boolean; ask?: boolean; reason?: string; input?: Record<string, unknown> };
  };
  tool_result: {
    event: ToolCallFacts & { content: ToolResult["content"]; details: unknown; isError: boolean };
    answer: { content?: ToolResult["content"]; details?: unknown; isError?: boolean };
  };
  message_end: { event: { message: SessionMessage }; answer: never };
  /** Comes after a reply and the results of its calls. */
  turn_end: { event: { message: AssistantMessage }; answer: never };
  /** Comes after every subscriber has seen the run's end; a handler may start the next run. */
  agent_settled: {
    event: { outcome: RunOutcome; lastReply: AssistantMessage | undefined };
    answer: never;
  };
  before_compact: {
    event: { reason: CompactionReason; instructions: string | undefined };
    answer: { cancel?: boolean };
  };
  compaction_end: { event: CompactionOutcome & { reason: CompactionReason }; answer: never };
  /** `context` is added to the subagent's task. */
  subagent_start: { event: SubagentFacts; answer: { context?: string } };
  subagent_end: {
    event: SubagentFacts & { status: "completed" | "failed" | "cancelled"; answer: string };
    answer: never;
  };
}

// biome-ignore lint/suspicious/noConfusingVoidType: a handler that answers nothing must be able to end without a return.
type Answer<Value> = Value | undefined | void;

export type ExtensionHandler<Name extends keyof ExtensionEvents> = (
  event: ExtensionEvents[Name]["event"],
  ctx: Name extends "resources_discover" ? undefined : ExtensionContext,
) => Answer<ExtensionEvents[Name]["answer"]> | Promise<Answer<ExtensionEvents[Name]["answer"]>>;

export interface ExtensionError {
  extensionPath: string;
  event: string;
  error: string;
  stack?: string;
}

export interface ExtensionBindings {
  uiContext: UIContext;
  mode: "desktop";
  commandContextActions: CommandContextActions;
  /** What the user has typed that the session has yet to get, the oldest first: it may be held back while it is busy. */
  wordsOnTheWay?(): WaitingWords;
  onError(error: ExtensionError): void;
}

export interface ExtensionRunner {
  getCommand(name: string): Command | undefined;
  getCommands(): { invocationName: string; description?: string }[];
  getTaskStoppers(): TaskStopper[];
}
