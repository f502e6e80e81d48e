// What a conversation is made from. A session and each of its subagents supply their own.
import type {
  AssistantMessage,
  Model,
  ModelContext,
  ModelRuntime,
  ThinkingLevel,
  ToolCallPart,
  ToolDeclaration,
  ToolResultMessage,
} from "@tolvan-ai/ai";
import type { AgentSessionEvent, CompactionOutcome, CompactionReason } from "../api/events";
import type { CustomMessageInput } from "../api/messages";
import type { BackgroundCommandRecord, RunOutcome } from "../api/records";
import type { SessionManager } from "../session-manager";
import type { SettingsManager } from "../settings";

export interface ConversationParts {
  readonly sessionManager: SessionManager;
  readonly settingsManager: SettingsManager;
  readonly modelRuntime: ModelRuntime;
  emit(event: AgentSessionEvent): void;
  /** Throws a sentence when there is no model that can be used. */
  model(): Model;
  thinkingLevel(): ThinkingLevel;
  /** `firstDate` is the day on which the conversation began. */
  systemPrompt(firstDate: string): string;
  tools(): ToolDeclaration[];
  /** Runs the calls of one reply and hands over every result, in the calls' order. True when one ends the run. */
  runCalls(
    calls: readonly ToolCallPart[],
    signal: AbortSignal,
    onResult: (result: ToolResultMessage) => void,
  ): Promise<boolean>;
  readonly hooks?: ConversationHooks;
}

export interface ModelRequest {
  readonly model: Model;
  readonly context: ModelContext;
  readonly thinkingLevel: ThinkingLevel;
}

export interface ConversationHooks {
  beforeFirstMessage(): void;
  /** Gives messages to stand after those that started the run. */
  afterFirstMessage(prompt: string, turnId: string | undefined): Promise<CustomMessageInput[]>;
  afterReply(request: ModelRequest, reply: AssistantMessage): void;
  afterTurn(reply: AssistantMessage): void;
  beforeSettled(turnId: string): Promise<void>;
  afterSettled(outcome: RunOutcome, lastReply: AssistantMessage | undefined): void;
  backgroundCommands(): BackgroundCommandRecord[];
  mayCompact(reason: CompactionReason, instructions: string | undefined): Promise<boolean>;
  afterCompaction(reason: CompactionReason, outcome: CompactionOutcome): void;
}
