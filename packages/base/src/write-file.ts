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
import { mkdir, open, readdir, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { realPath } from "./paths";
import { errorCode } from "./portable";
import { requireRegular } from "./read-file";
import { whenFree, whenFreeSync } from "./when-free";

const PRIVATE = 0o600;
/** The end of a temporary file's name, with its writer's process id. */
const TEMPORARY = /\.(\d+)-[\da-f]{12}\.tmp$/;

const sweptFolders = new Set<string>();

/** Pieces are written as they come, so that a long text need not be in memory at once. */
type Content = string | Uint8Array | Iterable<string>;

export interface WriteOptions {
  /** For a folder in which no link belongs: one that is there is replaced, and what it leads to stays untouched. */
  readonly replaceLink?: boolean;
  /** For a file that the user will hand on: a new one gets the mode that any program would give it. */
  readonly shared?: boolean;
}

function hasEnded(processId: number): boolean {
  try {
    return !process.kill(processId, 0);
  } catch (error) {
    return errorCode(error) === "ESRCH";
  }
}

/** Removes, once for each folder, what writers that were killed have left there. */
async function sweep(folder: string): Promise<void> {
  if (sweptFolders.has(folder)) return;
  sweptFolders.add(folder);
  const left = (await readdir(folder).catch(() => [])).filter((name) => {
    const writer = TEMPORARY.exec(name)?.[1];
    return writer !== undefined && hasEnded(Number(writer));
  });
  // What cannot be removed does no harm, and the next process tries again.
  await Promise.allSettled(left.map((name) => rm(join(folder, name))));
}

function plan(path: string, content: Content, { replaceLink, shared }: WriteOptions) {
  // A link to nothing is replaced too: following it would let a cloned folder choose where a file is made.
  const existing = replaceLink ? undefined : statSync(path, { throwIfNoEntry: false });
  if (existing) requireRegular(path, existing);
  const target = existing ? realPath(path) : path;
  void sweep(dirname(target));
  return {
    target,
    // Without the target's name, which may be as long as a name can be.
    temporary: join(dirname(target), `.${process.pid}-${randomBytes(6).toString("hex")}.tmp`),
    mode: shared && !existing ? 0o666 : PRIVATE,
    // Set apart from the opening, where the umask would take bits away.
    keptMode: existing && existing.mode & 0o777,
    pieces: typeof content === "string" || content instanceof Uint8Array ? [content] : content,
  };
}

type Plan = ReturnType<typeof plan>;

/** Whoever reads of a failure knows the file, not the temporary one beside it. */
export function inTermsOf({ target, temporary }: Pick<Plan, "target" | "temporary">, error: unknown): unknown {
  if (error instanceof Error) error.message = error.message.replaceAll(temporary, () => target);
  return error;
}

async function replace({ target, temporary, mode, keptMode, pieces }: Plan): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const file = await open(temporary, "wx", mode);
  try {
    try {
      for (const piece of pieces) await file.writeFile(piece);
      if (keptMode !== undefined) await file.chmod(keptMode);
      await file.sync();
    } finally {
      await file.close();
    }
    await whenFree(() => rename(temporary, target));
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

/** Replaces or makes the file, and its folders. A link stays a link and a file keeps its mode; a new one is private. */
export async function writeFileAtomic(path: string, content: Content, options: WriteOptions = {}): Promise<void> {
  const planned = plan(path, content, options);
  try {
    await replace(planned);
  } catch (error) {
    throw inTermsOf(planned, error);
  }
}

function replaceSync({ target, temporary, mode, keptMode, pieces }: Plan): void {
  mkdirSync(dirname(target), { recursive: true });
  const descriptor = openSync(temporary, "wx", mode);
  try {
    try {
      for (const piece of pieces) writeFileSync(descriptor, piece);
      if (keptMode !== undefined) fchmodSync(descriptor, keptMode);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    whenFreeSync(() => renameSync(temporary, target));
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** As `writeFileAtomic`, for callers that cannot wait. */
export function writeFileAtomicSync(path: string, content: Content, options: WriteOptions = {}): void {
  const planned = plan(path, content, options);
  try {
    replaceSync(planned);
  } catch (error) {
    throw inTermsOf(planned, error);
  }
}
