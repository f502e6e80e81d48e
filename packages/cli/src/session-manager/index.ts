export * from "./entries";
export { SessionManager } from "./session-manager";
export { ownWords } from "./text";
export { damagedSessionFiles } from "./list";
