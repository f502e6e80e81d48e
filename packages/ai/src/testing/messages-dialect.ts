// The server's side of the Anthropic messages interface.
import type { MessageCreateParams, MessageParam, ToolResultBlockParam } from "@anthropic-ai/sdk/resources/messages";
import type { Block, Dialect, RecordedMessage, RecordedRequest } from "./script";
import { bindingFault, signer } from "./signatures";

/**
 * Translates between the Anthropic messages format and the neutral shapes of `./script`. `read`
 * splits the posted messages into recorded ones, `fault` inspects the raw body for what this
 * interface refuses, and `writer` produces the named events of a streamed reply. Thinking is
 * signed as its block closes, and `bindingFault` has the last word on later requests. The dialect
 * keeps no state of its own, so one constant serves all servers.
 */
type Content = MessageParam["content"] | ToolResultBlockParam["content"];

/**
 * Missing content gives the text "", which is how a request without a system prompt is read.
 * Images given by anything but base64 data are left out.
 */
function readParts(content: Content): Pick<RecordedMessage, "text" | "images"> {
  if (typeof content !== "object") return { text: content ?? "" };
  const text = content.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
  const images = content.flatMap((part) =>
    part.type === "image" && part.source.type === "base64"
      ? [{ mimeType: part.source.media_type, data: part.source.data }]
      : [],
  );
  return { text, ...(images.length > 0 && { images }) };
}

function readMessage({ role, content }: MessageParam): RecordedMessage[] {
  const blocks = typeof content === "string" ? [] : content;
  if (role === "assistant") {
    const thinking = blocks.map((block) => (block.type === "thinking" ? block.thinking : "")).join("");
    const toolCalls = blocks.flatMap((block) =>
      block.type === "tool_use" ? [{ id: block.id, name: block.name, arguments: block.input }] : [],
    );
    return [{ role, ...readParts(content), ...(thinking && { thinking }), ...(toolCalls.length > 0 && { toolCalls }) }];
  }
  const results = blocks.flatMap((block): RecordedMessage[] =>
    block.type === "tool_result" ? [{ role: "tool", ...readParts(block.content), toolCallId: block.tool_use_id }] : [],
  );
  // Results travel inside user messages here but are recorded as messages of their own. A result
  // followed by the text "On" becomes a tool message and a user message; results alone add no user
  // message, which would be refused as empty. Content without blocks still gives a user message.
  const onlyResults = results.length > 0 && results.length === blocks.length;
  return onlyResults ? results : [...results, { role: "user", ...readParts(content) }];
}

const event = (type: string, data: object = {}) => `event: ${type}\ndata: ${JSON.stringify({ type, ...data })}\n\n`;
const delta = (index: number, change: object) => event("content_block_delta", { index, delta: change });

function emptyBlock({ kind, id, name }: Block): object {
  if (kind === "call") return { type: "tool_use", id, name, input: {} };
  return kind === "text" ? { type: "text", text: "" } : { type: "thinking", thinking: "", signature: "" };
}

const STOP_REASONS = { stop: "end_turn", toolUse: "tool_use", length: "max_tokens", refusal: "refusal" };

/** The kinds of thinking that today's models refuse. Any other model takes all. */
const LACKING: [models: RegExp, types: string[]][] = [
  [/^claude-((sonnet|opus)-5-[5-9]|fable|mythos)/, ["enabled", "disabled"]],
  [/^claude-((sonnet|opus|haiku)-5|opus-4-[78])/, ["enabled"]],
  [/^claude-\w+-4-5/, ["adaptive"]],
];

function fault(request: RecordedRequest): string | undefined {
  const { model, messages, thinking, max_tokens } = request.body as unknown as MessageCreateParams;
  // This looks at the messages as posted. After `read` has split the results off, two user
  // messages in a row could look like a tool message and a user message, which `orderFault`
  // accepts.
  if (messages.some(({ role }, index) => role === messages[index - 1]?.role))
    return 'messages: roles must alternate between "user" and "assistant"';
  // The first matching row decides, so the order of the rows matters: claude-sonnet-5-6 matches
  // the first two, and the first refuses "disabled" as well as "enabled".
  if (thinking && LACKING.find(([models]) => models.test(model))?.[1].includes(thinking.type))
    return `"thinking.type.${thinking.type}" is not supported for this model.`;
  // With `max_tokens` 2048 the budget may be 1024 to 2047; with 1024 no budget fits.
  if (thinking?.type === "enabled" && (thinking.budget_tokens < 1024 || thinking.budget_tokens >= max_tokens))
    return "`thinking.budget_tokens` must be at least 1024 and less than `max_tokens`.";
  const blocks = messages.flatMap(({ content }) => (typeof content === "string" ? [] : content));
  if (blocks.some((block) => block.type === "tool_result" && block.is_error && readParts(block.content).images))
    return 'all content must be type "text" if "is_error" is true';
  // Counts the key at any depth of the body. A text that merely mentions it does not count,
  // because its quotes are escaped in JSON.
  if ((JSON.stringify(request.body).match(/"cache_control":/g)?.length ?? 0) > 4)
    return "A maximum of 4 blocks with cache_control may be provided.";
  return bindingFault(request);
}

export const messagesDialect: Dialect = {
  api: "anthropic-messages",
  fault,

  read(body) {
    const { model, system, messages, tools = [], max_tokens } = body as MessageCreateParams;
    return {
      model,
      maxTokens: max_tokens,
      system: readParts(system).text,
      messages: messages.flatMap(readMessage),
      tools: tools.flatMap((tool) =>
        "input_schema" in tool
          ? [{ name: tool.name, description: tool.description ?? "", parameters: tool.input_schema }]
          : [],
      ),
    };
  },

  writer(model, counts, request) {
    const sign = signer(request);
    // The output is 0 at the start of the stream; the real count follows in `message_delta`.
    const usage = {
      input_tokens: counts.input,
      output_tokens: 0,
      cache_read_input_tokens: counts.cacheRead,
      cache_creation_input_tokens: counts.cacheWrite,
    };
    const message = { id: "msg_scripted", type: "message", role: "assistant", model, content: [], usage };
    return {
      start: () => event("message_start", { message }) + event("ping"),
      open: (block, index) => event("content_block_start", { index, content_block: emptyBlock(block) }),
      piece({ kind }, index, piece) {
        if (kind === "call") return delta(index, { type: "input_json_delta", partial_json: piece });
        // The kind names both the event and its field: a text piece goes out as `text_delta` with
        // `text`, a thinking piece as `thinking_delta` with `thinking`.
        return delta(index, { type: `${kind}_delta`, [kind]: piece });
      },
      // The signature covers the whole thinking, so it can only follow the last piece, and it must
      // precede the stop event to belong to the block.
      close: ({ kind, pieces }, index) =>
        (kind === "thinking" ? delta(index, { type: "signature_delta", signature: sign(pieces.join("")) }) : "") +
        event("content_block_stop", { index }),
      end: (stop, explanation) =>
        event("message_delta", {
          delta: {
            stop_reason: STOP_REASONS[stop],
            stop_details: stop === "refusal" ? { type: stop, category: null, explanation } : null,
          },
          usage: { output_tokens: counts.output },
        }) + event("message_stop"),
      error: (text) => event("error", { error: { type: "overloaded_error", message: text } }),
      wrongShape: () => delta(0, { type: "text_delta", text: 42 }),
    };
  },
};
