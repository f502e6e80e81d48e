// One request for a reply. Whatever goes wrong ends as a reply too, with what had arrived and a sentence.
import { inEnglish, isRecord, MAKER, rejectOnAbort, sentencesOf, UserError } from "@tolvan-ai/base";
import { type Failure, failureKind, presentableSentences, RequestError } from "../failure";
import type { AssistantMessage, AssistantMessageEvent, Message } from "../messages";
import { errorWords } from "../provider-errors";
import { fitThinkingLevel } from "../thinking";
import type { Model, ModelContext, ReplyStream, RequestOptions } from "../types";
import { emptyUsage } from "../usage";
import { repairHistory } from "./history";
import { type Endpoint, exchange, secretsOf } from "./http";
import { jsonOrText } from "./json-or-text";
import { wireFor } from "./load-wire";
import { giveUpEndless, ReplyBuilder } from "./reply-builder";
import { ServerEvents } from "./server-events";
import type { Wire, WireReader, WireRequest } from "./wire";

export interface ReplyRequest {
  model: Model;
  context: ModelContext;
  options: RequestOptions;
  endpoint(): Promise<Endpoint>;
  /** After a refusal of the key: whether `endpoint` may now give another. */
  renewKey(): boolean;
}

const ATTRIBUTION = { "http-referer": MAKER.site?.en ?? "https://tolvan.invalid", "x-title": "Tolvan" };

export function streamReply(request: ReplyRequest): ReplyStream {
  let waiting: AssistantMessageEvent[] = [];
  let isOver = false;
  let wake = () => {};
  const result = requestReply(request, (event) => {
    waiting.push(event);
    wake();
  }).finally(() => {
    isOver = true;
    wake();
  });
  return {
    result: () => result,
    async *[Symbol.asyncIterator]() {
      while (waiting.length > 0 || !isOver) {
        if (waiting.length === 0)
          await new Promise<void>((resolve) => {
            wake = resolve;
          });
        const events = waiting;
        waiting = [];
        for (const event of events) yield event;
      }
    },
  };
}

export async function requestReply(
  request: ReplyRequest,
  onEvent?: (event: AssistantMessageEvent) => void,
): Promise<AssistantMessage> {
  const { model, context, options } = request;
  const isIdTaken = (id: string) => options.isToolCallIdTaken?.(id) || usesCallId(context.messages, id);
  const builder = new ReplyBuilder(emptyReply(model, options), { isIdTaken, onEvent });
  let endpoint: Endpoint | undefined;
  const attempt = async () => {
    const found = await rejectOnAbort(options.signal, request.endpoint);
    endpoint = { ...found, headers: { ...found.headers, ...model.headers } };
    await receive(request, endpoint, builder);
  };
  try {
    await attempt().catch((error) => {
      const isRefused = error instanceof RequestError && error.failure.status === 401;
      if (!isRefused || !request.renewKey()) throw error;
      return attempt();
    });
  } catch (error) {
    builder.endProse();
    builder.set(
      options.signal?.aborted
        ? { stopReason: "aborted", errorMessage: "The request was stopped." }
        : failed(error, endpoint),
    );
  }
  return { ...builder.message, durationMs: Date.now() - builder.message.timestamp };
}

function usesCallId(messages: readonly Message[], id: string): boolean {
  return messages.some(
    (message) =>
      message.role === "assistant" && message.content.some((part) => part.type === "toolCall" && part.id === id),
  );
}

function emptyReply(model: Model, options: RequestOptions): AssistantMessage {
  return {
    role: "assistant",
    content: [],
    api: model.api,
    provider: model.provider,
    model: model.id,
    thinkingLevel: fitThinkingLevel(model, options.thinkingLevel ?? "off"),
    usage: emptyUsage(),
    stopReason: "stop",
    timestamp: Date.now(),
  };
}

function failed(error: unknown, endpoint: Endpoint | undefined): Partial<AssistantMessage> {
  const sentences = presentableSentences(sentencesOf(error), endpoint ? secretsOf(endpoint) : []);
  const failure: Failure = error instanceof RequestError ? error.failure : { kind: "permanent" };
  return { stopReason: "error", errorMessage: inEnglish(sentences), diagnostics: [{ ...failure, sentences }] };
}

async function receive(
  { model, context, options }: ReplyRequest,
  endpoint: Endpoint,
  builder: ReplyBuilder,
): Promise<void> {
  const wire = await wireFor(model.api);
  const request: WireRequest = {
    ...context,
    model: { ...model, baseUrl: endpoint.address },
    messages: repairHistory(context.messages, model, options.blockImages ?? false),
    level: builder.message.thinkingLevel ?? "off",
    options,
  };
  await sendAmended(wire, request, { endpoint, builder, mostAmendments: 3 });
}

/** How providers refuse a request for what it holds. */
const REFUSALS = [400, 404, 422];

async function sendAmended(
  wire: Wire,
  request: WireRequest,
  { endpoint, builder, mostAmendments }: { endpoint: Endpoint; builder: ReplyBuilder; mostAmendments: number },
): Promise<void> {
  try {
    await send(wire, request, endpoint, builder);
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    const canAmend = mostAmendments > 0 && REFUSALS.includes(error.failure.status ?? 0);
    const amended = canAmend && (wire.amend?.(request, error.message) ?? withoutImages(request, error.message));
    if (!amended) throw withAdvice(error);
    await sendAmended(wire, amended, { endpoint, builder, mostAmendments: mostAmendments - 1 });
  }
}

