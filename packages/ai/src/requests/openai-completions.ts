// The OpenAI completions interface. Providers that speak it differ in details, which a model's `compat` names.
import { type Static, Type } from "@sinclair/typebox";
import { TypeCompiler } from "@sinclair/typebox/compiler";
import type {
  ChatCompletionAssistantMessageParam,
  ChatCompletionContentPart,
  ChatCompletionMessageParam,
} from "openai/resources/chat/completions";
import type { AssistantMessage, ImagePart, TextPart, ThinkingPart } from "../messages";
import { needsCacheMarks } from "../prompt-cache";
import type { Model } from "../types";
import { priceUsage, type TokenCounts } from "../usage";
import { jsonOrText } from "./json-or-text";
import type { ReplyBuilder } from "./reply-builder";
import {
  bearer,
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
  headers: bearer,
  encode: (request) => ({ body: body(request) }),
  // A reader holds the state of one stream, so each reply needs a new one.
  reader: (builder, model) => new ChunkReader(builder, model),
};

/**
 * Fields with the value undefined disappear when the body is turned into JSON, so the helpers may
 * return them freely. The sampling parameters come first, so the fields set here win over one of
 * the same name.
 */
function body(request: WireRequest): object {
  const { model, tools = [], options } = request;
  const compat = model.compat ?? {};
  // True stands for the usual field name, and a string is the name itself. With a retention of
  // "none" no key is sent at all.
  const keyField = options.cacheRetention === "none" ? undefined : compat.promptCacheKey;
  const declared = tools.map(({ name, description, parameters }) => ({
    type: "function",
    function: { name, description, parameters },
  }));
  return {
    ...model.samplingParams,
    model: model.id,
    messages: withCacheMarks(wireMessages(request), request),
    stream: true,
    ...(!compat.usageUnasked && { stream_options: { include_usage: true } }),
    [maxTokensField(model)]: outputLimit(request),
    ...(declared.length > 0 && { tools: declared }),
    ...(keyField ? { [keyField === true ? "prompt_cache_key" : keyField]: options.sessionId } : {}),
    ...(model.reasoning && thinkingFields(request)),
  };
}

/** OpenAI's newer models refuse the old name, also behind a gateway; many other servers do not know the new one. */
function maxTokensField({ id, compat }: Model): string {
  // The model's own setting goes first. Otherwise the start of the id decides: "gpt-5-mini" and
  // "o3" get the new name, "gpt-4o" the old one.
  return compat?.maxTokensField ?? (/^(gpt-[5-9]|o\d)/.test(id) ? "max_completion_tokens" : "max_tokens");
}

/** A router hands out the signed thinking behind a reply's calls as records, and wants them back with the calls. */
function signsByRecords(model: Model): boolean {
  // Must give the same answer in both directions: signFirstCall stores the records under this
  // condition, and assistantMessage unpacks them under it.
  return model.compat?.thinkingFormat === "reasoning";
}

function thinkingFields(request: WireRequest): object {
  const { budget, word } = mappedThinking(request);
  const thinks = request.level !== "off";
  // A mapped word wins over the level's own name. A level of "high" without a mapping sends
  // "high"; "off" without one leaves the effort undefined.
  const effort = word ?? (thinks ? request.level : undefined);
  switch (request.model.compat?.thinkingFormat) {
    case "none":
      return {};
    case "thinking":
      // Only a mapped word goes along here: a level without one switches thinking on and names no
      // effort.
      return thinks ? { thinking: { type: "enabled" }, reasoning_effort: word } : { thinking: { type: "disabled" } };
    case "enable_thinking":
      return { enable_thinking: thinks, thinking_budget: budget };
    case "reasoning":
      if (budget !== undefined) return { reasoning: { max_tokens: budget } };
      return effort ? { reasoning: { effort } } : {};
    default:
      // Budget and effort exclude each other, and the budget wins.
      return budget === undefined ? { reasoning_effort: effort } : { thinking_budget: budget };
  }
}

/**
 * Images, thinking and calls drop out, and the remaining texts are set apart by a blank line.
 */
function textOf(parts: readonly (TextPart | ImagePart | AssistantMessage["content"][number])[]): string {
  return parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n\n");
}

function userMessage(parts: readonly (TextPart | ImagePart)[]): ChatCompletionMessageParam {
  // Text alone goes as one plain string; the list of parts is used only once an image is among
  // them.
  if (parts.every((part) => part.type === "text")) return { role: "user", content: textOf(parts) };
  const content = parts.map((part): ChatCompletionContentPart => {
    if (part.type === "text") return { type: "text", text: part.text };
    return { type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } };
  });
  return { role: "user", content };
}

/** What Google takes in place of the signature that it demands, on a call that another model made. */
const UNSIGNED = "skip_thought_signature_validator";

