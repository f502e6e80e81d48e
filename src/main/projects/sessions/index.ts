// The session directory: lists the sessions of every workspace, open or stored, and changes them as wholes.
export { type RemoteFolders, SessionDirectory } from "./directory";
export { previewImport } from "./import-preview";
