// A project's memories: one Markdown file for each, which a person may read, edit or delete at any time.
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { isMissing, readStoredText, withPathLock, writeFileAtomic } from "@tolvan-ai/base";
import { folderKey } from "../../environment";

const MAX_FILE_BYTES = 64 * 1024;
const CONSOLIDATED_MARK = ".consolidated";
/** A worktree shares its project's memories. A pull request's checkout does not: a stranger wrote what is read there. */
const IN_WORKTREE = /[\\/]\.tolvan[\\/]worktrees[\\/](?!pr-\d+$)[^\\/]+$/;

export interface Memory {
  /** The file's name without ".md". */
  readonly name: string;
  readonly text: string;
  readonly changedAt: number;
}

export function memoryFolder({ agentDir, cwd }: { agentDir: string; cwd: string }): string {
  return join(agentDir, "memory", folderKey(cwd.replace(IN_WORKTREE, "")));
}

const orIfMissing =
  <Value>(value: Value) =>
  (error: unknown) =>
    isMissing(error) ? value : Promise.reject(error);

/** The newest first. `unread` names the files that are too large or no text files. */
export async function readMemories(folder: string): Promise<{ memories: Memory[]; unread: string[] }> {
  const files = (await readdir(folder).catch(orIfMissing<string[]>([]))).filter((file) => file.endsWith(".md"));
  const [memories, unread]: [Memory[], string[]] = [[], []];
  for (const file of files) {
    try {
      const text = await readStoredText(join(folder, file), MAX_FILE_BYTES);
      if (text === undefined) continue;
      const { mtimeMs: changedAt } = await stat(join(folder, file));
      memories.push({ name: file.slice(0, -".md".length), text: text.trim(), changedAt });
    } catch {
      unread.push(file);
    }
  }
  return { memories: memories.sort((a, b) => b.changedAt - a.changedAt), unread };
}

/**
 * Writes a memory, or deletes it for no `text`. False, and nothing done, unless the file still says `before`
 * (undefined: there is none), since the user or another session may have written it meanwhile.
 */
export function changeMemory(folder: string, name: string, before?: string, text?: string): Promise<boolean> {
  const path = join(folder, `${name}.md`);
  return withPathLock(path, async () => {
    const now = await readStoredText(path, MAX_FILE_BYTES);
    if (now?.trim() !== before) return false;
    await (text === undefined ? rm(path, { force: true }) : writeFileAtomic(path, `${text.trim()}\n`));
    return true;
  });
}

/** Saves the user's own words under a name made of the first of them. */
export async function addMemory(folder: string, text: string): Promise<string> {
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const stem = [...["note", ...words.slice(0, 5)].join("-")].slice(0, 48).join("");
  for (let count = 1; ; count++) {
    const name = count === 1 ? stem : `${stem}-${count}`;
    if (await changeMemory(folder, name, undefined, text)) return name;
  }
}

/** Those that fit into so many characters, in order. */
export function fitting(memories: readonly Memory[], characters: number): Memory[] {
  let left = characters;
  return memories.filter(({ name, text }) => {
    const fits = name.length + text.length <= left;
    if (fits) left -= name.length + text.length;
    return fits;
  });
}

export function listing(memories: readonly Memory[]): string {
  return memories.map(({ name, text }) => `## ${name}\n${text}`).join("\n\n");
}

export async function consolidatedAt(folder: string): Promise<number> {
  return (await stat(join(folder, CONSOLIDATED_MARK)).catch(orIfMissing(undefined)))?.mtimeMs ?? 0;
}

export function markConsolidated(folder: string): Promise<void> {
  return writeFileAtomic(join(folder, CONSOLIDATED_MARK), "");
}