function assistantMessage(parts: AssistantMessage["content"], model: Model): ChatCompletionAssistantMessageParam {
  const calls = parts.filter((part) => part.type === "toolCall");
  const tool_calls = calls.map(({ id, name, arguments: args, signature }, index) => {
    // A call's own signature always wins. The substitute goes on the first call of a reply only;
    // later calls without a signature stay unsigned.
    const thought_signature = signature ?? (index === 0 && model.compat?.signsCalls ? UNSIGNED : undefined);
    return {
      id,
      type: "function" as const,
      function: { name, arguments: JSON.stringify(args) },
      ...(thought_signature && !signsByRecords(model) && { extra_content: { google: { thought_signature } } }),
    };
  });
  // The first call carries the records of the whole reply as one JSON string, as signFirstCall put
  // them there.
  const records = signsByRecords(model) && calls[0]?.signature;
  // The order matters: for thinking that came inside the content, returnedThinking gives a
  // `content` of its own, which has to replace the plain text set before it.
  return {
    role: "assistant",
    content: textOf(parts) || (model.compat?.emptyText ? "" : null),
    ...(calls.length > 0 && { tool_calls }),
    ...(records ? { reasoning_details: jsonOrText(records) } : returnedThinking(parts, model)),
  };
}

/** Thinking goes back where it came. Some providers want the field on every reply, also on another model's. */
function returnedThinking(parts: AssistantMessage["content"], model: Model): object {
  const thoughts = parts.filter((part) => part.type === "thinking");
  const thinking = thoughts.map((part) => part.thinking).join("");
  // The field noted on the first thought decides for all of them, since their texts are joined
  // into one. With `returnsReasoning` the field is sent even when there is no thinking, then as an
  // empty string.
  const field = model.compat?.returnsReasoning ? "reasoning_content" : thoughts[0]?.field;
  if (field !== "content") return field ? { [field]: thinking } : {};
  const said = textOf(parts);
  const thought = { type: "thinking", thinking: [{ type: "text", text: thinking }] };
  // The thinking stands before the text, and a reply without text sends the thinking alone.
  return { content: said ? [thought, { type: "text", text: said }] : [thought] };
}

/**
 * Turns the repaired history into the provider's messages in the same order. Only two things are
 * put in between: images taken out of tool results, and a short reply where the provider wants one
 * before the user speaks again.
 */
function wireMessages({ systemPrompt, messages, model }: WireRequest): ChatCompletionMessageParam[] {
  const sent: ChatCompletionMessageParam[] = systemPrompt ? [{ role: "system", content: systemPrompt }] : [];
  const addUser = (parts: readonly (TextPart | ImagePart)[]) => {
    // Looks at what was sent last, not at the history, so it also holds for the message that
    // carries the images.
    const needsReply = model.compat?.replyAfterResults && sent.at(-1)?.role === "tool";
    if (needsReply) sent.push({ role: "assistant", content: "I have the results." });
    sent.push(userMessage(parts));
  };
  // A tool's message holds only text: its images follow the last result, before what the user says there.
  const images: ImagePart[] = [];
  // The splice empties the list, so no image is sent twice.
  const takeImages = (): (TextPart | ImagePart)[] =>
    images.length > 0 ? [{ type: "text", text: "The images of the results above:" }, ...images.splice(0)] : [];
  for (const [index, message] of messages.entries()) {
    // Waiting images join the user's own message here and need no message of their own.
    if (message.role === "user") addUser([...takeImages(), ...message.content]);
    if (message.role === "assistant") sent.push(assistantMessage(message.content, model));
    if (message.role !== "toolResult") continue;
    sent.push({
      role: "tool",
      tool_call_id: message.toolCallId,
      content: textOf(message.content) || "(see the image)",
    });
    images.push(...message.content.filter((part) => part.type === "image"));
    // Images wait while further results follow, because a user message between them would part the
    // results from their calls. The end of the history counts like a coming reply. With images in
    // two results in a row, both go out after the second.
    if (images.length > 0 && (messages[index + 1]?.role ?? "assistant") === "assistant") addUser(takeImages());
  }
  return sent;
}

/** Most providers cache by themselves; a router needs marks for the models that do not. */
function withCacheMarks(messages: ChatCompletionMessageParam[], { model, options }: WireRequest): object[] {
  if (!needsCacheMarks(model)) return messages;
  return messages.map((message, index) => {
    // A reply that holds only calls has null or empty content, so there is no part to carry a
    // mark.
    if (!message.content) return message;
    const parts: object[] =
      typeof message.content === "string" ? [{ type: "text", text: message.content }] : message.content;
    // The mark on the system message covers the part that stays the same; the one on the last
    // message moves on with each request.
    const isMarked = message.role === "system" || index === messages.length - 1;
    // Unmarked text becomes parts as well, so a message keeps its form when the mark has moved
    // past it.
    return { ...message, content: isMarked ? markLast(parts, cacheMark(options)) : parts };
  });
}

