// Reads a session file, keeping what is sound of a damaged one.

import { setImmediate } from "node:timers/promises";
import {
  MAX_FILE_BYTES,
  readRegularFile,
  readRegularFileSync,
  type Sentence,
  tryParseJson,
  UserError,
} from "@tolvan-ai/base";
import { CURRENT_SESSION_VERSION, LEAF_ENTRY, type SessionEntry, type SessionHeader } from "./entries";
import { isEntry, isHeader } from "./schema";

export const LINE_FEED = 0x0a;
// A whole file may be longer than the longest string, so it is decoded in blocks.
const BLOCK_BYTES = 1 << 20;

/** The end of a file whose last line has no line feed: a crash cut it, or an editor left it so. */
export interface OpenEnd {
  readonly fileBytes: number;
  /** The length without the cut line, if there is one. */
  readonly soundBytes: number;
}

export interface StoredSession {
  readonly header: SessionHeader;
  /** In file order; every parent comes before its children. */
  readonly entries: Map<string, SessionEntry>;
  readonly leafId: string | null;
  readonly fileBytes: number;
  readonly warnings: readonly Sentence[];
  readonly openEnd?: OpenEnd;
}

/** The lines of a file, about a megabyte of them at a time. `reduce` can leave lines out before they are decoded. */
export function* lineBlocks(bytes: Buffer, reduce = (block: Buffer) => block): Generator<string[]> {
  for (let start = 0; start < bytes.length; ) {
    const lineEnd = bytes.indexOf(LINE_FEED, start + BLOCK_BYTES);
    const end = lineEnd < 0 ? bytes.length : lineEnd;
    const block = reduce(bytes.subarray(start, end)).toString("utf8");
    yield (start === 0 ? block.replace(/^\uFEFF/, "") : block).split("\n");
    start = end + 1;
  }
}

function* linesOf(bytes: Buffer): Generator<string> {
  for (const lines of lineBlocks(bytes)) yield* lines;
}

function readHeader(line: string, file: string): SessionHeader {
  const header = tryParseJson(line);
  if (!isHeader(header)) throw new UserError({ key: "failure.notSession", values: { file } });
  if (header.version > CURRENT_SESSION_VERSION) {
    throw new UserError({ key: "failure.newerSession", values: { file } });
  }
  return header;
}

function leftOutWarning({ length: count, 0: line }: readonly number[], file: string): Sentence {
  return { key: count === 1 ? "notice.lineDamaged" : "notice.linesDamaged", values: { file, line, count } };
}

export function readSessionFile(file: string): StoredSession {
  const parsing = parseSession(readRegularFileSync(file, MAX_FILE_BYTES), file);
  for (;;) {
    const step = parsing.next();
    if (step.done) return step.value;
  }
}

/** The same, leaving the event loop free for others meanwhile. */
export async function loadSessionFile(file: string): Promise<StoredSession> {
  const parsing = parseSession(await readRegularFile(file, MAX_FILE_BYTES), file);
  for (;;) {
    const step = parsing.next();
    if (step.done) return step.value;
    await setImmediate();
  }
}

/** Puts entries under their parents, in file order. */
class Placing {
  readonly entries = new Map<string, SessionEntry>();
  leafId: string | null = null;
  /** By the ids that the file names, what stands there: a leaf mark is known by its parent's. */
  private readonly places = new Map<string | null, string | null>([[null, null]]);

  /** False for an id that was there before. */
  add(entry: SessionEntry): boolean {
    if (this.places.has(entry.id)) return false;
    const place = this.places.get(entry.parentId);
    // The child of a lost entry hangs below the entry before it, so that the conversation above stays on its branch.
    const parentId = place === undefined ? this.leafId : place;
    const isMark = entry.type === "custom" && entry.customType === LEAF_ENTRY;
    this.leafId = isMark ? parentId : entry.id;
    this.places.set(entry.id, this.leafId);
    if (!isMark) this.entries.set(entry.id, parentId === entry.parentId ? entry : { ...entry, parentId });
    return true;
  }
}

/** Pauses after about a block of lines. */
function* parseSession(bytes: Buffer, file: string): Generator<void, StoredSession> {
  const placing = new Placing();
  const damaged: number[] = [];
  let header: SessionHeader | undefined;
  let lineNumber = 0;
  let sincePause = 0;
  for (const line of linesOf(bytes)) {
    lineNumber++;
    sincePause += line.length;
    if (sincePause > BLOCK_BYTES) {
      sincePause = 0;
      yield;
    }
    if (line.trim() === "") continue;
    if (!header) {
      header = readHeader(line, file);
      continue;
    }
    const entry = tryParseJson(line);
    if (!isEntry(entry) || !placing.add(entry)) damaged.push(lineNumber);
  }
  if (!header) throw new UserError({ key: "failure.notSession", values: { file } });
  const { entries, leafId } = placing;
  return { header, entries, leafId, fileBytes: bytes.length, ...damageOf(bytes, file, damaged, lineNumber) };
}

/** A last line that a crash cut is no damage to warn of. */
function damageOf(
  bytes: Buffer,
  file: string,
  damaged: readonly number[],
  lastLine: number,
): Pick<StoredSession, "warnings" | "openEnd"> {
  const lastLineStart = bytes.lastIndexOf(LINE_FEED) + 1;
  const isOpen = lastLineStart < bytes.length;
  const isCut =
    isOpen && damaged.at(-1) === lastLine && tryParseJson(bytes.toString("utf8", lastLineStart)) === undefined;
  const leftOut = isCut ? damaged.slice(0, -1) : damaged;
  return {
    warnings: leftOut.length > 0 ? [leftOutWarning(leftOut, file)] : [],
    ...(isOpen && { openEnd: { fileBytes: bytes.length, soundBytes: isCut ? lastLineStart : bytes.length } }),
  };
}
