// The system's watch of a folder, of all below it, and of the git folder that holds its index.
import { type FSWatcher, watch } from "node:fs";
import { isMissing } from "@tolvan-ai/base";
import { findRepository, inheritedRules } from "./repository";
import { WatchTree } from "./watch-tree";

export interface WatchHandle {
  /** Takes in a folder that `isWanted` has begun to name, where the watch leaves any out. */
  reach?(path: string): void;
  close(): void;
}

/** Throws when the system refuses. Names are relative to the folder; null when the system gives none. */
export type FolderWatch = (
  folder: string,
  onNotice: (name: string | null) => void,
  onError: (error: unknown) => void,
  isWanted: (path: string) => boolean,
) => WatchHandle;

export function watchFolder(...[folder, onNotice, onError, isWanted]: Parameters<FolderWatch>): WatchHandle & {
  /** Resolves when the whole tree is watched. */
  readonly ready: Promise<void>;
} {
  let closed = false;
  let gitWatcher: FSWatcher | undefined;
  const fail = (error: unknown) => {
    if (!closed) onError(error);
  };
  // On Linux a recursive watch takes one of the system's limited watches for every file, and finds them all
  // without yielding. Elsewhere it is a single one.
  const tree =
    process.platform === "linux"
      ? new WatchTree(folder, "", { onNotice, onError: fail, isWanted })
      : watch(folder, { recursive: true }, (_event, name) => onNotice(name)).on("error", fail);

  async function watchTheRest(): Promise<void> {
    const repository = await findRepository(folder);
    if (closed) return;
    // A worktree or a subfolder has its index elsewhere; it is reported as if it lay here.
    if (repository) gitWatcher = watchGitFolder(repository.gitFolder, onNotice)?.on("error", fail);
    if (tree instanceof WatchTree) await tree.descend(repository ? await inheritedRules(repository, folder) : []);
  }

  return {
    ready: watchTheRest().catch(fail),
    reach(path) {
      if (tree instanceof WatchTree) void tree.reach(path.split("/"));
    },
    close() {
      closed = true;
      tree.close();
      gitWatcher?.close();
    },
  };
}

function watchGitFolder(gitFolder: string, onNotice: (name: string) => void): FSWatcher | undefined {
  try {
    return watch(gitFolder, (_event, name) => onNotice(`.git/${name}`));
  } catch (error) {
    // A worktree can outlive its repository.
    if (isMissing(error)) return undefined;
    throw error;
  }
}
