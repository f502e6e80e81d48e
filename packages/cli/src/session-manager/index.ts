export * from "./entries";
export { damagedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { splitUserMessage, titleWords, type UserWords } from "./text";
