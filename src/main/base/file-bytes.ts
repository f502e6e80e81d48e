// Telling text from other files by their first bytes.
import { createReadStream } from "node:fs";
import { buffer } from "node:stream/consumers";

/** A file with a zero byte among this many first bytes is not text; git draws the same line. */
export const BINARY_PROBE_BYTES = 8_000;

/** The first bytes of a file, fewer than `count` when it is shorter. */
export function readStart(file: string, count: number): Promise<Buffer> {
  return buffer(createReadStream(file, { end: count - 1 }));
}
