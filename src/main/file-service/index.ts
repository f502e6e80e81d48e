export { folderListing, ignoredPath } from "./listing";
export { contentHash, fileView, opensInDefaultApp, saveText } from "./previews";
export { type ResolvedPath, resolveInside } from "./resolve";
export { FileService, type FileServiceOptions } from "./service";
