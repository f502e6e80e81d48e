// How much of an output a model gets to see.
import { startOf } from "@tolvan-ai/base";
import type { Truncation } from "../api/records";

export const DEFAULT_MAX_BYTES = 51_200;
export const DEFAULT_MAX_LINES = 2000;
export const MAX_LINE_CHARACTERS = 500;
export const LINE_FEED = 0x0a;

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${bytes}B`;
  if (bytes < 1024 ** 2) return `${(bytes / 1024).toFixed(1)}KB`;
  return bytes < 1024 ** 3 ? `${(bytes / 1024 ** 2).toFixed(1)}MB` : `${(bytes / 1024 ** 3).toFixed(1)}GB`;
}

/** The first whole lines that fit. */
export function truncateHead(
  text: string,
  { maxLines = DEFAULT_MAX_LINES, maxBytes = DEFAULT_MAX_BYTES }: { maxLines?: number; maxBytes?: number } = {},
): { content: string; truncation: Truncation } {
  const all = Buffer.from(text);
  let outputLines = 0;
  let end = 0;
  while (end < all.length && outputLines < maxLines) {
    const lineFeed = all.indexOf(LINE_FEED, end);
    const lineEnd = lineFeed < 0 ? all.length : lineFeed;
    if (lineEnd > maxBytes) break;
    end = lineEnd + 1;
    outputLines++;
  }
  const truncated = end < all.length;
  const content = truncated ? all.toString("utf8", 0, Math.max(0, end - 1)) : text;
  const totalLines = countLineFeeds(all) + Number(text !== "" && all.at(-1) !== LINE_FEED);
  const outputBytes = truncated ? Math.max(0, end - 1) : all.length;
  return { content, truncation: { truncated, totalLines, outputLines, totalBytes: all.length, outputBytes } };
}

export function truncateLine(line: string): { text: string; truncated: boolean } {
  if (line.length <= MAX_LINE_CHARACTERS) return { text: line, truncated: false };
  return { text: `${startOf(line, MAX_LINE_CHARACTERS)}... [truncated]`, truncated: true };
}

/** Counts the line feeds. Byte by byte, since searching for each line feed is far slower on output of short lines. */
export function countLineFeeds(bytes: Uint8Array): number {
  let count = 0;
  for (let at = 0; at < bytes.length; at++) if (bytes[at] === LINE_FEED) count++;
  return count;
}

/** What was left out, and how to get it, stands in brackets below the output. */
export function withNotices(text: string, notices: readonly (string | false)[]): string {
  const given = notices.filter((notice) => notice !== false);
  return given.length === 0 ? text : `${text}\n\n[${given.join(". ")}]`;
}

/** ":10-29" for the `offset` and `limit` of a read, whatever a model gave for them. */
export function formatReadLineRange(offset: unknown, limit: unknown): string {
  const [first, count] = [offset, limit].map((value) =>
    typeof value === "number" && Number.isSafeInteger(value) && value >= 1 ? value : undefined,
  );
  if (count === undefined) return first === undefined ? "" : `:${first}`;
  return `:${first ?? 1}-${(first ?? 1) + count - 1}`;
}
