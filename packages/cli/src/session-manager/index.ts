export * from "./entries";
export { unlistedSessionFiles } from "./list";
export { SessionManager } from "./session-manager";
export { type Goal, saidIn, storedGoal, works } from "./stored-goal";
export { commandLabel, splitUserMessage, titleWords, type UserWords } from "./text";
export { ANSWER_ENTRY, Heard, type Said } from "./words";
