// The message of a commit that a session has not made yet: typed, drafted, or refused together with its commit. It
// outlasts the dialog, and the main process keeps it for when the window has gone.
import { keepDraft } from "../keep-draft";
import { createSessionStore } from "../session-store";

const { update, useValue } = createSessionStore("");

export { useValue as useUnfinishedMessage };

export function setUnfinishedMessage(sessionId: string, text: string): void {
  adoptUnfinishedMessage(sessionId, text);
  keepDraft({ kind: "commit-message", sessionId, text });
}

/** Takes over one that the main process keeps already. */
export function adoptUnfinishedMessage(sessionId: string, text: string): void {
  update(sessionId, () => text);
}
