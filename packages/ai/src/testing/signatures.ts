// Thinking in the messages interface is bound to the system prompt, the tools and the messages before it, and its blocks
// form a chain of which only the oldest may be left out.
import { createHash } from "node:crypto";
import type { BetaThinkingBlockParam, MessageCreateParams } from "@anthropic-ai/sdk/resources/beta/messages";
import type { RecordedRequest } from "./script";

const BINDING_BETA = "thinking-binding-controls-2026-08-01";

/** Neither cache marks nor thinking count as a change. */
function digest(value: unknown): string {
  const json = JSON.stringify(value, (key, inner) => {
    if (key === "cache_control") return undefined;
    return key === "content" && Array.isArray(inner) ? inner.filter(({ type }) => type !== "thinking") : inner;
  });
  return createHash("sha256").update(json).digest("hex").slice(0, 12);
}

/** The model's own blocks in the request, each with the digest of what stands before its message. */
function readBlocks(request: RecordedRequest) {
  const { model, system, tools, messages, thinking } = request.body as unknown as MessageCreateParams;
  const blocks: (BetaThinkingBlockParam & { place: string; prefix: string })[] = [];
  let prefix = digest([system, tools]);
  for (const [index, message] of messages.entries()) {
    for (const [position, block] of (Array.isArray(message.content) ? message.content : []).entries()) {
      // Another model's block is dropped without a word.
      if (block.type === "thinking" && block.signature.startsWith(digest(model)))
        blocks.push({ ...block, place: `messages.${index}.content.${position}`, prefix });
    }
    prefix = digest([prefix, message]);
  }
  // Models that take a budget are older than the binding.
  const voided = thinking?.type === "enabled" ? -1 : blocks.findIndex((block, at) => !holds(block, blocks[at - 1]));
  return { thinking, prefix, held: voided < 0 ? blocks : blocks.slice(0, voided), firstVoid: blocks[voided] };
}

function holds(
  block: BetaThinkingBlockParam & { prefix: string },
  previous: BetaThinkingBlockParam | undefined,
): boolean {
  const [, prefix, text, link] = block.signature.split(".");
  return (
    prefix === block.prefix && text === digest(block.thinking) && (!previous || link === digest(previous.signature))
  );
}

export function bindingFault(request: RecordedRequest): string | undefined {
  const { thinking, firstVoid } = readBlocks(request);
  const binding = thinking && "block_binding" in thinking ? thinking.block_binding : undefined;
  const isTaken = thinking?.type === "adaptive" && String(request.headers["anthropic-beta"]).includes(BINDING_BETA);
  if (binding && !isTaken) return "thinking.block_binding: Extra inputs are not permitted";
  if (!firstVoid || binding?.prefix_mismatch_behavior === "drop_block") return undefined;
  return `${firstVoid.place}: Invalid \`signature\` in \`thinking\` block. The block is bound to a different conversation.`;
}

/** Signs the thinking of the reply to this request. */
export function signer(request: RecordedRequest): (thinking: string) => string {
  return (thinking) => {
    const { prefix, held } = readBlocks(request);
    return [digest(request.model), prefix, digest(thinking), digest(held.at(-1)?.signature ?? "")].join(".");
  };
}
