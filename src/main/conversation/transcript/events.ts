// The session events by which a transcript changes.
import type { SessionEvent } from "../../../shared/session";
import type { TranscriptItem } from "../../../shared/transcript";

/** The session events that the mapper makes. */
export type TranscriptEvent = Extract<
  SessionEvent,
  { kind: "item_added" | "item_changed" | "text_delta" | "run" | "activity" | "run_activity" }
>;

export function added(item: TranscriptItem | undefined): TranscriptEvent[] {
  return item ? [{ kind: "item_added", item }] : [];
}

export function changed(item: TranscriptItem | undefined): TranscriptEvent[] {
  return item ? [{ kind: "item_changed", item }] : [];
}
