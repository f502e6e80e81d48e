// What real providers refuse in any interface, so that no test passes on a conversation that they would not take.
import type { Conversation, RecordedMessage } from "./script";

/**
 * Checks a conversation, already read into the neutral shape, for faults that do not depend on the
 * interface. `conversationFault` runs the checks in a fixed order and returns the text of the
 * first fault, or undefined if there is none. Sizes are only estimated, from the number of
 * characters.
 */
const CHARACTERS_PER_TOKEN = 4;

export function conversationFault(conversation: Conversation, contextWindow: number | undefined): string | undefined {
  const { messages } = conversation;
  return (
    toolFault(conversation) ??
    pairingFault(messages) ??
    orderFault(messages) ??
    windowFault(conversation, contextWindow)
  );
}

function toolFault({ tools }: Conversation): string | undefined {
  const refused = tools.find(({ parameters }) => {
    const schema = JSON.stringify(parameters);
    // Only the top level is searched for `anyOf` and `oneOf`, while an array type that says
    // nothing else, not even its items, is found at any depth.
    return (
      !("properties" in parameters) || "anyOf" in parameters || "oneOf" in parameters || /{"type":"array"}/.test(schema)
    );
  });
  return refused && `Invalid schema for function '${refused.name}'.`;
}

/**
 * `open` holds calls that still wait for a result, `used` every id so far. Results may come in any
 * order, but another message before the last of them ends the loop, and the ids left open are
 * reported.
 */
function pairingFault(messages: readonly RecordedMessage[]): string | undefined {
  const open = new Set<string | undefined>();
  const used = new Set<string>();
  for (const { role, text, images, toolCalls = [], toolCallId } of messages) {
    if (role === "tool") {
      if (!open.delete(toolCallId)) return `The result for ${toolCallId} follows no such call.`;
      continue;
    }
    if (open.size > 0) break;
    if (text.trim() === "" && !images && toolCalls.length === 0) return `A message of the ${role} is empty.`;
    for (const { id } of toolCalls) {
      if (used.has(id)) return `The id ${id} names two calls.`;
      open.add(id);
      used.add(id);
    }
  }
  return open.size > 0 ? `The call ${[...open].join(", ")} has no result.` : undefined;
}

function orderFault(messages: readonly RecordedMessage[]): string | undefined {
  if (messages[0]?.role !== "user") return "The first message must be the user's.";
  if (messages.at(-1)?.role === "assistant") return "The conversation must not end with a message of the assistant.";
  // Tool results separate their neighbours, so assistant, tool, assistant is accepted, while two
  // user messages in a row are not.
  const repeats = messages.some(({ role }, index) => role !== "tool" && role === messages[index - 1]?.role);
  return repeats ? "Conversation roles must alternate user/assistant/user/assistant/..." : undefined;
}

function windowFault({ system, tools, messages, maxTokens = 0 }: Conversation, window = Infinity): string | undefined {
  const texts = messages.map(({ text, thinking, toolCalls }) => [
    text,
    thinking,
    toolCalls && JSON.stringify(toolCalls),
  ]);
  // Rounded up: 10 characters count as 3 tokens, so with `maxTokens` 98 the sum is 101 and a
  // window of 100 refuses it. Images are not counted.
  const input = Math.ceil([system, JSON.stringify(tools), ...texts.flat()].join("").length / CHARACTERS_PER_TOKEN);
  if (input + maxTokens <= window) return undefined;
  return `Input validation error: \`inputs\` tokens + \`max_new_tokens\` must be <= ${window}. Given: ${input} and ${maxTokens}.`;
}
