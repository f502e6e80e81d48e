// Tells when the files of a folder change.
export { FolderWatcher } from "./folder-watcher";
export { type FolderWatch, watchFolder } from "./system-watch";
