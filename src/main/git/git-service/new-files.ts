// Git says nothing about the content of untracked files, so they are read here.
import { BINARY_PROBE_BYTES } from "@tolvan-ai/base";
import type { LineCounts } from "../git-output";
import type { Repository } from "./repository";

const MAX_NEW_FILE_BYTES = 1_048_576;
/** Read together, since on a server each waits for several round trips. A server may allow no more than 256 open files. */
const MAX_READS_AT_ONCE = 100;
const MAX_BYTES_AT_ONCE = 16 * MAX_NEW_FILE_BYTES;
const LINE_FEED = 0x0a;

/** Null for what is not read at all. */
async function readableSize({ files }: Repository, full: string): Promise<number | null> {
  const size = await files.size(full);
  return size !== null && size <= MAX_NEW_FILE_BYTES ? size : null;
}

async function readText({ files }: Repository, full: string, size: number): Promise<Buffer | null> {
  // The agent may delete the file at any moment; that must not fail the whole list.
  const read = (count?: number) =>
    files.read(full, count).catch((error: unknown) => {
      if (files.isUnreachable(error)) throw error;
      return null;
    });
  const atOnce = files.readsWhole || size <= BINARY_PROBE_BYTES;
  const start = await read(atOnce ? undefined : BINARY_PROBE_BYTES);
  if (start === null || start.subarray(0, BINARY_PROBE_BYTES).includes(0)) return null;
  return atOnce ? start : read();
}

/**
 * Reads an untracked file for its diff. Null for what counts as binary: a large file, one with a zero byte, a link, a
 * folder, one that cannot be read.
 */
export async function readNewFile(repository: Repository, path: string): Promise<Buffer | null> {
  const full = repository.inside(path);
  const size = await readableSize(repository, full);
  return size === null ? null : readText(repository, full, size);
}

function countsOf(bytes: Buffer | null): LineCounts {
  if (bytes === null) return { additions: 0, deletions: 0, binary: true };
  let additions = bytes.length === 0 || bytes.at(-1) === LINE_FEED ? 0 : 1;
  for (let at = bytes.indexOf(LINE_FEED); at !== -1; at = bytes.indexOf(LINE_FEED, at + 1)) additions++;
  return { additions, deletions: 0, binary: false };
}

export async function newFileCounts(
  repository: Repository,
  paths: readonly string[],
): Promise<Map<string, LineCounts>> {
  const counts = new Map(paths.map((path) => [path, countsOf(null)]));
  const found = await Promise.all(
    paths.map(async (path) => {
      const full = repository.inside(path);
      return { path, full, size: await readableSize(repository, full) };
    }),
  );
  let reads: Promise<unknown>[] = [];
  let bytes = 0;
  for (const { path, full, size } of found) {
    if (size === null) continue;
    if (reads.length === MAX_READS_AT_ONCE || bytes + size > MAX_BYTES_AT_ONCE) {
      await Promise.all(reads);
      reads = [];
      bytes = 0;
    }
    bytes += size;
    reads.push(readText(repository, full, size).then((text) => counts.set(path, countsOf(text))));
  }
  await Promise.all(reads);
  return counts;
}
