// One request for a reply. Whatever goes wrong ends as a reply too, with what had arrived and a sentence.
import { errorMessage, isRecord, rejectOnAbort } from "@tolvan-ai/base";
import { failureKind, presentable, RequestError } from "../failure";
import type { AssistantMessage, AssistantMessageEvent, Message } from "../messages";
import { fitThinkingLevel } from "../thinking";
import type { Model, ModelContext, ReplyStream, RequestOptions } from "../types";
import { emptyUsage } from "../usage";
import { repairHistory } from "./history";
import { type Endpoint, errorWords, exchange, secretsOf } from "./http";
import { jsonOrText } from "./json-or-text";
import { wireFor } from "./load-wire";
import { ReplyBuilder } from "./reply-builder";
import { ServerEvents } from "./server-events";
import type { WireReader } from "./wire";

export interface ReplyRequest {
  model: Model;
  context: ModelContext;
  options: RequestOptions;
  endpoint(): Promise<Endpoint>;
}

const ATTRIBUTION = { "http-referer": "https://tolvan.invalid", "x-title": "Tolvan" };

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
  try {
    endpoint = await rejectOnAbort(options.signal, request.endpoint);
    endpoint = { ...endpoint, headers: { ...endpoint.headers, ...model.headers } };
    await receive(request, endpoint, builder);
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
  return {
    stopReason: "error",
    errorMessage: presentable(errorMessage(error), endpoint ? secretsOf(endpoint) : []),
    diagnostics: [error instanceof RequestError ? error.failure : { kind: "permanent" }],
  };
}

async function receive(
  { model, context, options }: ReplyRequest,
  endpoint: Endpoint,
  builder: ReplyBuilder,
): Promise<void> {
  const wire = await wireFor(model.api);
  const messages = repairHistory(context.messages, model, options.blockImages ?? false);
  const level = builder.message.thinkingLevel ?? "off";
  const reader = wire.reader(builder, model);
  const events = new ServerEvents();
  const onText = (text: string) => {
    for (const data of events.read(text)) readEvent(data, reader, endpoint.name);
    return reader.isOver();
  };
  const contentType = await exchange({
    endpoint,
    path: wire.path,
    headers: {
      ...wire.headers(endpoint.apiKey),
      ...(options.attribution && model.compat?.["attribution"] ? ATTRIBUTION : {}),
    },
    body: wire.body({ ...context, model, messages, level, options }),
    options,
    onText,
  });

  const stop = reader.stopReason();
  if (stop === "refused") throw new Error(`${endpoint.name} refused to finish the reply.`);
  if (stop === undefined && !contentType.includes("text/event-stream")) {
    throw new Error(`${endpoint.name} did not answer with a stream of events: check its address and interface.`);
  }
  if (stop === undefined)
    throw new RequestError(`The reply of ${endpoint.name} broke off before its end.`, { kind: "transient" });
  builder.endBlocks();
  const hasCalls = builder.message.content.some((part) => part.type === "toolCall");
  builder.set({ stopReason: stop === "stop" && hasCalls ? "toolUse" : stop });
}

function readEvent(data: string, reader: WireReader, name: string): void {
  // One interface ends with a bare word.
  const event = jsonOrText(data);
  const error = isRecord(event) ? event["error"] : undefined;
  if (error) {
    const code = isRecord(error) ? error["code"] : undefined;
    const kind = failureKind(data, typeof code === "number" ? code : undefined);
    throw new RequestError(`${name} reported an error: ${errorWords(error) || "no reason was given."}`, { kind });
  }
  if (!reader.read(event))
    throw new RequestError(`${name} sent a reply that could not be understood.`, { kind: "permanent" });
}
