// A short-lived list of the files under a folder, for searching by a piece of path and for completing "@".
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { CompletionHit } from "../../shared/files";

const CACHE_MS = 30_000;
const MAX_FILES = 20_000;
const SKIPPED = new Set([
  ".git",
  "node_modules",
  ".tolvan",
  "dist",
  "out",
  "build",
  ".next",
  "target",
  ".venv",
  "__pycache__",
  ".cache",
]);

/** Lists a folder that cannot be walked from here. */
export type FileLister = () => Promise<readonly string[]>;

interface Candidate {
  readonly path: string;
  readonly lower: string;
  /** Where the last part of `lower` starts. */
  readonly nameStart: number;
  readonly depth: number;
}

interface FileList {
  readonly files: readonly string[];
  /** Made at the first completion. */
  candidates?: readonly Candidate[];
}

/** An accent may be a sign of its own, as in many names from a Mac; keyboards write it in one piece with its letter. */
const comparable = (text: string) => text.normalize().toLowerCase();

function candidate(path: string): Candidate {
  const lower = comparable(path);
  const depth = path.split("/").filter((part) => part !== "").length;
  return { path, lower, nameStart: lower.lastIndexOf("/", lower.length - 2) + 1, depth };
}

/** The files and their folders in the order of preference, so that a completion is one pass without sorting. */
function candidatesOf(files: readonly string[]): Candidate[] {
  const folders = new Set<string>();
  for (const file of files) {
    for (let end = file.lastIndexOf("/"); end > 0; end = file.lastIndexOf("/", end - 1)) {
      const folder = file.slice(0, end + 1);
      if (folders.has(folder)) break;
      folders.add(folder);
    }
  }
  return [...folders, ...files]
    .map(candidate)
    .sort((a, b) => a.depth - b.depth || a.path.length - b.path.length || a.path.localeCompare(b.path));
}

function topLevel(candidates: readonly Candidate[]): Candidate[] {
  return candidates.filter(({ depth }) => depth === 1).sort((a, b) => a.path.localeCompare(b.path));
}

/** Paths that begin with the query, then paths whose last part does, then paths that hold it. */
function matches(candidates: readonly Candidate[], query: string, limit: number): Candidate[] {
  const byPath: Candidate[] = [];
  const byName: Candidate[] = [];
  const anywhere: Candidate[] = [];
  for (const entry of candidates) {
    const at = entry.lower.indexOf(query);
    if (at === -1) continue;
    const rank = at === 0 ? byPath : entry.lower.startsWith(query, entry.nameStart) ? byName : anywhere;
    if (rank.length < limit) rank.push(entry);
    if (byPath.length === limit) break;
  }
  return [...byPath, ...byName, ...anywhere];
}

export class FileIndex {
  /** `at` is null while the list is being made; questions that come meanwhile share it. */
  private readonly cache = new Map<string, { at: number | null; readonly list: Promise<FileList> }>();

  async files(folder: string, lister?: FileLister): Promise<readonly string[]> {
    return (await this.list(folder, lister)).files;
  }

  /** Paths that hold the text, in any case; those whose file name holds it come first. */
  async search(folder: string, text: string, limit: number, lister?: FileLister): Promise<string[]> {
    const query = comparable(text.trim());
    if (query === "") return [];
    const byName: string[] = [];
    const byFolder: string[] = [];
    for (const path of await this.files(folder, lister)) {
      const lower = comparable(path);
      if (!lower.includes(query)) continue;
      (lower.includes(query, lower.lastIndexOf("/") + 1) ? byName : byFolder).push(path);
      if (byName.length >= limit) break;
    }
    return [...byName, ...byFolder].slice(0, limit);
  }

  async complete(folder: string, text: string, limit: number, lister?: FileLister): Promise<CompletionHit[]> {
    const query = comparable(text.trim()).replaceAll("\\", "/");
    const list = await this.list(folder, lister);
    list.candidates ??= candidatesOf(list.files);
    const found = query === "" ? topLevel(list.candidates) : matches(list.candidates, query, limit);
    return found.slice(0, limit).map(({ path }) => ({ path, folder: path.endsWith("/") }));
  }

  /** Links are neither followed nor listed, and a folder that cannot be read counts as empty. */
  async walk(root: string): Promise<string[]> {
    const files: string[] = [];
    const folders = [""];
    // Level by level: installed packages, which lie deep, must not take the place of the project's own files.
    for (const folder of folders) {
      if (files.length >= MAX_FILES) break;
      for (const entry of await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])) {
        if (entry.isFile()) files.push(folder + entry.name);
        else if (entry.isDirectory() && !SKIPPED.has(entry.name)) folders.push(`${folder}${entry.name}/`);
      }
    }
    return files;
  }

  private async list(folder: string, lister: FileLister = () => this.walk(folder)): Promise<FileList> {
    const cached = this.cache.get(folder);
    if (cached && (cached.at === null || Date.now() - cached.at < CACHE_MS)) return cached.list;
    const list = lister().then((files) => ({ files }));
    this.cache.set(folder, { at: null, list });
    try {
      await list;
      this.cache.set(folder, { at: Date.now(), list });
      return list;
    } catch (error) {
      this.cache.delete(folder);
      throw error;
    }
  }
}
