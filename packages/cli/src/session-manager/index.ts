export * from "./entries";
export { damagedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { ownWords } from "./text";
