// A session's view of its folder on a machine: what the files pane does with a local folder, except watching it.
import { posix } from "node:path";
import { isInside, recordSplitter, TaskQueues, UserError } from "@tolvan-ai/base";
import type { FileView, FolderEntry, FolderListing, SaveResult } from "../../shared/files";
import {
  fileView,
  folderEntry,
  folderListing,
  outsideError,
  type ResolvedPath,
  SEARCH_LIMIT,
  STATUS_TTL_MS,
  saveText,
} from "../files/file-service";
import type { TreeStatus } from "../git/git-service";
import type { FolderFiles } from "../session/session-host";
import {
  Disconnected,
  describeEnd,
  follow,
  type Machine,
  type MachineEntry,
  runCollected,
  shellQuote,
  succeeded,
  unlessMissing,
} from "./machine";

const MAX_FILES = 20_000;
const MAX_WHOLE_BYTES = 33_554_432;
const LIST_FILES = [
  "if git rev-parse --is-inside-work-tree >/dev/null 2>&1; then",
  "git ls-files -z --cached --others --exclude-standard",
  "else",
  "find . \\( -name .git -o -name node_modules \\) -prune -o -type f -print0",
  "fi",
].join("\n");

/** Keyed by the path alone: two servers in the list may well be one machine. */
const changes = new TaskQueues();

/** Where a write to the path lands, also when nothing is there yet. */
export async function writeTarget(machine: Machine, path: string): Promise<string> {
  const real = await unlessMissing(machine.realPath(path));
  if (real !== undefined || path === "/") return real ?? path;
  return posix.join(await writeTarget(machine, posix.dirname(path)), posix.basename(path));
}

/** Runs `change` when no other save or edit of that file runs, by whichever of its names. */
export async function withFileLock<Result>(machine: Machine, path: string, change: () => Promise<Result>) {
  return changes.run(await writeTarget(machine, path), change);
}

async function readStart(machine: Machine, path: string, bytes: number): Promise<Buffer> {
  const { end, stdout } = await runCollected(machine, `head -c ${bytes} -- ${shellQuote(path)}`, { cwd: "/" });
  if (!succeeded(end)) throw new Error(`Could not read ${path} (${describeEnd(end)}).`);
  return stdout;
}

