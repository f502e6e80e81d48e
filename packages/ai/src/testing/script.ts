// What a test tells the model server to say, and what the server tells the test it was asked.
import type { ToolDeclaration } from "../types";

export type ScriptedApi = "openai-completions" | "openai-responses" | "anthropic-messages";

export interface ScriptedCall {
  name: string;
  /** A text is sent as it stands, so it may be broken JSON. */
  arguments: Record<string, unknown> | string;
  id?: string;
}

/** A text is streamed word by word; a list gives the pieces. Order: thinking, text, calls. */
export interface ReplyScript {
  thinking?: string | readonly string[];
  text?: string | readonly string[];
  toolCalls?: readonly ScriptedCall[];
  /** Ends as if the output limit was reached. */
  truncated?: boolean;
  /** Without it, four characters count as a token. `cost` is stated in the completions interface only. */
  usage?: { input?: number; output?: number; cacheRead?: number; cacheWrite?: number; cost?: number };
  /** Ends as a refusal; the messages interface gives this as its explanation. */
  refusal?: string;
  /** The model that the reply names, when it is not the one asked for. */
  model?: string;

  /** Silence before the first byte. */
  delayMs?: number;
  /** A piece counts as one token. */
  tokensPerSecond?: number;
  /** Waits until released: before the first byte, or after `holdAfter` pieces (Infinity: after all, before the end). */
  hold?: Hold;
  holdAfter?: number;
  /** Called just before each piece is written. */
  onPiece?(index: number): void;

  /** An HTTP failure in place of a reply. */
  error?: { status: number; message?: string; retryAfterSeconds?: number };
  /** Drops the connection after this many pieces. */
  cutAfter?: number;
  /** After the pieces, an error inside the stream. */
  streamError?: string;
  /** A page in place of a stream; or, after the pieces, an event that is not JSON or has a wrong shape. */
  nonsense?: "html" | "broken-json" | "wrong-shape";
}

export type Reply = string | ReplyScript;

export function toolCall(name: string, args: ScriptedCall["arguments"] = {}, id?: string): ReplyScript {
  return { toolCalls: [{ name, arguments: args, ...(id === undefined ? {} : { id }) }] };
}

export function rateLimited(retryAfterSeconds = 0): ReplyScript {
  return { error: { status: 429, message: "Rate limit reached.", retryAfterSeconds } };
}

export function contextTooLong(): ReplyScript {
  return { error: { status: 400, message: "The prompt is too long for this model's context window." } };
}

export interface Hold {
  /** Settles when a reply has come to the place where it waits. */
  readonly reached: Promise<void>;
  release(): void;
  /** The server's side. */
  wait(): Promise<void>;
}

export function createHold(): Hold {
  let arrive = () => {};
  let release = () => {};
  const reached = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const wait = () => {
    arrive();
    return released;
  };
  return { reached, release, wait };
}

export interface RecordedMessage {
  role: "user" | "assistant" | "tool";
  /** The text parts, joined by line breaks. */
  text: string;
  thinking?: string;
  images?: { mimeType: string; data: string }[];
  toolCalls?: { id: string; name: string; arguments: unknown }[];
  toolCallId?: string;
}

/** The same for all interfaces. */
export interface Conversation {
  model: string;
  system: string;
  messages: RecordedMessage[];
  tools: ToolDeclaration[];
  /** The output limit that was asked for. */
  maxTokens: number | undefined;
}

export interface RecordedRequest extends Conversation {
  api: ScriptedApi;
  toolNames: string[];
  /** The text of the last message, be it the user's or a tool's result. */
  lastText: string;
  /** The text of the first message: it tells sessions and subagents apart. */
  firstText: string;
  headers: Record<string, string | string[] | undefined>;
  /** As it was sent. */
  body: Record<string, unknown>;
  /** Settles when the reply is over; "dropped" when the connection closed before its end. */
  ended: Promise<"complete" | "dropped">;
}

export interface Block {
  kind: "thinking" | "text" | "call";
  pieces: readonly string[];
  id: string;
  name: string;
}

export type Counts = Required<Omit<NonNullable<ReplyScript["usage"]>, "cost">> & { cost?: number };

type Stop = "stop" | "toolUse" | "length" | "refusal";

/** Writes one reply as server-sent events. */
export interface ReplyWriter {
  start(): string;
  open(block: Block, index: number): string;
  piece(block: Block, index: number, piece: string): string;
  close(block: Block, index: number): string;
  end(stop: Stop, explanation?: string): string;
  error(message: string): string;
  wrongShape(): string;
}

/** One server's side of an interface; it may remember what it has said. */
export interface Dialect {
  api: ScriptedApi;
  read(body: unknown): Conversation;
  /** Why a provider with this interface would answer 400, if it would. */
  fault(request: RecordedRequest): string | undefined;
  writer(model: string, counts: Counts, request: RecordedRequest): ReplyWriter;
}
