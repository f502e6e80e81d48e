// Replacing a file whole: a reader sees the old content or the new, also after a kill or a power cut.
import { randomBytes } from "node:crypto";
import {
  closeSync,
  fchmodSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { mkdir, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { realPath } from "./paths";
import { requireRegular } from "./read-file";

const PRIVATE = 0o600;

/** Pieces are written as they come, so that a long text need not be in memory at once. */
type Content = string | Uint8Array | Iterable<string>;

interface WriteOptions {
  /** For a folder in which no link belongs: one that is there is replaced, and what it leads to stays untouched. */
  readonly replaceLink?: boolean;
}

function plan(path: string, content: Content, { replaceLink }: WriteOptions) {
  // A link to nothing is replaced too: following it would let a cloned folder choose where a file is made.
  const existing = replaceLink ? undefined : statSync(path, { throwIfNoEntry: false });
  if (existing) requireRegular(path, existing);
  const target = existing ? realPath(path) : path;
  return {
    target,
    temporary: `${target}.${randomBytes(6).toString("hex")}.tmp`,
    // Set apart from the opening, where the umask would take bits away.
    keptMode: existing && existing.mode & 0o777,
    pieces: typeof content === "string" || content instanceof Uint8Array ? [content] : content,
  };
}

/** Replaces or makes the file, and its folders. A link stays a link and a file keeps its mode; a new one is private. */
export async function writeFileAtomic(path: string, content: Content, options: WriteOptions = {}): Promise<void> {
  const { target, temporary, keptMode, pieces } = plan(path, content, options);
  await mkdir(dirname(target), { recursive: true });
  const file = await open(temporary, "wx", PRIVATE);
  try {
    try {
      for (const piece of pieces) await file.writeFile(piece);
      if (keptMode !== undefined) await file.chmod(keptMode);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** As `writeFileAtomic`, for callers that cannot wait. */
export function writeFileAtomicSync(path: string, content: Content, options: WriteOptions = {}): void {
  const { target, temporary, keptMode, pieces } = plan(path, content, options);
  mkdirSync(dirname(target), { recursive: true });
  const descriptor = openSync(temporary, "wx", PRIVATE);
  try {
    try {
      for (const piece of pieces) writeFileSync(descriptor, piece);
      if (keptMode !== undefined) fchmodSync(descriptor, keptMode);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    renameSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
