export { FolderWatcher } from "./folder-watcher";
export { type FolderWatch, watchFolder } from "./watch-folder";
