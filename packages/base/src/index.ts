// What needs Node. The rest is in "./portable", and is offered here too.

export { readJsonObject, updateJsonFile, updateJsonFileSync, withFileLock } from "./json-file";
export { comparablePath, isInside, kindOfPath, realPath, samePath, withPathLock } from "./paths";
export { boundedMatcher, TOO_SLOW } from "./patterns";
export * from "./portable";
export * from "./programs";
export {
  BINARY_PROBE_BYTES,
  FileRefusedError,
  MAX_FILE_BYTES,
  readFileChunks,
  readFileStart,
  readRegularFile,
  readRegularFileSync,
  readTextFile,
  readTextFileSync,
  requireRegular,
} from "./read-file";
export { recordSplitter } from "./record-splitter";
export { readStoredText, readStoredTextSync, whyUnread } from "./stored-text";
export { whenFree } from "./when-free";
export { inTermsOf, type WriteOptions, writeFileAtomic, writeFileAtomicSync } from "./write-file";
