// Forks a session from its file, which leaves the session itself untouched even while it runs.
import { existsSync } from "node:fs";
import { type SessionEntry, SessionManager } from "@tolvan-ai/cli";
import type { ForkPoint } from "../../../shared/workspaces";
import { messageText } from "../../conversation/message-text";

export type ForkPosition = "before" | "at";

function userText(entry: SessionEntry): string | undefined {
  return entry.type === "message" && entry.message.role === "user" ? messageText(entry.message.content) : undefined;
}

export function storedForkPoints(file: string): ForkPoint[] {
  return SessionManager.open(file)
    .getBranch()
    .flatMap((entry) => {
      const text = userText(entry);
      return text === undefined ? [] : [{ entryId: entry.id, text }];
    });
}

/** Forks a stored session. Gives the new one, and the text of the message that it stops before. */
export function forkFile(
  { file, cwd }: { readonly file: string | undefined; readonly cwd: string },
  entryId: string,
  position: ForkPosition,
): { manager: SessionManager; text: string | null } {
  if (!file || !existsSync(file)) {
    throw new Error("This session has not been saved yet. Send a message before forking it.");
  }
  // The fork runs where the session runs, also when the folder that its file records is gone.
  const manager = SessionManager.open(file, undefined, cwd);
  const entry = manager.getEntry(entryId);
  if (!entry) throw new Error(`No entry ${entryId} to fork from.`);
  const text = position === "at" ? null : userText(entry);
  if (text === undefined) throw new Error("Only a user message can be forked before.");
  const last = position === "at" ? entry.id : entry.parentId;
  if (last === null) manager.newSession({ parentSession: file });
  else manager.createBranchedSession(last);
  return { manager, text };
}
