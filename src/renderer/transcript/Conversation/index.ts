export { Conversation, type ConversationHandle, type Reader } from "./Conversation";
