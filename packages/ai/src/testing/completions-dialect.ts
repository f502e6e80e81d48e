// The server's side of the OpenAI completions interface.
import type { ChatCompletionCreateParams, ChatCompletionMessageParam } from "openai/resources/chat/completions";
import type { Block, Conversation, Counts, Dialect, RecordedMessage, RecordedRequest, ReplyWriter } from "./script";

/**
 * Translates between the chat completions wire format and the neutral shapes of `./script`. `read`
 * flattens a posted body into a conversation, the fault functions refuse what this interface does
 * not take, and `writer` turns a scripted reply into streamed chunks. The two directions are
 * linked by the map of thoughts: closing a call stores the thinking before it, and a later request
 * that repeats the call must bring the same thinking back.
 */
function textOf(content: ChatCompletionMessageParam["content"]): string {
  if (typeof content === "string") return content;
  return (content ?? []).flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
}

/**
 * Gives a list so that `flatMap` can leave a message out: system and developer messages yield
 * nothing here, because `read` takes the system text separately. Malformed call arguments make
 * `JSON.parse` throw, which the server answers with status 400.
 */
function readMessage(message: ChatCompletionMessageParam & { reasoning_content?: string }): RecordedMessage[] {
  const text = textOf(message.content);
  if (message.role === "tool") return [{ role: "tool", text, toolCallId: message.tool_call_id }];
  if (message.role === "user") {
    const parts = typeof message.content === "string" ? [] : message.content;
    const images = parts.flatMap((part) => {
      // From "data:image/png;base64,AAAA" this takes "image/png" and "AAAA". Other parts, and
      // images given by a web address, fall back to the empty array and are dropped.
      const [, mimeType, data] =
        (part.type === "image_url" && /^data:(.+?);base64,(.*)$/.exec(part.image_url.url)) || [];
      return mimeType && data ? [{ mimeType, data }] : [];
    });
    return [{ role: "user", text, ...(images.length > 0 && { images }) }];
  }
  if (message.role !== "assistant") return [];
  const toolCalls = message.tool_calls?.flatMap((call) =>
    call.type === "function"
      ? [{ id: call.id, name: call.function.name, arguments: JSON.parse(call.function.arguments) }]
      : [],
  );
  const thinking = message.reasoning_content;
  return [{ role: "assistant", text, ...(thinking && { thinking }), ...(toolCalls && { toolCalls }) }];
}

const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`;

const FINISH_REASONS = { stop: "stop", toolUse: "tool_calls", length: "length", refusal: "content_filter" };

export function completionsDialect(): Dialect {
  /** What a model thought before a call, by the model and the call's id. */
  const thoughts = new Map<string, string>();
  return {
    api: "openai-completions",
    read,
    fault: (request) => effortFault(request) ?? thinkingFault(request, thoughts),
    writer(model, counts, request) {
      const plain = writer(model, counts, request);
      let thinking = "";
      return {
        ...plain,
        close(block, index) {
          if (block.kind === "thinking") thinking = block.pieces.join("");
          // Several calls after one thinking block all store that thinking. A call without any
          // stores "", which `thinkingFault` treats as no demand.
          if (block.kind === "call") thoughts.set(`${request.model} ${block.id}`, thinking);
          return plain.close(block, index);
        },
      };
    },
  };
}

function read(body: unknown): Conversation {
  const { model, messages, tools = [], max_tokens, max_completion_tokens } = body as ChatCompletionCreateParams;
  return {
    model,
    system: textOf(messages.find(({ role }) => role === "system" || role === "developer")?.content),
    messages: messages.flatMap(readMessage),
    tools: tools.flatMap((tool) =>
      tool.type === "function" ? [{ description: "", parameters: {}, ...tool.function }] : [],
    ),
    maxTokens: max_completion_tokens ?? max_tokens ?? undefined,
  };
}

/**
 * A missing effort is refused like any value but "none". The pattern takes gpt-5.6 and gpt-6.2 but
 * not gpt-5.5, and a request without tools passes.
 */
function effortFault({ model, tools, body }: RecordedRequest): string | undefined {
  if (!/^gpt-(5\.6|[6-9])/.test(model) || tools.length === 0 || body["reasoning_effort"] === "none") return undefined;
  return `Function tools with reasoning_effort are not supported for ${model} in /v1/chat/completions. Use /v1/responses.`;
}

/**
 * Where nothing or "" is stored for a call, `||` compares the message's thinking with itself, so
 * it passes. With "Let me see." stored, a message that lacks it or changes it is refused.
 */
function thinkingFault({ model, messages }: RecordedRequest, thoughts: Map<string, string>): string | undefined {
  const lacks = ({ toolCalls = [], thinking }: RecordedMessage) =>
    toolCalls.some(({ id }) => (thoughts.get(`${model} ${id}`) || thinking) !== thinking);
  return messages.some(lacks)
    ? "The `reasoning_content` in the thinking mode must be passed back to the API."
    : undefined;
}

function writer(model: string, counts: Counts, { body }: RecordedRequest): ReplyWriter {
  const head = { id: "chatcmpl-scripted", object: "chat.completion.chunk", created: 0, model };
  const chunk = (delta: object, finish_reason: string | null = null) =>
    event({ ...head, choices: [{ index: 0, delta, finish_reason }] });
  const prompt_tokens = counts.input + counts.cacheRead + counts.cacheWrite;
  const usage = {
    prompt_tokens,
    completion_tokens: counts.output,
    total_tokens: prompt_tokens + counts.output,
    prompt_tokens_details: { cached_tokens: counts.cacheRead, cache_write_tokens: counts.cacheWrite },
    cost: counts.cost,
  };
  // Counts calls alone, unlike the block index: after a thinking and a text block, the first call
  // is block 2 but has index 0 here. Pieces use the latest number, so a call must get all its
  // pieces before the next one opens.
  let call = -1;
  const openCall = ({ id, name }: Block) =>
    chunk({ tool_calls: [{ index: ++call, id, type: "function", function: { name, arguments: "" } }] });
  return {
    start: () => chunk({ role: "assistant", content: "" }),
    open: (block) => (block.kind === "call" ? openCall(block) : ""),
    piece({ kind }, _index, piece) {
      if (kind === "call") return chunk({ tool_calls: [{ index: call, function: { arguments: piece } }] });
      return chunk(kind === "text" ? { content: piece } : { reasoning_content: piece });
    },
    close: () => "",
    // The order matters to clients: the finish reason, then the usage in a chunk without choices
    // if the request had `stream_options`, then the closing mark.
    end: (stop) =>
      [
        chunk({}, FINISH_REASONS[stop]),
        body["stream_options"] ? event({ ...head, choices: [], usage }) : "",
        "data: [DONE]\n\n",
      ].join(""),
    error: (message) => event({ error: { type: "server_error", message } }),
    wrongShape: () => event({ ...head, choices: [{ index: 0, delta: { content: 42 } }] }),
  };
}
