// Makes any conversation acceptable to a provider: forks, crashes and changes of model leave gaps that it would refuse.
import { createHash } from "node:crypto";
import type { AssistantMessage, ImagePart, Message, TextPart, ToolResultMessage } from "../messages";
import type { Model } from "../types";
import { SOUND_CALL_ID } from "./reply-builder";

type Parts = (TextPart | ImagePart)[];
export type SentMessage =
  | { role: "user"; content: Parts }
  | Pick<AssistantMessage, "role" | "content" | "prefixHash">
  | Pick<ToolResultMessage, "role" | "toolCallId" | "content" | "isError">;

const text = (words: string): TextPart => ({ type: "text", text: words });
const noStart = (): SentMessage => ({ role: "user", content: [text("[The start of this conversation is missing.]")] });
const NO_RESULT = { content: [text("The call was interrupted and has no result.")], isError: true };

/** The same messages always give the same result, which a provider's prompt cache depends on. */
export function repairHistory(messages: readonly Message[], model: Model, blockImages: boolean): SentMessage[] {
  const imageNote = imageNoteFor(model, blockImages);
  const usable = (parts: Parts) =>
    parts.flatMap((part): Parts => {
      if (part.type === "image") return [imageNote ?? part];
      return part.text.trim() === "" ? [] : [part];
    });
  const sentId = callIds(model);

  const firstThinker = messages.findLastIndex(
    (message) => message.role === "assistant" && message.stopReason !== "error" && message.earlierThinkingRefused,
  );

  const repaired = messages.flatMap((message, index): SentMessage[] => {
    if (message.role === "user") {
      const content = usable(typeof message.content === "string" ? [text(message.content)] : message.content);
      return content.length > 0 ? [{ role: "user", content }] : [];
    }
    if (message.role !== "assistant") return [];
    const results: SentMessage[] = [];
    const given = resultsOf(messages, index);
    const content = usableReply(message, model).map((part) => {
      if (part.type !== "toolCall") return part;
      const id = sentId(part.id);
      const result = given.get(part.id) ?? NO_RESULT;
      const parts = usable(result.content);
      const shown = parts.length > 0 ? parts : [text("(no output)")];
      results.push({ role: "toolResult", toolCallId: id, content: shown, isError: result.isError });
      return { ...part, id };
    });
    if (content.length === 0) return [];
    const reply = {
      role: "assistant",
      content,
      ...(message.prefixHash && { prefixHash: message.prefixHash }),
    } as const;
    return [index < firstThinker ? withoutThinking(reply) : reply, ...results];
  });
  // Damage to a session file may have taken the message that began it.
  return alternating(repaired[0]?.role === "assistant" ? [noStart(), ...repaired] : repaired);
}

export function withoutThinking(message: SentMessage): SentMessage {
  if (message.role !== "assistant") return message;
  return { role: "assistant", content: message.content.filter((part) => part.type !== "thinking") };
}

/** Joins neighbours of one role: a failed request or a compaction leaves them, and many chat templates refuse them. */
function alternating(messages: readonly SentMessage[]): SentMessage[] {
  const joined: SentMessage[] = [];
  for (const message of messages) {
    const last = joined.at(-1);
    if (last?.role === "user" && message.role === "user") last.content.push(...message.content);
    else if (last?.role === "assistant" && message.role === "assistant")
      last.content.push(...message.content.filter((part) => part.type !== "thinking"));
    else joined.push(message);
  }
  return joined;
}

function imageNoteFor(model: Model, blockImages: boolean): TextPart | undefined {
  if (blockImages) return text("[An image was left out: sending images is turned off.]");
  return model.input.includes("image") ? undefined : text("[An image was left out: this model does not read images.]");
}

/** Empty for a reply that failed or said nothing. Thinking and signatures are of use only to the model that made them. */
function usableReply(reply: AssistantMessage, model: Model): AssistantMessage["content"] {
  if (reply.stopReason === "error") return [];
  const isOwn = reply.provider === model.provider && reply.model === model.id && reply.api === model.api;
  const parts = reply.content.flatMap((part): AssistantMessage["content"] => {
    if (part.type === "text") return part.text.trim() === "" ? [] : [part];
    if (part.type === "thinking") return isOwn ? [part] : [];
    const { signature, ...call } = part;
    const name = call.name.replace(/[^\w-]/g, "_").slice(0, 64) || "unnamed";
    return [{ ...call, name, ...(isOwn && signature ? { signature } : {}) }];
  });
  // Thinking that led to nothing, as in a stopped reply, is refused.
  return parts.slice(0, parts.findLastIndex((part) => part.type !== "thinking") + 1);
}

/** By their calls' ids. A result counts up to the next reply, also when other messages came between. */
function resultsOf(messages: readonly Message[], replyIndex: number): ReadonlyMap<string, ToolResultMessage> {
  const results = new Map<string, ToolResultMessage>();
  for (let index = replyIndex + 1; index < messages.length; index++) {
    const message = messages[index];
    if (message?.role === "assistant") break;
    if (message?.role === "toolResult" && !results.has(message.toolCallId)) results.set(message.toolCallId, message);
  }
  return results;
}

/** Imported sessions may hold repeated or odd ids, and one provider takes only nine letters and digits. */
function callIds(model: Model): (id: string) => string {
  const used = new Set<string>();
  /** For each given id the last that was sent for it: the search for a free one goes on from there. */
  const last = new Map<string, string>();
  const form = model.compat?.shortToolCallIds ? /^[a-zA-Z0-9]{9}$/ : SOUND_CALL_ID;
  return (id) => {
    let sent = last.get(id) ?? id;
    while (!form.test(sent) || used.has(sent)) sent = createHash("sha256").update(sent).digest("hex").slice(0, 9);
    used.add(sent);
    last.set(id, sent);
    return sent;
  };
}
