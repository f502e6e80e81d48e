// Reading a file that a stranger may have put there: it may be a pipe, a device, or without an end.
import { closeSync, constants, fstatSync, openSync, readSync, type Stats } from "node:fs";
import { open } from "node:fs/promises";
import { type Sentence, UserError } from "./portable";

/** A file with a zero byte among this many first bytes is not text; git draws the same line. */
export const BINARY_PROBE_BYTES = 8_000;
/** The most that one read of the system gives: the limit for files that are the user's data and may be of any size. */
export const MAX_FILE_BYTES = 2 ** 31 - 1;

const MAX_TEXT_BYTES = 16 * 1024 * 1024;
/** How much more than its stated size a file may give. It may grow meanwhile; those of /proc say 0, and some never end. */
const MAX_UNSTATED_BYTES = 16 * 1024 * 1024;
const CHUNK_BYTES = 64 * 1024;
/** Opening a pipe would wait for a writer, and a terminal would become this process's own. Windows has neither flag. */
const FLAGS = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0) | (constants.O_NOCTTY ?? 0);

/** Something is at the path, but it is a folder (EISDIR), a device or a pipe (EFTYPE), or too large (EFBIG). */
export class FileRefusedError extends UserError {
  constructor(
    readonly code: "EISDIR" | "EFTYPE" | "EFBIG",
    sentence: Sentence,
  ) {
    super(sentence);
  }
}

/** Fails unless the facts are those of a regular file. */
export function requireRegular(path: string, facts: Pick<Stats, "isDirectory" | "isFile">): void {
  if (facts.isDirectory()) throw new FileRefusedError("EISDIR", { key: "failure.isFolder", values: { path } });
  if (!facts.isFile()) throw new FileRefusedError("EFTYPE", { key: "failure.notRegular", values: { path } });
}

/** Yields each buffer to fill and is told how many bytes came, so that both forms of reading share one rule. */
function* wholeFile(path: string, facts: Stats, maxBytes: number): Generator<Buffer, Buffer, number> {
  requireRegular(path, facts);
  const limit = Math.min(maxBytes, facts.size + MAX_UNSTATED_BYTES);
  const tooLarge = () => new FileRefusedError("EFBIG", { key: "failure.fileTooLarge", values: { path, limit } });
  if (facts.size > limit) throw tooLarge();
  const chunks: Buffer[] = [];
  for (let total = 0; total <= limit; ) {
    const chunk = Buffer.allocUnsafe(total < facts.size ? facts.size - total : CHUNK_BYTES);
    const count = yield chunk;
    if (count === 0) return chunks.length === 1 && chunks[0] ? chunks[0] : Buffer.concat(chunks);
    chunks.push(chunk.subarray(0, count));
    total += count;
  }
  throw tooLarge();
}

/** All bytes of a regular file of at most `maxBytes`. Links are followed; what is judged is what was opened. */
export async function readRegularFile(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path, FLAGS);
  try {
    const reading = wholeFile(path, await file.stat(), maxBytes);
    let step = reading.next();
    while (!step.done) step = reading.next((await file.read(step.value, 0, step.value.length)).bytesRead);
    return step.value;
  } finally {
    await file.close();
  }
}

/** As `readRegularFile`, only for callers that cannot wait. */
export function readRegularFileSync(path: string, maxBytes: number): Buffer {
  const descriptor = openSync(path, FLAGS);
  try {
    const reading = wholeFile(path, fstatSync(descriptor), maxBytes);
    let step = reading.next();
    while (!step.done) step = reading.next(readSync(descriptor, step.value));
    return step.value;
  } finally {
    closeSync(descriptor);
  }
}

/** The text of a regular file in UTF-8, without a byte-order mark. */
export async function readTextFile(path: string, maxBytes = MAX_TEXT_BYTES): Promise<string> {
  return new TextDecoder().decode(await readRegularFile(path, maxBytes));
}

/** As `readTextFile`, only for small files of settings whose callers cannot wait. */
export function readTextFileSync(path: string, maxBytes = MAX_TEXT_BYTES): string {
  return new TextDecoder().decode(readRegularFileSync(path, maxBytes));
}

/** A regular file of any size, piece by piece. */
export async function* readFileChunks(path: string): AsyncGenerator<Buffer> {
  const file = await open(path, FLAGS);
  try {
    const facts = await file.stat();
    requireRegular(path, facts);
    for (let total = 0; total <= facts.size + MAX_UNSTATED_BYTES; ) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(CHUNK_BYTES), 0, CHUNK_BYTES);
      if (bytesRead === 0) return;
      total += bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
    throw new FileRefusedError("EFBIG", { key: "failure.fileEndless", values: { path } });
  } finally {
    await file.close();
  }
}

/** The first bytes of a regular file of any size, fewer than `count` when it is shorter. */
export async function readFileStart(path: string, count: number): Promise<Buffer> {
  const file = await open(path, FLAGS);
  try {
    requireRegular(path, await file.stat());
    const start = Buffer.allocUnsafe(count);
    let total = 0;
    while (total < count) {
      const { bytesRead } = await file.read(start, total, count - total);
      if (bytesRead === 0) break;
      total += bytesRead;
    }
    return start.subarray(0, total);
  } finally {
    await file.close();
  }
}
