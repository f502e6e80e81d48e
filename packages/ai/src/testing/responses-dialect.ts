// The server's side of the OpenAI responses interface. It stores nothing between requests.
import { randomBytes } from "node:crypto";
import type {
  ResponseCreateParams,
  ResponseFunctionCallOutputItem,
  ResponseInputContent,
  ResponseInputItem,
  ResponseOutputItem,
  ResponseOutputMessage,
} from "openai/resources/responses/responses";
import type { Block, Counts, Dialect, RecordedMessage, RecordedRequest, ReplyWriter } from "./script";

type Content = string | (ResponseInputContent | ResponseFunctionCallOutputItem | ResponseOutputMessage["content"][0])[];

export const responsesDialect: Dialect = {
  api: "openai-responses",
  read(body) {
    const { model = "", instructions, tools = [], max_output_tokens } = body as ResponseCreateParams;
    return {
      model,
      system: instructions ?? "",
      messages: readItems(itemsOf(body)),
      tools: tools.flatMap((tool) =>
        tool.type === "function"
          ? [{ name: tool.name, description: tool.description ?? "", parameters: tool.parameters ?? {} }]
          : [],
      ),
      maxTokens: max_output_tokens ?? undefined,
    };
  },
  // The reasoning items are checked once the options have passed; the first fault found is the one
  // reported.
  fault: (request) => optionFault(request) ?? reasoningFault(request),
  writer,
};

function itemsOf(body: unknown): ResponseInputItem[] {
  const { input = [] } = body as ResponseCreateParams;
  return typeof input === "string" ? [{ role: "user", content: input }] : input;
}

function readParts(content: Content): Pick<RecordedMessage, "text" | "images"> {
  if (typeof content === "string") return { text: content };
  const images = content.flatMap((part) => {
    // `data:image/png;base64,AAAA` gives "image/png" and "AAAA". Other parts, and images whose URL
    // has another form, fall back to the empty list, leave both names undefined and are skipped.
    const [, mimeType, data] =
      (part.type === "input_image" && /^data:(.+?);base64,(.*)$/.exec(`${part.image_url}`)) || [];
    return mimeType && data ? [{ mimeType, data }] : [];
  });
  // Parts without a `text` field, such as images, add nothing, not even an empty line.
  const text = content.flatMap((part) => ("text" in part ? [part.text] : [])).join("\n");
  return { text, ...(images.length > 0 && { images }) };
}

/** The items of one reply make one message. */
function readItems(items: readonly ResponseInputItem[]): RecordedMessage[] {
  const messages: RecordedMessage[] = [];
  for (const item of items) {
    if (item.type === "function_call_output") {
      messages.push({ role: "tool", ...readParts(item.output), toolCallId: item.call_id });
    } else if ("content" in item && "role" in item && item.role === "user") {
      messages.push({ role: "user", ...readParts(item.content) });
    } else {
      // An assistant message at the end of the list is taken off, extended and put back.
      // Reasoning, text and a call in a row thus become one message, while a tool result or user
      // message between them makes the next item start a new one.
      const reply = messages.at(-1)?.role === "assistant" ? messages.pop() : undefined;
      messages.push(withItem(reply ?? { role: "assistant", text: "" }, item));
    }
  }
  return messages;
}

/**
 * Returns a copy with the item's content added. Summaries and texts are appended without a
 * separator, and an item of an unknown kind leaves the reply as it was. Call arguments that aren't
 * valid JSON make this throw.
 */
function withItem(reply: RecordedMessage, item: ResponseInputItem): RecordedMessage {
  if (item.type === "reasoning")
    return { ...reply, thinking: (reply.thinking ?? "") + item.summary.map(({ text }) => text).join("") };
  if (item.type === "function_call") {
    const call = { id: item.call_id, name: item.name, arguments: JSON.parse(item.arguments) };
    return { ...reply, toolCalls: [...(reply.toolCalls ?? []), call] };
  }
  return "content" in item && "role" in item ? { ...reply, text: reply.text + readParts(item.content).text } : reply;
}

function optionFault({ model, body, maxTokens = Infinity }: RecordedRequest): string | undefined {
  const { tools = [], reasoning } = body as ResponseCreateParams;
  // Without a limit the default of Infinity passes; 16 is accepted and 15 refused.
  if (maxTokens < 16) return "Invalid 'max_output_tokens': integer below minimum value.";
  if (tools.some((tool) => tool.type === "function" && !tool.name))
    return "Missing required parameter: 'tools[].name'.";
  // `gpt-6.1-sol` and `gpt-6-astra` match, plain `gpt-6` doesn't. An absent effort becomes the
  // text "undefined", which is in neither list, so it passes.
  const lacking = /^gpt-6(\.\d+-sol|.*-astra)/.test(model) ? ["none", "minimal"] : [];
  return lacking.includes(`${reasoning?.effort}`)
    ? `Unsupported value: '${reasoning?.effort}' is not supported with the '${model}' model.`
    : undefined;
}

/**
 * The same model and id always give the same seal, so `reasoningFault` can compute it again and
 * compare without anything being remembered between requests.
 */
const seal = (model: string, id: string) => Buffer.from(`${model} ${id}`).toString("base64");