/**
 * An image that the provider cannot read, or more images than it takes, would else make it refuse every later message
 * too. The newest, which the model is mostly asked about, go only when they are refused without the others.
 */
function withoutImages(request: WireRequest, words: string): WireRequest | undefined {
  const shown = request.messages.filter(({ content }) => content.some(({ type }) => type === "image"));
  if (shown.length === 0 || !/\bimage/i.test(words)) return undefined;
  const newest = shown.length > 1 ? shown.at(-1) : undefined;
  // Always the same, so that the next request begins like this one.
  const note = {
    type: "text",
    text: "[An image was left out: the provider could not read it or one beside it.]",
  } as const;
  const messages = request.messages.map((message) =>
    message.role === "assistant" || message === newest
      ? message
      : { ...message, content: message.content.map((part) => (part.type === "image" ? note : part)) },
  );
  return { ...request, messages };
}

const MODEL_IS_GONE =
  /\bmodel\b.*(not (be )?found|not exist|no longer|decommissioned|retired)|(unknown|invalid) model/i;

function withAdvice(error: RequestError): RequestError {
  const { message, failure, sentences } = error;
  const isGone =
    failure.status === 404 ? /\bmodels?\b/i.test(message) : failure.status === 400 && MODEL_IS_GONE.test(message);
  return isGone ? new RequestError([...sentences, { key: "failure.modelGone" }], failure) : error;
}

/** Of all that a provider sends for one reply; and, on top, for each token, which may come in an event of its own. */
const MAX_LENGTH = 32_000_000;
const MAX_EVENT_LENGTH = 500;
/** A reply that is not streamed is silent for as long as the model thinks and writes. */
const WHOLE_REPLY_MS = 1_800_000;

async function send(wire: Wire, request: WireRequest, endpoint: Endpoint, builder: ReplyBuilder): Promise<void> {
  const { model, options } = request;
  const { body, headers, notes } = wire.encode(request);
  const isStreamed = !("stream" in body && body.stream === false);
  const reader = wire.reader(builder, model);
  builder.set({ ...notes });
  const events = new ServerEvents();
  let beforeEvents = "";
  let hasEvents = false;
  let room = MAX_LENGTH + model.maxTokens * MAX_EVENT_LENGTH;
  const onText = (text: string) => {
    room -= text.length;
    if (room < 0) giveUpEndless();
    const found = events.read(text);
    hasEvents ||= found.length > 0;
    if (!hasEvents) beforeEvents += text;
    for (const data of found) readEvent(data, reader, endpoint.name);
    return reader.isOver();
  };
  const contentType = await exchange({
    endpoint,
    path: wire.path,
    headers: {
      ...wire.headers(endpoint.apiKey),
      ...headers,
      ...(options.attribution && model.compat?.attribution ? ATTRIBUTION : {}),
    },
    body,
    options: isStreamed || options.idleTimeoutMs === 0 ? options : { ...options, idleTimeoutMs: WHOLE_REPLY_MS },
    onText,
  });
  if (!reader.isOver()) for (const data of events.end()) readEvent(data, reader, endpoint.name);
  // Some endpoints do not stream, and tell a failure with the status of a success.
  if (!hasEvents && isRecord(jsonOrText(beforeEvents))) readEvent(beforeEvents, reader, endpoint.name);

  const stop = reader.stopReason();
  if (stop === "refused") {
    const { explanation: reason } = reader;
    const key = reason ? "failure.refusedFor" : "failure.refused";
    throw new UserError({ key, values: { name: endpoint.name, reason } });
  }
  if (stop === undefined && !contentType.includes("text/event-stream")) {
    throw new UserError({ key: "failure.notEvents", values: { name: endpoint.name } });
  }
  if (stop === undefined)
    throw new RequestError([{ key: "failure.brokeOff", values: { name: endpoint.name } }], { kind: "transient" });
  builder.endBlocks();
  const hasCalls = builder.message.content.some((part) => part.type === "toolCall");
  builder.set({ stopReason: stop === "stop" && hasCalls ? "toolUse" : stop });
}

function errorIn(event: Record<string, unknown>): unknown {
  const { type, error, response } = event;
  if (type === "response.failed") return (isRecord(response) && response["error"]) || {};
  return type === "error" ? (error ?? event) : error;
}

function readEvent(data: string, reader: WireReader, name: string): void {
  // One interface ends with a bare word.
  const event = jsonOrText(data);
  const error = isRecord(event) && errorIn(event);
  if (error) {
    const code = isRecord(error) ? error["code"] : undefined;
    const kind = failureKind(JSON.stringify(error), typeof code === "number" ? code : undefined);
    const words = errorWords(error);
    const key = words ? "failure.reported" : "failure.reportedNothing";
    throw new RequestError([{ key, values: { name, words } }], { kind });
  }
  if (!reader.read(event)) throw notUnderstood(name);
}

function notUnderstood(name: string): RequestError {
  return new RequestError([{ key: "failure.notUnderstood", values: { name } }], { kind: "permanent" });
}
