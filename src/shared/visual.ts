// Visuals, the pages that the agent shows as cards in a conversation.

export const VISUAL_HTML_LIMIT = 300_000;
export const VISUAL_MESSAGE_TAG = "tolvan-visual";
export const VISUAL_PREFIX = "tolvan-visual://visual/";

export function visualUrl(sessionId: string, itemId: string): string {
  return `${VISUAL_PREFIX}${encodeURIComponent(sessionId)}/${encodeURIComponent(itemId)}`;
}

/** The name of a frame that becomes as tall as its page. */
export const CARD_FRAME = "card";
