export { branchContext, contextTokens, modelMessages, sessionMessageOf, usageOf, userMessage } from "./context";
export { Conversation } from "./conversation";
export { EventLine } from "./event-line";
export type { ConversationHooks, ConversationParts, ModelRequest } from "./parts";
export type { Incoming, QueuedTexts } from "./queue";
export { cutMiddle, TRANSCRIPT_IS_DATA, transcriptText } from "./transcript-text";
