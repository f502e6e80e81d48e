import { useEffect } from "react";
import { keepDraft } from "../../keep-draft";

/** Has the main process keep the message for as long as its dialog is open. */
export function useKeptCommitMessage(sessionId: string, text: string): void {
  useEffect(() => keepDraft({ kind: "commit-message", sessionId, text }), [sessionId, text]);
  useEffect(() => () => keepDraft({ kind: "commit-message", sessionId, text: "" }), [sessionId]);
}
