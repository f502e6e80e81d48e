// What a window remembers of a session's files while another tab of the panel is on screen.
import { createSessionStore } from "../session-store";

export interface FilesView {
  /** The open folders. */
  readonly expanded: ReadonlySet<string>;
  readonly query: string;
  /** For a file, the transcript item whose "just edited" note the user dismissed. */
  readonly dismissed: ReadonlyMap<string, string>;
}

const FIRST: FilesView = { expanded: new Set(), query: "", dismissed: new Map() };

export const { update: updateFilesView, useValue: useFilesView } = createSessionStore(FIRST);

/** The folders that hold a path, outermost first. */
export function foldersOf(path: string): string[] {
  const names = path.split("/").slice(0, -1);
  return names.map((_, depth) => names.slice(0, depth + 1).join("/"));
}

/** The empty path is the session's folder. */
export function parentOf(path: string): string {
  return foldersOf(path).at(-1) ?? "";
}

export function expand(view: FilesView, folders: readonly string[]): FilesView {
  if (folders.every((folder) => view.expanded.has(folder))) return view;
  return { ...view, expanded: new Set([...view.expanded, ...folders]) };
}

/** Closes the folder and every folder under it. */
export function collapse(view: FilesView, folder: string): FilesView {
  const others = [...view.expanded].filter((path) => path !== folder && !path.startsWith(`${folder}/`));
  return { ...view, expanded: new Set(others) };
}