const text = maybe(Type.String());
const count = maybe(Type.Number());

/**
 * The cost may be of any type, so that an odd one does not make the whole event fail the check;
 * countsOf takes it only if it is a number.
 */
const WireUsage = Type.Object({
  prompt_tokens: count,
  completion_tokens: count,
  total_tokens: count,
  prompt_cache_hit_tokens: count,
  prompt_tokens_details: maybe(Type.Object({ cached_tokens: count, cache_write_tokens: count })),
  completion_tokens_details: maybe(Type.Object({ reasoning_tokens: count })),
  cost: Type.Optional(Type.Unknown()),
});

/**
 * Arguments come as pieces of JSON text or as a finished object, which readCall turns into text.
 */
const CallPiece = Type.Object({
  index: count,
  id: text,
  function: maybe(Type.Object({ name: text, arguments: maybe(Type.Union([Type.String(), Type.Object({})])) })),
  extra_content: maybe(Type.Object({ google: maybe(Type.Object({ thought_signature: text })) })),
});

const ContentPiece = Type.Object({ text, thinking: maybe(Type.Array(Type.Object({ text }))) });

/**
 * The check removes nothing from an event, so fields not named here stay on the record and go back
 * with it.
 */
const ThinkingRecord = Type.Object({ type: text, index: count, text, summary: text, signature: text });

const Delta = Type.Object({
  content: maybe(Type.Union([Type.String(), Type.Array(ContentPiece)])),
  refusal: text,
  reasoning_content: text,
  reasoning: text,
  reasoning_details: maybe(Type.Array(ThinkingRecord)),
  tool_calls: maybe(Type.Array(CallPiece)),
});

/**
 * An event is taken whole or not at all: one named field of a wrong type makes `read` return false
 * before the builder gets anything. Additional fields do no harm.
 */
const Chunk = Type.Object({
  model: text,
  choices: maybe(
    Type.Array(
      Type.Object({
        delta: maybe(Delta),
        // Of a reply that is not streamed.
        message: maybe(Delta),
        finish_reason: text,
        usage: maybe(WireUsage),
      }),
    ),
  ),
  usage: maybe(WireUsage),
  // Where Groq tells it.
  x_groq: maybe(Type.Object({ usage: maybe(WireUsage) })),
});

/**
 * Compiled at the first event and then shared by all readers, since compiling costs far more than
 * a check.
 */
let chunkCheck: ReturnType<typeof TypeCompiler.Compile<typeof Chunk>> | undefined;

const REFUSALS = ["content_filter", "sensitive", "error"];
/** The reply broke off, or held a call that the provider itself could not read. */
const BREAKS = /^(insufficient_system_resource|network_error|abort)$|malformed_function_call/i;

/**
 * Takes the events of one reply in their order and hands text, thinking and calls to the builder
 * as they come. It keeps only what later events need: the reason for the end, the thinking records
 * and which call each index means.
 */
class ChunkReader implements WireReader {
  private finish: string | undefined;
  private over = false;
  private readonly records: Static<typeof ThinkingRecord>[] = [];
  /** By the provider's index: its id for the call, and the call's place in the reply. */
  private readonly calls = new Map<number, { id: string; index: number }>();

  constructor(
    private readonly builder: ReplyBuilder,
    private readonly model: Model,
  ) {}

