// Writes session files: whole, or one line more.
import { closeSync, constants, fstatSync, openSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { type WriteOptions, writeFileAtomicSync } from "@tolvan-ai/base";
import type { SessionEntry, SessionHeader } from "./entries";
import type { OpenEnd } from "./read";

const BATCH_CHARACTERS = 1 << 20;

function* batchesOf(header: SessionHeader, entries: Iterable<SessionEntry>): Generator<string> {
  let batch = `${JSON.stringify(header)}\n`;
  for (const entry of entries) {
    batch += `${JSON.stringify(entry)}\n`;
    if (batch.length < BATCH_CHARACTERS) continue;
    yield batch;
    batch = "";
  }
  yield batch;
}

/** Writes a session to a file, which is there whole or not at all. */
export function writeSessionFile(
  file: string,
  header: SessionHeader,
  entries: Iterable<SessionEntry>,
  options?: WriteOptions,
): void {
  writeFileAtomicSync(file, batchesOf(header, entries), options);
}

/**
 * Adds an entry to the end of a session file, and gives the file's length before and after. Fails with ENOENT for a file
 * that is gone: a line alone would make one without a header.
 */
export function appendEntryLine(file: string, entry: SessionEntry): { before: number; after: number } {
  const line = `${JSON.stringify(entry)}\n`;
  const descriptor = openSync(file, constants.O_WRONLY | constants.O_APPEND);
  const { size } = fstatSync(descriptor);
  try {
    writeFileSync(descriptor, line);
    return { before: size, after: size + Buffer.byteLength(line) };
  } catch (error) {
    // Half a line on a full disk would take the next entry with it.
    truncateSync(file, size);
    throw error;
  } finally {
    closeSync(descriptor);
  }
}

/** Makes the file end at a line's end, so that the next entry starts a line of its own. */
export function closeOpenEnd(file: string, { fileBytes, soundBytes }: OpenEnd): void {
  if (statSync(file).size !== fileBytes) return;
  if (soundBytes < fileBytes) truncateSync(file, soundBytes);
  else writeFileSync(file, "\n", { flag: "a" });
}
