export { fileView, opensInDefaultApp } from "./previews";
export { type ResolvedPath, resolveInside } from "./resolve";
export { FileService, type FileServiceOptions } from "./service";