  /**
   * True means that the event was understood, even if it added nothing; false means that its shape
   * did not fit.
   */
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
    // Usage is looked for in three places, and the first that is present counts.
    const usage = event.usage ?? choice?.usage ?? event.x_groq?.usage;
    if (event.model && event.model !== this.model.id) this.builder.set({ responseModel: event.model });
    if (usage) this.builder.set({ usage: priceUsage(countsOf(usage), this.model.cost) });
    // A reply that came in one piece has its content under `message` and is read the same way.
    const delta = choice?.delta ?? choice?.message;
    if (delta) this.readDelta(delta);
    for (const piece of delta?.reasoning_details ?? []) this.readRecord(piece);
    // Comes after the delta and its records, because the last chunk may bring both along with the
    // reason. Signed earlier, the first call could be missing or the records incomplete.
    if (choice?.finish_reason) {
      this.finish = choice.finish_reason;
      this.signFirstCall();
    }
    return true;
  }

  stopReason() {
    // Undefined says that the reply did not end properly: no reason came, or one that means a
    // break.
    if (this.finish === undefined || BREAKS.test(this.finish)) return undefined;
    if (REFUSALS.includes(this.finish)) return "refused";
    // Reasons not named, "tool_calls" among them, count as a normal stop.
    return this.finish === "length" || this.finish === "model_length" ? "length" : "stop";
  }

  isOver(): boolean {
    return this.over;
  }

  private readDelta({ content, refusal, reasoning_content, reasoning, tool_calls }: Static<typeof Delta>): void {
    const think = (delta: string | null | undefined, field: NonNullable<ThinkingPart["field"]>) =>
      this.builder.addThinking(delta ?? "", { field });
    // One of the two fields is read per delta, so a server that sends the same thought under both
    // names does not double it. The field is noted with the thought, for returnedThinking to send
    // it back there.
    if (reasoning_content) think(reasoning_content, "reasoning_content");
    else think(reasoning, "reasoning");
    // A plain string is treated as a list of one piece. Where the content is empty or null, the
    // words of a refusal take its place and become the reply's text.
    for (const piece of Array.isArray(content) ? content : [{ text: content || refusal, thinking: null }]) {
      for (const thought of piece.thinking ?? []) think(thought.text, "content");
      this.builder.addText(piece.text ?? "");
    }
    for (const piece of tool_calls ?? []) this.readCall(piece);
  }

  /** A record's text comes in pieces, and its signature holds only for the whole. */
  private readRecord(piece: Static<typeof ThinkingRecord>): void {
    const last = this.records.at(-1);
    const field = piece.type === "reasoning.summary" ? "summary" : "text";
    // A signature closes a record. Pieces "a" and "b" of one type and index, then one with only a
    // signature, make a single record with the text "ab"; a piece after that begins a new one.
    const goesOn = last && last.type === piece.type && last.index === piece.index && !last.signature;
    // The piece's other fields overwrite those of the record, while its text is appended.
    // Encrypted records are whole in themselves and are not joined.
    if (!goesOn || piece.type === "reasoning.encrypted") this.records.push(piece);
    else Object.assign(last, piece, { [field]: (last[field] ?? "") + (piece[field] ?? "") });
  }

  private signFirstCall(): void {
    const index = this.builder.message.content.findIndex((part) => part.type === "toolCall");
    if (this.records.length === 0 || !signsByRecords(this.model)) return;
    // The records go into the message as the signature of its first call, so they are stored with
    // it and need no field of their own.
    this.builder.changeCall(index, { signature: JSON.stringify(this.records) });
  }

  private readCall(piece: Static<typeof CallPiece>): void {
    const name = piece.function?.name;
    const given = piece.function?.arguments ?? "";
    const args = typeof given === "string" ? given : JSON.stringify(given);
    // A missing index counts as 0, so such pieces share one entry, which holds the latest call.
    let call = this.calls.get(piece.index ?? 0);
    // Some providers give every call the index 0 or none; a name, or a name with a new id, then tells them apart.
    const isAnother = (last: { id: string; index: number }) =>
      piece.id
        ? piece.id !== last.id
        : typeof piece.index !== "number" || (args !== "" && this.builder.hasWholeArguments(last.index));
    // Without a name a piece only continues the current call, whatever its id. Two named pieces at
    // index 0 with the ids "a" and "b" make two calls. Without an id, a numbered piece starts a
    // new call only if it brings arguments and the last call's are already complete.
    if (!call || (name && isAnother(call))) {
      call = { id: piece.id ?? "", index: this.builder.startCall(piece.id ?? "", name ?? "") };
      // Replaces the earlier call under this index, so the nameless pieces that follow add to the
      // new one.
      this.calls.set(piece.index ?? 0, call);
    } else if (name) {
      // The same call named again: the name is set anew, not appended.
      this.builder.changeCall(call.index, { name });
    }
    const signature = piece.extra_content?.google?.thought_signature;
    if (signature) this.builder.changeCall(call.index, { signature });
    this.builder.addArguments(call.index, args);
  }
}

function countsOf(usage: Static<typeof WireUsage>): TokenCounts {
  const cacheRead = usage.prompt_tokens_details?.cached_tokens ?? usage.prompt_cache_hit_tokens ?? 0;
  const cacheWrite = usage.prompt_tokens_details?.cache_write_tokens ?? 0;
  // The prompt count includes what was read from and written to the cache, so both are taken off:
  // 1000 with 800 read and 100 written leaves 100. For the output, 100 prompt, 20 completion and
  // 170 total tokens give 70. Without a prompt count, Infinity makes the difference negative, and
  // the completion count stands.
  return {
    input: Math.max(0, (usage.prompt_tokens ?? 0) - cacheRead - cacheWrite),
    // Some providers bill thinking as output, but count it in the total only.
    output: Math.max(usage.completion_tokens ?? 0, (usage.total_tokens ?? 0) - (usage.prompt_tokens ?? Infinity)),
    cacheRead,
    cacheWrite,
    reasoning: usage.completion_tokens_details?.reasoning_tokens ?? undefined,
    statedCost: typeof usage.cost === "number" ? usage.cost : undefined,
  };
}
