/** The OpenAI completions interface. Providers that speak it differ in details, which a model's `compat` names. */
import { type Static, Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import type {
  ChatCompletionAssistantMessageParam,
  ChatCompletionContentPart,
  ChatCompletionMessageParam,
} from "openai/resources/chat/completions";
import type { AssistantMessage, ImagePart, TextPart } from "../messages";
import type { Model } from "../types";
import { priceUsage, type TokenCounts } from "../usage";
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

export const openaiCompletions: Wire = {
  path: "/chat/completions",
  listPath: "/models",
  headers: (apiKey) => (apiKey ? { authorization: `Bearer ${apiKey}` } : {}),
  body,
  reader: (builder, model) => new ChunkReader(builder, model),
};

function body(request: WireRequest): object {
  const { model, tools = [], options } = request;
  const compat = model.compat ?? {};
  const keysCache = compat["promptCacheKey"] && options.cacheRetention !== "none";
  const declared = tools.map(({ name, description, parameters }) => ({
    type: "function",
    function: { name, description, parameters },
  }));
  return {
    ...model.samplingParams,
    model: model.id,
    messages: withCacheMarks(wireMessages(request), request),
    stream: true,
    ...(!compat["usageUnasked"] && { stream_options: { include_usage: true } }),
    [String(compat["maxTokensField"] ?? "max_tokens")]: Math.min(options.maxTokens ?? Infinity, outputLimit(model)),
    ...(declared.length > 0 && { tools: declared }),
    ...(keysCache ? { prompt_cache_key: options.sessionId } : {}),
    ...(model.reasoning && thinkingFields(request)),
  };
}

function thinkingFields(request: WireRequest): object {
  const { budget, word } = mappedThinking(request);
  const thinks = request.level !== "off";
  const effort = word ?? (thinks ? request.level : undefined);
  switch (request.model.compat?.["thinkingFormat"]) {
    case "none":
      return {};
    case "thinking":
      return { thinking: { type: thinks ? "enabled" : "disabled" } };
    case "enable_thinking":
      return { enable_thinking: thinks, thinking_budget: budget };
    case "reasoning":
      if (budget !== undefined) return { reasoning: { max_tokens: budget } };
      return effort ? { reasoning: { effort } } : {};
    default:
      return budget === undefined ? { reasoning_effort: effort } : { thinking_budget: budget };
  }
}

function textOf(parts: readonly (TextPart | ImagePart | AssistantMessage["content"][number])[]): string {
  return parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n\n");
}

function userMessage(parts: readonly (TextPart | ImagePart)[]): ChatCompletionMessageParam {
  if (parts.every((part) => part.type === "text")) return { role: "user", content: textOf(parts) };
  const content = parts.map((part): ChatCompletionContentPart => {
    if (part.type === "text") return { type: "text", text: part.text };
    return { type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } };
  });
  return { role: "user", content };
}

function assistantMessage(parts: AssistantMessage["content"], model: Model): ChatCompletionAssistantMessageParam {
  const calls = parts
    .filter((part) => part.type === "toolCall")
    .map(({ id, name, arguments: args, signature }) => ({
      id,
      type: "function" as const,
      function: { name, arguments: JSON.stringify(args) },
      ...(signature && { extra_content: { google: { thought_signature: signature } } }),
    }));
  const thinking = parts.map((part) => (part.type === "thinking" ? part.thinking : "")).join("");
  const returnsThinking = Boolean(model.compat?.["returnsReasoning"]) && (model.reasoning || thinking !== "");
  return {
    role: "assistant",
    content: textOf(parts) || null,
    ...(calls.length > 0 && { tool_calls: calls }),
    ...(returnsThinking && { reasoning_content: thinking }),
  };
}

function wireMessages({ systemPrompt, messages, model }: WireRequest): ChatCompletionMessageParam[] {
  const sent: ChatCompletionMessageParam[] = systemPrompt ? [{ role: "system", content: systemPrompt }] : [];
  // A tool's message holds only text: its images follow the last result as the user's.
  const images: ImagePart[] = [];
  for (const [index, message] of messages.entries()) {
    if (message.role === "user") sent.push(userMessage(message.content));
    if (message.role === "assistant") sent.push(assistantMessage(message.content, model));
    if (message.role !== "toolResult") continue;
    sent.push({
      role: "tool",
      tool_call_id: message.toolCallId,
      content: textOf(message.content) || "(see the image)",
    });
    images.push(...message.content.filter((part) => part.type === "image"));
    if (images.length > 0 && messages[index + 1]?.role !== "toolResult") {
      sent.push(userMessage([{ type: "text", text: "The images of the results above:" }, ...images.splice(0)]));
    }
  }
  return sent;
}

/** Most providers cache by themselves; a router needs marks for the models that do not. */
function withCacheMarks(messages: ChatCompletionMessageParam[], { model, options }: WireRequest): object[] {
  const prefix = model.compat?.["cacheMarksFor"];
  if (typeof prefix !== "string" || !model.id.startsWith(prefix)) return messages;
  return messages.map((message, index) => {
    if (!message.content) return message;
    const parts: object[] =
      typeof message.content === "string" ? [{ type: "text", text: message.content }] : message.content;
    const isMarked = message.role === "system" || index === messages.length - 1;
    return { ...message, content: isMarked ? markLast(parts, cacheMark(options)) : parts };
  });
}

