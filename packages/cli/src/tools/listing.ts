// The result of a tool that answers with a list of names.

import type { ToolResult } from "../api/records";
import { textResult } from "../api/tool-definition";
import { DEFAULT_MAX_BYTES, formatSize, truncateHead, withNotices } from "./truncate";

/**
 * Joins the names one to a line and cuts them by size alone, since the callers have already
 * applied their count limit. A limitNotice of false means that nothing was left out by count.
 */
export function listingResult(names: readonly string[], limitNotice: string | false): ToolResult {
  const { content, truncation } = truncateHead(names.join("\n"), { maxLines: Number.POSITIVE_INFINITY });
  const sizeNotice = truncation.truncated && `${formatSize(DEFAULT_MAX_BYTES)} limit reached`;
  return textResult(withNotices(content, [limitNotice, sizeNotice]), truncation.truncated ? { truncation } : undefined);
}
