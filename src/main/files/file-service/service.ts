// One session's view of its folder on this computer: listing, reading, saving, and word of changes.
import { mkdir, readdir, realpath, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import {
  errorCode,
  isInside,
  isMissing,
  MAX_FILE_BYTES,
  readFileStart,
  readRegularFile,
  requireRegular,
  UserError,
  withPathLock,
} from "@tolvan-ai/base";
import { overwrite } from "@tolvan-ai/cli";
import type { FileView, FolderChange, FolderEntry, FolderListing, SaveResult } from "../../../shared/files";
import type { TreeStatus } from "../../git/git-service";
import { type FolderWatch, FolderWatcher } from "../file-watch";
import { entryKind, folderEntry, folderListing } from "./listing";
import { fileView, saveText } from "./previews";
import { outsideError, type ResolvedPath, resolveInside, resolveNew } from "./resolve";

export const STATUS_TTL_MS = 2_000;
export const SEARCH_LIMIT = 50;
const REFUSALS = new Set<string | undefined>(["EACCES", "EPERM", "EROFS"]);

export interface FileServiceOptions {
  readonly cwd: () => string;
  /** Null outside a repository. */
  readonly treeStatus: (folder: string) => Promise<TreeStatus | null>;
  readonly search: (folder: string, query: string, limit: number) => Promise<string[]>;
  readonly onChange: (change: FolderChange) => void;
  readonly watch?: FolderWatch;
}

interface CachedStatus {
  readonly at: number;
  readonly folder: string;
  readonly result: Promise<TreeStatus | null>;
}

async function hasGitFolder(folder: string): Promise<boolean> {
  return (await stat(join(folder, ".git")).catch(() => null))?.isDirectory() ?? false;
}

export class FileService {
  private readonly watcher: FolderWatcher;
  private followers = 0;
  private status: CachedStatus | undefined;
  /** Of the files that were read, by full path: one that is put back shall run again, or stay private. */
  private readonly modes = new Map<string, number>();

  constructor(private readonly options: FileServiceOptions) {
    this.watcher = new FolderWatcher({ watch: options.watch, onChange: (change) => this.changed(change) });
  }

  get folder(): string {
    return this.options.cwd();
  }

  get watching(): boolean {
    return this.watcher.watching;
  }

  /** A window follows the folder's changes; the folder is watched while any does. */
  follow(): void {
    if (++this.followers > 1) return;
    // Nobody saw what happened since the status was read.
    this.status = undefined;
    this.watcher.start(this.folder);
  }

  unfollow(): void {
    this.followers = Math.max(0, this.followers - 1);
    if (this.followers === 0) this.watcher.stop();
  }

  /** The session now works in another folder. */
  moved(): void {
    this.status = undefined;
    if (this.followers === 0) return;
    this.watcher.start(this.folder);
    this.options.onChange({ kind: "reset" });
  }

  resolve(input: string): Promise<ResolvedPath> {
    return resolveInside(this.folder, input);
  }

  async file(input: string): Promise<ResolvedPath> {
    const resolved = await this.resolve(input);
    requireRegular(resolved.path || input, await stat(resolved.full));
    return resolved;
  }

  async list(input: string): Promise<FolderListing> {
    const [listed, root] = await Promise.all([this.resolve(input), realpath(this.folder)]);
    this.watcher.include(listed.path);
    const [found, status] = await Promise.all([readdir(listed.full, { withFileTypes: true }), this.treeStatus()]);
    const entries: FolderEntry[] = [];
    for (const entry of found) {
      const type = entry.name === ".git" ? null : await entryKind(root, listed.full, entry);
      if (type) entries.push(folderEntry(listed.path, entry.name, type, status));
    }
    return folderListing(entries);
  }

  async read(input: string, head: boolean): Promise<FileView> {
    // Checked by its name first, so that the answer never tells whether something outside the folder exists.
    const named = resolve(this.folder, input);
    if (!isInside(this.folder, named)) throw outsideError(input);
    if (named !== resolve(this.folder)) this.watcher.include(relative(this.folder, dirname(named)));
    try {
      const { size, mode } = await stat(named);
      const { full } = await this.file(input);
      this.modes.set(full, mode & 0o777);
      return await fileView(full, size, head, {
        start: (count) => readFileStart(full, count),
        whole: () => readRegularFile(full, MAX_FILE_BYTES),
      });
    } catch (error) {
      // It may have gone since the first look at it.
      const isGone = isMissing(error) || (await stat(named).then(() => false, isMissing));
      if (isGone) return { kind: "missing" };
      throw error;
    }
  }

  /** A `base` of null puts a file back that was deleted while the user edited it. */
  async write(input: string, text: string, base: string | null): Promise<SaveResult> {
    const { full, path } = base === null ? await resolveNew(this.folder, input) : await this.file(input);
    const mode = this.modes.get(full);

    async function current(): Promise<Buffer | undefined> {
      try {
        return await readRegularFile(full, MAX_FILE_BYTES);
      } catch (error) {
        if (isMissing(error)) return undefined;
        throw error;
      }
    }

    async function write(bytes: Buffer): Promise<void> {
      try {
        if (base !== null) return await overwrite(full, bytes);
        await mkdir(dirname(full), { recursive: true });
        // Fails where another program has just put a file.
        await writeFile(full, bytes, { flag: "wx", mode });
      } catch (error) {
        if (!REFUSALS.has(errorCode(error))) throw error;
        throw new UserError({ key: "failure.mayNotChange", values: { path } });
      }
    }

    // In turn with other saves and the agent's edits, or both could pass the check of the hash.
    return withPathLock(full, () => saveText(text, base, { current, write }));
  }

  search(query: string): Promise<string[]> {
    return this.options.search(this.folder, query, SEARCH_LIMIT);
  }

  dispose(): void {
    this.followers = 0;
    this.watcher.stop();
  }

  private changed(change: FolderChange): void {
    this.status = undefined;
    this.options.onChange(change);
  }

  private async treeStatus(): Promise<TreeStatus | null> {
    const { folder } = this;
    // Only a watch over a whole repository sees everything that can change the status.
    const lasting = this.watching && (await hasGitFolder(folder));
    if (this.status?.folder === folder && (lasting || Date.now() - this.status.at < STATUS_TTL_MS)) {
      return this.status.result;
    }
    const result = this.options.treeStatus(folder).catch((error: unknown) => {
      console.error(`Could not read git's status of ${folder}`, error);
      return null;
    });
    this.status = { at: Date.now(), folder, result };
    return result;
  }
}
