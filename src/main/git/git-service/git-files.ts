// The few things that the git service does to files itself, on whichever machine the repository lies.
import { lstat, realpath, unlink } from "node:fs/promises";
import path, { type PlatformPath } from "node:path";
import { isMissing, MAX_FILE_BYTES, readFileStart, readRegularFile } from "@tolvan-ai/base";

export interface GitFiles {
  readonly path: PlatformPath;
  exists(path: string): Promise<boolean>;
  /** Null for anything but a regular file. A link is not followed: what it points to is no part of the repository. */
  size(path: string): Promise<number | null>;
  /** False for a link to one. */
  isFolder(path: string): Promise<boolean>;
  /** Whether a file's first bytes take as long to read as all of it. */
  readonly readsWhole: boolean;
  /** The whole file, or at most `count` of its first bytes. */
  read(path: string, count?: number): Promise<Buffer>;
  /** Whether a failure says nothing of the file, since the machine itself could not be reached. */
  isUnreachable(error: unknown): boolean;
  /** Deletes a file or a link, never a folder. A missing one is no failure. */
  remove(path: string): Promise<void>;
  /** The path itself where it cannot be resolved. */
  realPath(path: string): Promise<string>;
}

export function holdsRepository(files: GitFiles, folder: string): Promise<boolean> {
  return files.exists(files.path.join(folder, ".git"));
}

export const localGitFiles: GitFiles = {
  path,
  exists: (file) => lstat(file).then(Boolean, () => false),
  async size(file) {
    const found = await lstat(file).catch(() => null);
    return found?.isFile() ? found.size : null;
  },
  isFolder: async (file) => (await lstat(file).catch(() => null))?.isDirectory() ?? false,
  readsWhole: false,
  read: (file, count) => (count === undefined ? readRegularFile(file, MAX_FILE_BYTES) : readFileStart(file, count)),
  isUnreachable: () => false,
  remove: (file) =>
    unlink(file).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
    }),
  realPath: (file) => realpath(file).catch(() => file),
};
