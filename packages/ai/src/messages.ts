// What a conversation with a model is made of. These records are stored in session files as they are.

import type { ThinkingLevel } from "./thinking-levels";

export interface TextPart {
  type: "text";
  text: string;
  /** Whether a reply's text is a remark between calls or its answer, where the provider says so; goes back unchanged. */
  phase?: string;
}

export interface ImagePart {
  type: "image";
  /** Base64. */
  data: string;
  mimeType: string;
}

export interface ThinkingPart {
  type: "thinking";
  thinking: string;
  /** Goes back to the provider unchanged. */
  signature?: string;
  /** The provider withheld the text; the signature holds it in encrypted form. */
  redacted?: true;
  /** Where in a chat completion it came, which is where the endpoint wants it back. */
  field?: "reasoning_content" | "reasoning" | "content";
}

export interface ToolCallPart {
  type: "toolCall";
  id: string;
  name: string;
  /** As the model gave them: not checked against the tool's schema. */
  arguments: Record<string, unknown>;
  /** Why the text that the model gave was no JSON object; `arguments` is empty then, and the call must not run. */
  argumentsFault?: string;
  /** Where a provider signs the thinking behind a call; goes back unchanged. */
  signature?: string;
}

export type StopReason = "stop" | "toolUse" | "length" | "aborted" | "error";

export interface Usage {
  /** Tokens that did not come from the cache. */
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
  totalTokens: number;
  reasoning?: number;
  /** Dollars. */
  cost: {
    input: number;
    output: number;
    cacheRead: number;
    cacheWrite: number;
    total: number;
    totalFromProvider?: boolean;
  };
}

export interface UserMessage {
  role: "user";
  content: string | (TextPart | ImagePart)[];
  timestamp: number;
}

export interface AssistantMessage {
  role: "assistant";
  content: (TextPart | ThinkingPart | ToolCallPart)[];
  api: string;
  provider: string;
  model: string;
  /** Set when the provider names another model than the one asked for. */
  responseModel?: string;
  thinkingLevel?: ThinkingLevel;
  /** A digest of everything that was sent before this reply, where its thinking holds only after exactly that. */
  prefixHash?: string;
  /** The provider refused the thinking of the replies before this one, so it is never sent again. */
  earlierThinkingRefused?: true;
  usage: Usage;
  stopReason: StopReason;
  errorMessage?: string;
  /** Facts about a failure, such as the HTTP status; never secrets. */
  diagnostics?: unknown[];
  /** When the request was sent; adding `durationMs` gives the reply's end. */
  timestamp: number;
  durationMs?: number;
}

export interface NestedCallRecord {
  id: string;
  name: string;
  arguments: unknown;
  status: "ok" | "error";
  error?: string;
  durationMs?: number;
}

export interface ToolResultMessage {
  role: "toolResult";
  toolCallId: string;
  toolName: string;
  content: (TextPart | ImagePart)[];
  details?: unknown;
  isError: boolean;
  usage?: Usage;
  nestedCalls?: { calls: NestedCallRecord[] };
  /** The end of the call. */
  timestamp: number;
  durationMs?: number;
}

export type Message = UserMessage | AssistantMessage | ToolResultMessage;

export interface AssistantMessageEvent {
  type:
    | "text_start"
    | "text_delta"
    | "text_end"
    | "thinking_start"
    | "thinking_delta"
    | "thinking_end"
    | "toolcall_start"
    | "toolcall_delta"
    | "toolcall_end";
  contentIndex: number;
  delta?: string;
  /** The whole block, at the end of a text or of thinking. */
  content?: string;
  /** The message up to this event; a tool call holds the arguments parsed so far. Later events do not change it. */
  partial: AssistantMessage;
}
