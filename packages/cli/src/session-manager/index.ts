export * from "./entries";
export { damagedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { ANSWER_ENTRY, commandLabel, saidByUser, splitUserMessage, titleWords, type UserWords } from "./text";