/** The files under a folder, relative to it: those that git does not ignore, or outside a repository all. */
export async function listRemoteFiles(machine: Machine, folder: string, signal?: AbortSignal): Promise<string[]> {
  const files: string[] = [];
  const full = new AbortController();
  const names = recordSplitter("\0", (records) => {
    for (const name of records) if (name !== "" && files.length < MAX_FILES) files.push(name.replace(/^\.\//, ""));
    if (files.length === MAX_FILES) full.abort();
  });
  const end = await machine.run(LIST_FILES, {
    cwd: folder,
    signal: signal ? AbortSignal.any([signal, full.signal]) : full.signal,
    onData: (chunk, stream) => stream === "stdout" && names.write(chunk),
  });
  if (end.kind === "disconnected") throw new Disconnected(end.reason);
  names.end();
  // Of a folder that we may not enter inside, "find" only warns.
  const failed = end.kind === "signal" || (end.kind === "exit" && end.code > 1);
  if (failed && files.length === 0) throw new Error(`Could not list ${folder} (${describeEnd(end)}).`);
  return files;
}

export interface RemoteFilesOptions {
  readonly machine: Machine;
  /** Absolute and in normal form. */
  readonly folder: string;
  /** Null outside a repository. */
  treeStatus(): Promise<TreeStatus | null>;
  search(query: string, limit: number): Promise<string[]>;
}

export class RemoteFiles implements FolderFiles {
  readonly folder: string;
  readonly watching = false;
  private readonly machine: Machine;
  /** Of the files that were found, by name: one that is put back shall run again, or stay private. */
  private readonly modes = new Map<string, number>();
  private status: { readonly at: number; readonly result: Promise<TreeStatus | null> } | undefined;

  constructor(private readonly options: RemoteFilesOptions) {
    this.folder = options.folder;
    this.machine = options.machine;
  }

  follow(): void {}

  unfollow(): void {}

  dispose(): void {}

  moved(): void {
    this.status = undefined;
  }

  /** By its name only: a link inside the folder is followed later, wherever it points. */
  async resolve(input: string): Promise<ResolvedPath> {
    const full = posix.resolve(this.folder, input.replaceAll("\\", "/"));
    if (!isInside(this.folder, full, posix)) throw outsideError(input);
    return { full, path: posix.relative(this.folder, full) };
  }

  file(input: string): Promise<ResolvedPath> {
    return this.resolve(input);
  }

  async list(input: string): Promise<FolderListing> {
    const listed = await this.resolve(input);
    const [found, status] = await Promise.all([this.machine.list(listed.full), this.treeStatus()]);
    const entries = await Promise.all(
      found.map(async (entry) => {
        const type = entry.name === ".git" ? null : await this.entryKind(listed.full, entry);
        return type ? [folderEntry(listed.path, entry.name, type, status)] : [];
      }),
    );
    return folderListing(entries.flat());
  }

  async read(input: string, head: boolean): Promise<FileView> {
    const file = await this.existingFile(input);
    if (!file) return { kind: "missing" };
    let whole: Promise<Buffer> | undefined;
    const readWhole = () => (whole ??= this.machine.readFile(file.path, MAX_WHOLE_BYTES));
    return fileView(file.path, file.size, head, {
      start: (count) => (file.size <= count ? readWhole() : readStart(this.machine, file.path, count)),
      whole: readWhole,
    });
  }

  async write(input: string, text: string, base: string | null): Promise<SaveResult> {
    const { machine } = this;
    const path = (await this.existingFile(input))?.path ?? (await this.newPlace(input));
    const mode = this.modes.get((await this.resolve(input)).path);
    const result = await withFileLock(machine, path, () =>
      saveText(text, base, {
        current: () => unlessMissing(machine.readFile(path, MAX_WHOLE_BYTES)),
        async write(bytes) {
          if (base === null) await machine.mkdir(posix.dirname(path));
          await machine.writeFile(path, bytes, mode);
        },
      }),
    );
    this.status = undefined;
    return result;
  }

  search(query: string): Promise<string[]> {
    return this.options.search(query, SEARCH_LIMIT);
  }

  private async existingFile(input: string) {
    const { full, path } = await this.resolve(input);
    const found = await follow(this.machine, full);
    if (found && found.kind !== "file") {
      const key = found.kind === "directory" ? "failure.isFolder" : "failure.notRegular";
      throw new UserError({ key, values: { path: path || input } });
    }
    if (found) this.modes.set(path, found.mode & 0o777);
    return found;
  }

  /** Where a file comes to lie at whose path nothing is. */
  private async newPlace(input: string): Promise<string> {
    const { full } = await this.resolve(input);
    const [root, place] = await Promise.all([this.machine.realPath(this.folder), writeTarget(this.machine, full)]);
    if (!isInside(root, place, posix)) throw outsideError(input);
    return place;
  }

  private async entryKind(folder: string, entry: MachineEntry): Promise<Pick<FolderEntry, "kind" | "outside"> | null> {
    const path = posix.join(folder, entry.name);
    const found = entry.kind === "symlink" ? await this.linkTarget(path) : { ...entry, path };
    if (found?.kind !== "file" && found?.kind !== "directory") return null;
    return { kind: found.kind === "file" ? "file" : "folder", outside: !isInside(this.folder, found.path, posix) };
  }

  /** One link into a folder that we may not enter must not hide all its neighbours. */
  private linkTarget(path: string) {
    return follow(this.machine, path).catch((error: unknown) => {
      if (error instanceof Disconnected) throw error;
      return undefined;
    });
  }

  private treeStatus(): Promise<TreeStatus | null> {
    if (this.status && Date.now() - this.status.at < STATUS_TTL_MS) return this.status.result;
    const result = this.options.treeStatus().catch((error: unknown) => {
      console.error(`Could not read git's status of ${this.folder}`, error);
      return null;
    });
    this.status = { at: Date.now(), result };
    return result;
  }
}
