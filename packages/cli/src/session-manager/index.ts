export * from "./entries";
export { damagedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { ANSWER_ENTRY, saidByUser, splitUserMessage, titleWords, type UserWords } from "./text";
