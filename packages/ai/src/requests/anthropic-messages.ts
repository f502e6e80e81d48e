// The Anthropic messages interface.

import type { BetaThinkingConfigParam } from "@anthropic-ai/sdk/resources/beta/messages";
import type {
  Base64ImageSource,
  ContentBlockParam,
  ImageBlockParam,
  TextBlockParam,
} from "@anthropic-ai/sdk/resources/messages";
import { type Static, Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import { isRecord } from "@tolvan-ai/base";
import type { AssistantMessage, ImagePart, TextPart } from "../messages";
import type { Model } from "../types";
import { priceUsage } from "../usage";
import { dropVoidThinking } from "./bound-thinking";
import { type SentMessage, withoutThinking } from "./history";
import type { ReplyBuilder } from "./reply-builder";
import {
  cacheMark,
  type Encoded,
  mappedThinking,
  markLast,
  maybe,
  outputLimit,
  thinkingBudget,
  type Wire,
  type WireReader,
  type WireRequest,
} from "./wire";

export const anthropicMessages: Wire = {
  path: "/v1/messages",
  listPath: "/v1/models?limit=1000",
  // There is a later version, but servers that are only compatible know this one.
  headers: (apiKey) => ({ "anthropic-version": "2023-06-01", ...(apiKey && { "x-api-key": apiKey }) }),
  encode,
  amend,
  reader: (builder, model) => new EventReader(builder, model),
};

/** The interface's least budget, and the least that a budget must leave for the answer. */
const MIN_BUDGET = 1024;
const OWN_ADDRESS = "https://api.anthropic.com";
const BINDING_BETA = "thinking-binding-controls-2026-08-01";

/** Models that have refused a budget: behind a gateway's name for it, a model's kind cannot be told beforehand. */
const refuseBudgets = new Set<string>();
const keyOf = ({ baseUrl, id }: Model) => `${baseUrl} ${id}`;

interface Turn {
  role: "user" | "assistant";
  content: ContentBlockParam[];
}

interface Thinking {
  thinking?: BetaThinkingConfigParam;
  output_config?: { effort: string };
}

function encode(request: WireRequest): Encoded {
  const max_tokens = outputLimit(request);
  const fields = thinkingFields(request, max_tokens);
  const { thinking } = fields;
  // Models that take a budget bind nothing, and want their thinking back in a loop of calls whatever has changed.
  const { messages, ...notes } =
    thinking?.type === "enabled" ? { messages: request.messages } : dropVoidThinking(request);
  return {
    body: { ...prompt({ ...request, messages }), max_tokens, ...fields },
    headers: thinking?.type === "adaptive" && thinking.block_binding ? { "anthropic-beta": BINDING_BETA } : {},
    notes: { ...notes, ...(request.thinkingRefused && { earlierThinkingRefused: true }) },
  };
}

function amend(request: WireRequest, words: string): WireRequest | undefined {
  if (
    /invalid .?(signature|data).? in .?(redacted_)?thinking|bound to a different conversation|thinking.* cannot be modified/i.test(
      words,
    )
  )
    return { ...request, messages: request.messages.map(withoutThinking), thinkingRefused: true };
  // Older models that think want the reply to which results belong to begin so, and another model's does not.
  if (/expected .?thinking/i.test(words)) return { ...request, level: "off" };
  if (!/thinking.*enabled.*not supported/i.test(words)) return undefined;
  refuseBudgets.add(keyOf(request.model));
  return request;
}

function prompt(request: WireRequest): object {
  const { model, systemPrompt, tools = [], options } = request;
  const mark = cacheMark(options);
  const declared = tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters }));
  const turns = turnsOf(request.messages);
  // The mark before the last is where the previous request ended: it finds the cache however much came since.
  const marked = turns.filter(({ role }) => role === "user").slice(-2);
  return {
    ...model.samplingParams,
    model: model.id,
    stream: true,
    ...(systemPrompt && { system: [{ type: "text", text: systemPrompt, ...mark }] }),
    ...(declared.length > 0 && { tools: markLast(declared, mark) }),
    messages: turns.map((turn) => (marked.includes(turn) ? { ...turn, content: markLast(turn.content, mark) } : turn)),
  };
}

