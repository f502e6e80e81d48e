// Listing, reading and saving the files of a session's folder.
export { folderEntry, folderListing } from "./listing";
export { fileView, opensInDefaultApp, saveText } from "./previews";
export { outsideError, type ResolvedPath, resolveInside } from "./resolve";
export { FileService, type FileServiceOptions, SEARCH_LIMIT, STATUS_TTL_MS } from "./service";
