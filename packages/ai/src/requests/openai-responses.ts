// The OpenAI responses interface, without state at the provider: each request holds the whole conversation.
import { type Static, Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import { isRecord, tryParseJson } from "@tolvan-ai/base";
import type {
  EasyInputMessage,
  ResponseInputImage,
  ResponseInputItem,
  ResponseInputText,
  ResponseReasoningItem,
} from "openai/resources/responses/responses";
import type { AssistantMessage, ImagePart, TextPart } from "../messages";
import type { Model } from "../types";
import { priceUsage } from "../usage";
import { type SentMessage, withoutThinking } from "./history";
import type { ReplyBuilder } from "./reply-builder";
import {
  bearer,
  type Encoded,
  mappedThinking,
  maybe,
  outputLimit,
  type Wire,
  type WireReader,
  type WireRequest,
} from "./wire";

export const openaiResponses: Wire = {
  path: "/responses",
  listPath: "/models",
  headers: bearer,
  encode,
  amend,
  reader: (builder, model) => new EventReader(builder, model),
};

const OWN_ADDRESS = "https://api.openai.com/v1";
/** The interface refuses a lower limit. */
const MIN_OUTPUT_TOKENS = 16;

/**
 * OpenAI counts the limit, and not the reply, against an account's tokens per minute: of the largest one a new account
 * has four a minute. It keeps the output's share of the window free by itself.
 */
function limitFields(request: WireRequest): object {
  if (request.model.baseUrl === OWN_ADDRESS && request.options.maxTokens === undefined) return {};
  return { max_output_tokens: Math.max(outputLimit(request), MIN_OUTPUT_TOKENS) };
}

function encode(request: WireRequest): Encoded {
  const { model, systemPrompt, tools = [], messages, options } = request;
  // Left to itself the provider makes the schema strict, and with that every optional argument required.
  const declared = tools.map(({ name, description, parameters }) => ({
    type: "function",
    name,
    description,
    parameters,
    strict: false,
  }));
  const body = {
    ...model.samplingParams,
    model: model.id,
    stream: !refuseStreams.has(model.baseUrl),
    store: false,
    ...(systemPrompt && { instructions: systemPrompt }),
    input: messages.flatMap(itemsOf),
    ...(declared.length > 0 && { tools: declared }),
    ...limitFields(request),
    ...(options.cacheRetention !== "none" && { prompt_cache_key: options.sessionId }),
    ...(model.reasoning && reasoningFields(request)),
  };
  return { body, notes: request.thinkingRefused ? { earlierThinkingRefused: true } : {} };
}

/** What addresses refuse, as OpenAI does for organizations that it has not verified. */
const refuseSummaries = new Set<string>();
const refuseStreams = new Set<string>();

function amend(request: WireRequest, words: string): WireRequest | undefined {
  if (/reasoning.summar/i.test(words)) {
    refuseSummaries.add(request.model.baseUrl);
    return request;
  }
  if (/verified to stream/i.test(words)) {
    refuseStreams.add(request.model.baseUrl);
    return request;
  }
  // Reasoning is sealed for one organization: after a change of key it may no longer open.
  if (!/encrypted.content/i.test(words)) return undefined;
  return { ...request, messages: request.messages.map(withoutThinking), thinkingRefused: true };
}

function reasoningFields(request: WireRequest): object {
  const { word } = mappedThinking(request);
  if (request.level === "off" && word) return { reasoning: { effort: word } };
  const effort = request.level === "off" ? undefined : (word ?? request.level);
  const summary = refuseSummaries.has(request.model.baseUrl) ? undefined : "auto";
  return { reasoning: { effort, summary }, include: ["reasoning.encrypted_content"] };
}

function inputPart(part: TextPart | ImagePart): ResponseInputText | ResponseInputImage {
  if (part.type === "text") return { type: "input_text", text: part.text };
  return { type: "input_image", image_url: `data:${part.mimeType};base64,${part.data}`, detail: "auto" };
}

function itemsOf(message: SentMessage): ResponseInputItem[] {
  if (message.role === "user") return [{ role: "user", content: message.content.map(inputPart) }];
  if (message.role === "assistant") return message.content.flatMap(replyItem);
  const { toolCallId, content } = message;
  const [first, second] = content;
  const output = first?.type === "text" && !second ? first.text : content.map(inputPart);
  return [{ type: "function_call_output", call_id: toolCallId, output }];
}

/** Text and calls go without their item's id: with it the provider would demand the reasoning that came before. */
function replyItem(part: AssistantMessage["content"][number]): ResponseInputItem[] {
  if (part.type === "toolCall")
    return [{ type: "function_call", call_id: part.id, name: part.name, arguments: JSON.stringify(part.arguments) }];
  if (part.type === "text") {
    const phase = part.phase as EasyInputMessage["phase"];
    return [{ role: "assistant", content: part.text, ...(phase && { phase }) }];
  }
  const item = tryParseJson(part.signature ?? "");
  return isSealedReasoning(item) ? [item] : [];
}

/** The provider has stored nothing, so it refuses reasoning that does not bring its content. */
function isSealedReasoning(item: unknown): item is ResponseReasoningItem {
  return isRecord(item) && item["type"] === "reasoning" && Boolean(item["encrypted_content"]);
}

const text = maybe(Type.String());
const count = maybe(Type.Number());
const Parts = maybe(Type.Array(Type.Object({ text, refusal: text })));

const Item = Type.Object({
  type: Type.String(),
  id: text,
  call_id: text,
  name: text,
  arguments: text,
  phase: text,
  content: Parts,
  summary: Parts,
  encrypted_content: text,
});
type Item = Static<typeof Item>;

const Outcome = Type.Object({
  model: text,
  incomplete_details: maybe(Type.Object({ reason: text })),
  usage: maybe(
    Type.Object({
      input_tokens: count,
      output_tokens: count,
      input_tokens_details: maybe(Type.Object({ cached_tokens: count, cache_write_tokens: count })),
      output_tokens_details: maybe(Type.Object({ reasoning_tokens: count })),
    }),
  ),
});

const StreamEvent = Type.Object({
  type: Type.String(),
  output_index: count,
  summary_index: count,
  delta: text,
  item: maybe(Item),
  response: maybe(Outcome),
});
type StreamEvent = Static<typeof StreamEvent>;

let eventCheck: ReturnType<typeof TypeCompiler.Compile<typeof StreamEvent>> | undefined;

/** Events of other kinds have shapes of their own, and are passed over. */
const KNOWN_EVENT =
  /^response\.(output_item\.(added|done)|(output_text|refusal|reasoning(_summary)?_text|function_call_arguments)\.delta|completed|incomplete)$/;

/** What is known of one item of the output while it streams. */
interface OpenItem {
  phase?: string | undefined;
  /** A call's place in the reply. */
  call?: number;
  /** Of the last piece of its text; absent while none has come. */
  paragraph?: number;
}

class EventReader implements WireReader {
  private stop: ReturnType<WireReader["stopReason"]>;
  private over = false;
  private readonly items = new Map<number, OpenItem>();

  constructor(
    private readonly builder: ReplyBuilder,
    private readonly model: Model,
  ) {}

  read(event: unknown): boolean {
    if (!isRecord(event)) return event === "[DONE]";
    if (event["object"] === "response") return this.readWhole(event);
    if (!KNOWN_EVENT.test(String(event["type"]))) return true;
    eventCheck ??= TypeCompiler.Compile(StreamEvent);
    if (!eventCheck.Check(event)) return false;
    const open = this.items.get(event.output_index ?? 0) ?? {};
    this.items.set(event.output_index ?? 0, open);
    if (event.item && event.type.endsWith(".added")) this.begin(open, event.item);
    else if (event.item) this.finish(open, event.item);
    else if (event.type.endsWith(".delta")) this.add(open, event);
    else this.end(event);
    // Some gateways give every item the same index, or none.
    if (event.type.endsWith(".done")) this.items.delete(event.output_index ?? 0);
    return true;
  }

  /** A reply that is not streamed. */
  private readWhole(response: Record<string, unknown>): boolean {
    const output: unknown[] = Array.isArray(response["output"]) ? response["output"] : [];
    const items = output.map((item, output_index) => ({ type: "response.output_item.done", output_index, item }));
    return [...items, { type: `response.${response["status"]}`, response }].every((event) => this.read(event));
  }

  stopReason() {
    return this.stop;
  }

  isOver(): boolean {
    return this.over;
  }

  private begin(open: OpenItem, item: Item): void {
    open.phase = item.phase ?? open.phase;
    if (item.type === "function_call") open.call ??= this.builder.startCall(item.call_id ?? "", item.name ?? "");
  }

  private add(open: OpenItem, { type, delta, summary_index }: StreamEvent): void {
    if (!delta) return;
    const paragraph = summary_index ?? 0;
    const gap = paragraph === (open.paragraph ?? paragraph) ? "" : "\n\n";
    open.paragraph = paragraph;
    if (open.call !== undefined) this.builder.addArguments(open.call, delta);
    else if (type.includes("reasoning")) this.builder.addThinking(gap + delta);
    else this.builder.addText(delta, open.phase ? { phase: open.phase } : {});
  }

  /** The item in its final form. Its text counts where none was streamed, as behind some gateways. */
  private finish(open: OpenItem, item: Item): void {
    const { builder } = this;
    this.begin(open, item);
    const unstreamed = (parts: Item["content"]) =>
      open.paragraph === undefined ? (parts ?? []).map((part) => part.text ?? part.refusal).join("\n\n") : "";
    if (open.call !== undefined) builder.offerArguments(open.call, item.arguments ?? "");
    if (item.type === "message") builder.addText(unstreamed(item.content), open.phase ? { phase: open.phase } : {});
    if (item.type === "reasoning") {
      builder.addThinking(unstreamed(item.summary));
      const { type, id, summary, encrypted_content } = item;
      if (encrypted_content)
        builder.signThinking(JSON.stringify({ type, id, summary: summary ?? [], encrypted_content }));
    }
    builder.endProse();
  }

  private end({ type, response }: StreamEvent): void {
    const { model, usage, incomplete_details } = response ?? {};
    this.over = true;
    const reason = type === "response.completed" ? "completed" : (incomplete_details?.reason ?? "");
    this.stop = STOPS.get(reason);
    if (model && model !== this.model.id) this.builder.set({ responseModel: model });
    if (!usage) return;
    const cacheRead = usage.input_tokens_details?.cached_tokens ?? 0;
    const cacheWrite = usage.input_tokens_details?.cache_write_tokens ?? 0;
    const counts = {
      input: Math.max(0, (usage.input_tokens ?? 0) - cacheRead - cacheWrite),
      output: usage.output_tokens ?? 0,
      cacheRead,
      cacheWrite,
      reasoning: usage.output_tokens_details?.reasoning_tokens ?? undefined,
    };
    this.builder.set({ usage: priceUsage(counts, this.model.cost) });
  }
}

/** A reply that is incomplete for any other reason broke off. */
const STOPS = new Map<string, ReturnType<WireReader["stopReason"]>>([
  ["completed", "stop"],
  ["max_output_tokens", "length"],
  ["content_filter", "refused"],
]);