function reasoningFault({ model, body }: RecordedRequest): string | undefined {
  const items = itemsOf(body);
  for (const [index, item] of items.entries()) {
    if (item.type !== "reasoning") continue;
    if (!item.encrypted_content)
      return `Item with id '${item.id}' not found. Items are not persisted when \`store\` is set to false.`;
    // The model is part of the seal, so an item sealed for one model is refused when it is sent to
    // another.
    if (item.encrypted_content !== seal(model, item.id))
      return `The encrypted content for item ${item.id} could not be verified.`;
    // Further reasoning items are skipped in the search: two of them before a function call both
    // pass, but one followed by a user message, or by nothing, is a fault.
    const next = items.slice(index + 1).find(({ type }) => type !== "reasoning");
    if (!(next?.type === "function_call" || (next && "role" in next && next.role === "assistant")))
      return `Item '${item.id}' of type 'reasoning' was provided without its required following item.`;
  }
  return undefined;
}

/**
 * Undefined marks a stop that counts as completed; a text is the reason given for an incomplete
 * response.
 */
const INCOMPLETE = { stop: undefined, toolUse: undefined, length: "max_output_tokens", refusal: "content_filter" };

/**
 * One writer serves one reply. Its key, finished items and event number are shared by the methods
 * below, so they must be called in the order in which their results are sent.
 */
function writer(model: string, counts: Counts, request: RecordedRequest): ReplyWriter {
  const { include } = request.body as ResponseCreateParams;
  const key = randomBytes(8).toString("hex");
  const output: ResponseOutputItem[] = [];
  let sequence_number = 0;
  // Building an event uses up a number. The data is serialized at once, so `output` appears as it
  // stands at that moment: empty in the first event, filled in the last.
  const event = (type: string, data: object) =>
    `event: ${type}\ndata: ${JSON.stringify({ type, sequence_number: sequence_number++, ...data })}\n\n`;
  const response = (status: string, fields = {}) => ({
    response: { id: `resp_${key}`, object: "response", model, status, error: null, output, ...fields },
  });
  // Ids follow from the key and the index, so the events of one block agree without the id being
  // stored.
  const place = (index: number) => ({ item_id: `item_${key}${index}`, output_index: index });

  // A block is described twice: empty and in progress when it opens, then with all its pieces
  // joined when it closes.
  function item({ kind, id: call_id, name, pieces }: Block, index: number, isDone: boolean): ResponseOutputItem {
    const id = place(index).item_id;
    const text = isDone ? pieces.join("") : "";
    const status = isDone ? "completed" : "in_progress";
    if (kind === "call") return { type: "function_call", id, call_id, name, arguments: text, status };
    if (kind === "text") {
      const content = isDone ? [{ type: "output_text" as const, text, annotations: [] }] : [];
      return { type: "message", id, role: "assistant", phase: "final_answer", content, status };
    }
    // The seal is given when the request asked for it in `include`. Without it, sending the item
    // back later fails in `reasoningFault`. It uses the requested model, not the name the script
    // gives the reply, because later requests are checked against their own model.
    const isSealed = isDone && include?.includes("reasoning.encrypted_content");
    const summary = isDone ? [{ type: "summary_text" as const, text }] : [];
    return { type: "reasoning", id, summary, ...(isSealed && { encrypted_content: seal(request.model, id) }) };
  }

  // Cached tokens are part of the input here: 10 input, 5 read, 2 written and 3 output give 17
  // input tokens and 20 in total.
  const input_tokens = counts.input + counts.cacheRead + counts.cacheWrite;
  const usage = {
    input_tokens,
    input_tokens_details: { cached_tokens: counts.cacheRead, cache_write_tokens: counts.cacheWrite },
    output_tokens: counts.output,
    output_tokens_details: { reasoning_tokens: 0 },
    total_tokens: input_tokens + counts.output,
  };
  return {
    start: () => event("response.created", response("in_progress")),
    open(block, index) {
      const added = event("response.output_item.added", { output_index: index, item: item(block, index, false) });
      // A call has no inner part to announce; its arguments stream straight into the item.
      if (block.kind === "call") return added;
      const [type, fields] =
        block.kind === "text"
          ? ["content_part", { content_index: 0, part: { type: "output_text", text: "", annotations: [] } }]
          : ["reasoning_summary_part", { summary_index: 0, part: { type: "summary_text", text: "" } }];
      return added + event(`response.${type}.added`, { ...place(index), ...fields });
    },
    piece({ kind }, index, delta) {
      const fields = { ...place(index), delta };
      if (kind === "call") return event("response.function_call_arguments.delta", fields);
      if (kind === "text") return event("response.output_text.delta", { ...fields, content_index: 0 });
      return event("response.reasoning_summary_text.delta", { ...fields, summary_index: 0 });
    },
    close(block, index) {
      // The finished item is kept for the final event, so blocks must close in index order for the
      // list to match each `output_index`.
      output.push(item(block, index, true));
      return event("response.output_item.done", { output_index: index, item: output.at(-1) });
    },
    end(stop) {
      // "length" ends as `response.incomplete` with the reason "max_output_tokens"; "stop" and
      // "toolUse" end as `response.completed` with null details.
      const reason = INCOMPLETE[stop];
      const status = reason ? "incomplete" : "completed";
      return event(`response.${status}`, response(status, { usage, incomplete_details: reason ? { reason } : null }));
    },
    error: (message) => event("response.failed", response("failed", { error: { code: "server_error", message } })),
    // The event is valid JSON of a known type, but its delta is a number where text belongs.
    wrongShape: () => event("response.output_text.delta", { ...place(0), delta: 42 }),
  };
}