const text = maybe(Type.String());
const count = maybe(Type.Number());

const WireUsage = Type.Object({
  prompt_tokens: count,
  completion_tokens: count,
  prompt_cache_hit_tokens: count,
  prompt_tokens_details: maybe(Type.Object({ cached_tokens: count, cache_write_tokens: count })),
  completion_tokens_details: maybe(Type.Object({ reasoning_tokens: count })),
  cost: Type.Optional(Type.Unknown()),
});

const CallPiece = Type.Object({
  index: count,
  id: text,
  function: maybe(Type.Object({ name: text, arguments: text })),
  extra_content: maybe(Type.Object({ google: maybe(Type.Object({ thought_signature: text })) })),
});

const ContentPiece = Type.Object({ text, thinking: maybe(Type.Array(Type.Object({ text }))) });

const Delta = Type.Object({
  content: maybe(Type.Union([Type.String(), Type.Array(ContentPiece)])),
  refusal: text,
  reasoning_content: text,
  reasoning: text,
  tool_calls: maybe(Type.Array(CallPiece)),
});

const Chunk = Type.Object({
  model: text,
  choices: maybe(Type.Array(Type.Object({ delta: maybe(Delta), finish_reason: text, usage: maybe(WireUsage) }))),
  usage: maybe(WireUsage),
});

let chunkCheck: ReturnType<typeof TypeCompiler.Compile<typeof Chunk>> | undefined;

class ChunkReader implements WireReader {
  private finish: string | undefined;
  private over = false;
  /** By the provider's index: its id for the call, and the call's place in the reply. */
  private readonly calls = new Map<number, { id: string; index: number }>();

  constructor(
    private readonly builder: ReplyBuilder,
    private readonly model: Model,
  ) {}

  read(event: unknown): boolean {
    if (event === "[DONE]") {
      this.over = true;
      // Some servers never name a reason.
      if (this.builder.message.content.length > 0) this.finish ??= "stop";
      return true;
    }
    chunkCheck ??= TypeCompiler.Compile(Chunk);
    if (!chunkCheck.Check(event)) return false;
    const choice = event.choices?.[0];
    const usage = event.usage ?? choice?.usage;
    if (event.model && event.model !== this.model.id) this.builder.set({ responseModel: event.model });
    if (usage) this.builder.set({ usage: priceUsage(countsOf(usage), this.model.cost) });
    if (choice?.delta) this.readDelta(choice.delta);
    if (choice?.finish_reason) this.finish = choice.finish_reason;
    return true;
  }

  stopReason() {
    if (this.finish === undefined) return undefined;
    if (this.finish === "content_filter" || this.finish === "error") return "refused";
    return this.finish === "length" || this.finish === "model_length" ? "length" : "stop";
  }

  isOver(): boolean {
    return this.over;
  }

  private readDelta({ content, refusal, reasoning_content, reasoning, tool_calls }: Static<typeof Delta>): void {
    this.builder.addThinking(reasoning_content || reasoning || "");
    for (const piece of Array.isArray(content) ? content : [{ text: content || refusal, thinking: null }]) {
      for (const thought of piece.thinking ?? []) this.builder.addThinking(thought.text ?? "");
      this.builder.addText(piece.text ?? "");
    }
    for (const piece of tool_calls ?? []) this.readCall(piece);
  }

  private readCall(piece: Static<typeof CallPiece>): void {
    const name = piece.function?.name;
    let call = this.calls.get(piece.index ?? 0);
    // Some providers give every call the index 0; a new id with a name is then all that tells them apart.
    if (!call || (name && piece.id && piece.id !== call.id)) {
      call = { id: piece.id ?? "", index: this.builder.startCall(piece.id ?? "", name ?? "") };
      this.calls.set(piece.index ?? 0, call);
    } else if (name) {
      this.builder.changeCall(call.index, { name });
    }
    const signature = piece.extra_content?.google?.thought_signature;
    if (signature) this.builder.changeCall(call.index, { signature });
    this.builder.addArguments(call.index, piece.function?.arguments ?? "");
  }
}

function countsOf(usage: Static<typeof WireUsage>): TokenCounts {
  const cacheRead = usage.prompt_tokens_details?.cached_tokens ?? usage.prompt_cache_hit_tokens ?? 0;
  const cacheWrite = usage.prompt_tokens_details?.cache_write_tokens ?? 0;
  return {
    input: Math.max(0, (usage.prompt_tokens ?? 0) - cacheRead - cacheWrite),
    output: usage.completion_tokens ?? 0,
    cacheRead,
    cacheWrite,
    reasoning: usage.completion_tokens_details?.reasoning_tokens ?? undefined,
    statedCost: typeof usage.cost === "number" ? usage.cost : undefined,
  };
}
