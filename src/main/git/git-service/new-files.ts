// Git says nothing about the content of untracked files, so they are read here.
import { BINARY_PROBE_BYTES } from "@tolvan-ai/base";
import type { LineCounts } from "../git-output";
import type { Repository } from "./repository";

const MAX_NEW_FILE_BYTES = 1_048_576;
/** Bounds the open files and the bytes held at one time. */
const PARALLEL_READS = 16;
const LINE_FEED = 0x0a;

/**
 * Reads an untracked file for its diff. Null for what counts as binary: a large file, one with a zero byte, a link, a
 * folder, one that cannot be read.
 */
export async function readNewFile(repository: Repository, path: string): Promise<Buffer | null> {
  const { files } = repository;
  const full = repository.inside(path);
  const size = await files.size(full);
  if (size === null || size > MAX_NEW_FILE_BYTES) return null;
  // The agent may delete the file at any moment; that must not fail the whole list.
  const read = (count?: number) => files.read(full, count).catch(() => null);
  const small = size <= BINARY_PROBE_BYTES;
  const probe = await read(small ? undefined : BINARY_PROBE_BYTES);
  if (probe === null || probe.includes(0)) return null;
  return small ? probe : read();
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
  const counts = new Map<string, LineCounts>();
  const waiting = paths.values();
  const reader = async () => {
    for (const path of waiting) counts.set(path, countsOf(await readNewFile(repository, path)));
  };
  await Promise.all(Array.from({ length: PARALLEL_READS }, reader));
  return counts;
}