function thinkingFields(request: WireRequest, limit: number): Thinking {
  const { model, level } = request;
  const { word } = mappedThinking(request);
  if (level === "off") {
    // A model that cannot be stopped from thinking does least of it so, and shows it.
    if (model.thinkingLevelMap?.off === null) return adaptive(model, "low");
    return word === "disabled" ? { thinking: { type: "disabled" } } : {};
  }
  if (word) return adaptive(model, word);
  if (refuseBudgets.has(keyOf(model))) return adaptive(model, level === "minimal" ? "low" : level);
  const budget_tokens = Math.min(
    Math.max(thinkingBudget(request), MIN_BUDGET),
    limit - Math.max(MIN_BUDGET, limit >> 2),
  );
  return budget_tokens < MIN_BUDGET ? {} : { thinking: { type: "enabled", budget_tokens } };
}

function adaptive({ baseUrl }: Model, effort: string): Thinking {
  // Has thinking that no longer holds dropped in place of refused. A gateway may refuse the field itself.
  const binding = baseUrl === OWN_ADDRESS && ({ block_binding: { prefix_mismatch_behavior: "drop_block" } } as const);
  // Unless asked, newer models send only the signature of their thinking and of their words between calls.
  return { thinking: { type: "adaptive", display: "summarized", ...binding }, output_config: { effort } };
}

/** The results of one reply's calls, and what the user says after them, stand in one message. */
function turnsOf(messages: readonly SentMessage[]): Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    const role = message.role === "assistant" ? "assistant" : "user";
    if (turns.at(-1)?.role !== role) turns.push({ role, content: [] });
    turns.at(-1)?.content.push(...blocksOf(message));
  }
  return turns;
}

function blocksOf(message: SentMessage): ContentBlockParam[] {
  if (message.role === "user") return message.content.map(inputBlock);
  if (message.role === "assistant") return message.content.flatMap(replyBlock);
  const { toolCallId, content, isError } = message;
  // The interface refuses a failure that holds anything but text.
  const is_error = isError && content.every((part) => part.type === "text");
  return [{ type: "tool_result", tool_use_id: toolCallId, content: content.map(inputBlock), is_error }];
}

function inputBlock(part: TextPart | ImagePart): TextBlockParam | ImageBlockParam {
  if (part.type === "text") return { type: "text", text: part.text };
  const media_type = part.mimeType as Base64ImageSource["media_type"];
  return { type: "image", source: { type: "base64", media_type, data: part.data } };
}

function replyBlock(part: AssistantMessage["content"][number]): ContentBlockParam[] {
  if (part.type === "text") return [inputBlock(part)];
  if (part.type === "toolCall") return [{ type: "tool_use", id: part.id, name: part.name, input: part.arguments }];
  // Thinking that was stopped before its signature would be refused.
  if (!part.signature) return [];
  if (part.redacted) return [{ type: "redacted_thinking", data: part.signature }];
  return [{ type: "thinking", thinking: part.thinking, signature: part.signature }];
}

const text = maybe(Type.String());
const count = maybe(Type.Number());

const WireUsage = Type.Object({
  input_tokens: count,
  output_tokens: count,
  cache_read_input_tokens: count,
  cache_creation_input_tokens: count,
  output_tokens_details: maybe(Type.Object({ thinking_tokens: count })),
});

const Content = Type.Object({
  type: text,
  text,
  thinking: text,
  signature: text,
  data: text,
  id: text,
  name: text,
  partial_json: text,
  input: Type.Optional(Type.Unknown()),
  stop_reason: text,
  stop_details: maybe(Type.Object({ explanation: text })),
});

