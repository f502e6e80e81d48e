// Anthropic's models sign their thinking together with the system prompt, the tools and all messages before it, and
// refuse it after anything else. So each reply notes what it followed, and its thinking goes back only after the same.
import { createHash } from "node:crypto";
import { type SentMessage, withoutThinking } from "./history";
import type { WireRequest } from "./wire";

/**
 * Leaves out the thinking that no longer holds, and gives the digest for the reply to come. What is left out stays out
 * in later requests, so they begin with this one again.
 */
export function dropVoidThinking({ systemPrompt, tools, messages }: WireRequest): {
  messages: SentMessage[];
  prefixHash: string;
} {
  const hash = createHash("sha1").update(JSON.stringify([systemPrompt, tools]));
  const digest = () => hash.copy().digest("base64url");
  const sent = messages.map((message) => {
    const isVoid = message.role === "assistant" && message.prefixHash !== undefined && message.prefixHash !== digest();
    const kept = isVoid ? withoutThinking(message) : message;
    hash.update(JSON.stringify([kept.role, kept.content]));
    return kept;
  });
  return { messages: sent, prefixHash: digest() };
}
