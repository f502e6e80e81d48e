export { type FileChange, TURN_FILES_ENTRY } from "./record";
export { readSnapshot } from "./snapshots";
export { TurnFiles } from "./turn-files";