const StreamEvent = Type.Object({
  type: Type.String(),
  message: maybe(Type.Object({ model: text, usage: maybe(WireUsage) })),
  content_block: maybe(Content),
  delta: maybe(Content),
  usage: maybe(WireUsage),
});

let eventCheck: ReturnType<typeof TypeCompiler.Compile<typeof StreamEvent>> | undefined;

/** Events of other kinds have shapes of their own, and are passed over. */
const KNOWN_EVENT = /^(message|content_block)_(start|delta|stop)$/;

class EventReader implements WireReader {
  explanation: string | undefined;
  private stop: string | undefined;
  private over = false;
  private openCall: number | undefined;

  constructor(
    private readonly builder: ReplyBuilder,
    private readonly model: Model,
  ) {}

  read(event: unknown): boolean {
    if (!isRecord(event)) return event === "[DONE]";
    if (event["type"] === "message") return this.readWhole(event);
    if (!KNOWN_EVENT.test(String(event["type"]))) return true;
    eventCheck ??= TypeCompiler.Compile(StreamEvent);
    if (!eventCheck.Check(event)) return false;
    const { type, message, content_block, delta } = event;
    const usage = event.usage ?? message?.usage;
    if (message?.model && message.model !== this.model.id) this.builder.set({ responseModel: message.model });
    if (usage) this.readUsage(usage);
    if (content_block) this.readContent(content_block);
    if (delta) this.readContent(delta);
    if (type === "content_block_stop") {
      this.builder.endBlocks();
      this.openCall = undefined;
    }
    if (type === "message_stop") {
      this.over = true;
      this.stop ??= "end_turn";
    }
    return true;
  }

  /** A reply that is not streamed. */
  private readWhole({ content, stop_reason, ...message }: Record<string, unknown>): boolean {
    const blocks: unknown[] = Array.isArray(content) ? content : [];
    const events = [
      { type: "message_start", message },
      ...blocks.flatMap((content_block) => [
        { type: "content_block_start", content_block },
        { type: "content_block_stop" },
      ]),
      { type: "message_delta", delta: { stop_reason, stop_details: message["stop_details"] } },
      { type: "message_stop" },
    ];
    return events.every((event) => this.read(event));
  }

  stopReason() {
    // The calls of a reply that missed their schema must not run: it is asked for again, like one that broke off.
    if (this.stop === undefined || this.stop === "schema_enforcement_failed") return undefined;
    if (this.stop === "refusal") return "refused";
    return this.stop === "max_tokens" || this.stop === "model_context_window_exceeded" ? "length" : "stop";
  }

  isOver(): boolean {
    return this.over;
  }

  private readContent(content: Static<typeof Content>): void {
    const { builder } = this;
    if (content.type === "tool_use") {
      this.openCall = builder.startCall(content.id ?? "", content.name ?? "");
      // Some gateways send the arguments here, and no pieces after.
      builder.offerArguments(this.openCall, JSON.stringify(content.input ?? {}));
    }
    if (content.type === "redacted_thinking") builder.signThinking(content.data ?? "", { redacted: true });
    builder.addThinking(content.thinking ?? "");
    builder.addText(content.text ?? "");
    if (content.signature) builder.signThinking(content.signature);
    if (this.openCall !== undefined) builder.addArguments(this.openCall, content.partial_json ?? "");
    if (content.stop_reason) this.stop = content.stop_reason;
    this.explanation ??= content.stop_details?.explanation ?? undefined;
  }

  /** Counts are totals so far; a later event may leave some out. */
  private readUsage(usage: Static<typeof WireUsage>): void {
    const known = this.builder.message.usage;
    const counts = {
      input: usage.input_tokens || known.input,
      output: usage.output_tokens || known.output,
      cacheRead: usage.cache_read_input_tokens || known.cacheRead,
      cacheWrite: usage.cache_creation_input_tokens || known.cacheWrite,
      reasoning: usage.output_tokens_details?.thinking_tokens || known.reasoning,
    };
    this.builder.set({ usage: priceUsage(counts, this.model.cost) });
  }
}
