// Turns a session's live events and stored entries into the items of its transcript.
export type { TranscriptEvent } from "./events";
export type { LastReply } from "./items";
export { type MapperOptions, TranscriptMapper } from "./mapper";
