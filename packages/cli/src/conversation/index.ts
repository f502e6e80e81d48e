export {
  branchContext,
  contextTokens,
  modelMessages,
  sessionMessageOf,
  usageOf,
  userMessage,
  wasStopped,
} from "./context";
export { Conversation } from "./conversation";
export { EventQueue } from "./event-queue";
export { PLAN_MODE_ON } from "./notes";
export type { ConversationHooks, ModelRequest } from "./parts";
export type { Incoming } from "./queue";
export { askFastModel, fastModel, namedModel } from "./side-request";
export { readSummary } from "./summaries";
export { cutMiddle, joinWithin, TRANSCRIPT_IS_DATA, transcriptText } from "./transcript-text";
