// The Anthropic messages interface.

import type {
  Base64ImageSource,
  ContentBlockParam,
  ImageBlockParam,
  TextBlockParam,
} from "@anthropic-ai/sdk/resources/messages";
import { type Static, Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import type { AssistantMessage, ImagePart, TextPart } from "../messages";
import type { ThinkingLevel } from "../thinking-levels";
import type { Model } from "../types";
import { priceUsage } from "../usage";
import type { SentMessage } from "./history";
import type { ReplyBuilder } from "./reply-builder";
import {
  cacheMark,
  mappedThinking,
  markLast,
  maybe,
  outputLimit,
  type Wire,
  type WireReader,
  type WireRequest,
} from "./wire";

export const anthropicMessages: Wire = {
  path: "/v1/messages",
  listPath: "/v1/models?limit=1000",
  headers: (apiKey) => ({ "anthropic-version": "2023-06-01", ...(apiKey && { "x-api-key": apiKey }) }),
  body,
  reader: (builder, model) => new EventReader(builder, model),
};

/** The interface's least budget, and the least that a budget must leave for the answer. */
const MIN_BUDGET = 1024;
const BUDGETS: Record<ThinkingLevel, number> = {
  off: 0,
  minimal: MIN_BUDGET,
  low: 2048,
  medium: 8192,
  high: 16_384,
  xhigh: 32_768,
  max: 65_536,
};

interface Turn {
  role: "user" | "assistant";
  content: ContentBlockParam[];
}

function body(request: WireRequest): object {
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
    ...limitAndThinking(request),
  };
}

function limitAndThinking(request: WireRequest): object {
  const limit = outputLimit(request.model);
  const answer = Math.min(request.options.maxTokens ?? limit, limit);
  if (request.level === "off") return { max_tokens: answer };
  const { word, budget = BUDGETS[request.level] } = mappedThinking(request);
  const max_tokens = Math.min(answer + budget, limit);
  // Unless asked, some models send only the signature of their thinking.
  if (word)
    return { max_tokens, thinking: { type: "adaptive", display: "summarized" }, output_config: { effort: word } };
  const budget_tokens = Math.min(Math.max(budget, MIN_BUDGET), max_tokens - Math.max(MIN_BUDGET, max_tokens >> 2));
  return budget_tokens < MIN_BUDGET ? { max_tokens } : { max_tokens, thinking: { type: "enabled", budget_tokens } };
}

/** The results of one reply's calls must stand in one message. */
function turnsOf(messages: readonly SentMessage[]): Turn[] {
  const turns: Turn[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role === "user") turns.push({ role: "user", content: message.content.map(inputBlock) });
    if (message.role === "assistant") turns.push({ role: "assistant", content: message.content.flatMap(replyBlock) });
    if (message.role !== "toolResult") continue;
    if (messages[index - 1]?.role !== "toolResult") turns.push({ role: "user", content: [] });
    const { toolCallId, content, isError } = message;
    turns.at(-1)?.content.push({
      type: "tool_result",
      tool_use_id: toolCallId,
      content: content.map(inputBlock),
      is_error: isError,
    });
  }
  return turns;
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
  stop_reason: text,
});

const StreamEvent = Type.Object({
  type: Type.String(),
  message: maybe(Type.Object({ model: text, usage: maybe(WireUsage) })),
  content_block: maybe(Content),
  delta: maybe(Content),
  usage: maybe(WireUsage),
});

let eventCheck: ReturnType<typeof TypeCompiler.Compile<typeof StreamEvent>> | undefined;

class EventReader implements WireReader {
  private stop: string | undefined;
  private over = false;
  private openCall: number | undefined;

  constructor(
    private readonly builder: ReplyBuilder,
    private readonly model: Model,
  ) {}

  read(event: unknown): boolean {
    if (event === "[DONE]") return true;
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

  stopReason() {
    if (this.stop === undefined) return undefined;
    if (this.stop === "refusal") return "refused";
    return this.stop === "max_tokens" || this.stop === "model_context_window_exceeded" ? "length" : "stop";
  }

  isOver(): boolean {
    return this.over;
  }

  private readContent(content: Static<typeof Content>): void {
    const { builder } = this;
    if (content.type === "tool_use") this.openCall = builder.startCall(content.id ?? "", content.name ?? "");
    if (content.type === "redacted_thinking") builder.signThinking(content.data ?? "", { redacted: true });
    builder.addThinking(content.thinking ?? "");
    builder.addText(content.text ?? "");
    if (content.signature) builder.signThinking(content.signature);
    if (this.openCall !== undefined) builder.addArguments(this.openCall, content.partial_json ?? "");
    if (content.stop_reason) this.stop = content.stop_reason;
  }

  /** Counts are totals so far; a later event may leave some out. */
  private readUsage(usage: Static<typeof WireUsage>): void {
    const known = this.builder.message.usage;
    const counts = {
      input: usage.input_tokens || known.input,
      output: usage.output_tokens || known.output,
      cacheRead: usage.cache_read_input_tokens || known.cacheRead,
      cacheWrite: usage.cache_creation_input_tokens || known.cacheWrite,
    };
    this.builder.set({ usage: priceUsage(counts, this.model.cost) });
  }
}
