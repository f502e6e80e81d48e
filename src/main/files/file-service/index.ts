// Listing, reading and saving the files of a session's folder.
export { fileView, opensInDefaultApp } from "./previews";
export { type ResolvedPath, resolveInside } from "./resolve";
export { FileService, type FileServiceOptions } from "./service";
