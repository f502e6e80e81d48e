// Turns a session's live events and stored entries into the items of its transcript.
export type { TranscriptEvent } from "./events";

export { TranscriptMapper } from "./mapper";
