export * from "./entries";
export { damagedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { ownWords, splitUserMessage, type UserWords } from "./text";
