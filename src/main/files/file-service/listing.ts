// One folder's entries as the files pane lists them.
import type { Dirent } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { isInside } from "@tolvan-ai/base";
import type { FolderEntry, FolderListing } from "../../../shared/files";
import type { TreeStatus } from "../../git/git-service";

const MAX_ENTRIES = 2_000;

/**
 * Whether an entry is a folder or a file. A link counts as what it points to. Null for a broken link, a socket, a pipe
 * or a device.
 */
export async function entryKind(
  root: string,
  folder: string,
  entry: Dirent,
): Promise<Pick<FolderEntry, "kind" | "outside"> | null> {
  if (entry.isDirectory()) return { kind: "folder", outside: false };
  if (entry.isFile()) return { kind: "file", outside: false };
  if (!entry.isSymbolicLink()) return null;
  try {
    const target = await realpath(join(folder, entry.name));
    return { kind: (await stat(target)).isDirectory() ? "folder" : "file", outside: !isInside(root, target) };
  } catch {
    return null;
  }
}

/** `parent` is the listed folder's path in the session's folder. */
export function folderEntry(
  parent: string,
  name: string,
  type: Pick<FolderEntry, "kind" | "outside">,
  status: TreeStatus | null,
): FolderEntry {
  const path = parent === "" ? name : `${parent}/${name}`;
  const folder = type.kind === "folder";
  const inGit = path.normalize();
  return {
    name,
    path,
    ...type,
    status: folder ? null : (status?.changed.get(inGit) ?? null),
    ignored: status !== null && ignoredPath(status.ignored, inGit, folder),
  };
}

export function folderListing(entries: readonly FolderEntry[]): FolderListing {
  const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" });
  const sorted = entries.toSorted(
    (a, b) => Number(a.kind === "file") - Number(b.kind === "file") || compare(a.name, b.name),
  );
  return { entries: sorted.slice(0, MAX_ENTRIES), more: Math.max(0, sorted.length - MAX_ENTRIES) };
}

/** Whether git ignores the path. Git names an ignored folder once, with a final "/", and nothing that is in it. */
function ignoredPath(ignored: ReadonlySet<string>, path: string, folder: boolean): boolean {
  if (ignored.has(path) || (folder && ignored.has(`${path}/`))) return true;
  for (let end = path.indexOf("/"); end !== -1; end = path.indexOf("/", end + 1)) {
    if (ignored.has(path.slice(0, end + 1))) return true;
  }
  return false;
}
