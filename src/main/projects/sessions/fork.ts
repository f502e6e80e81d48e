// Forks a session from its file, which leaves the session itself untouched even while it runs.

import { existsSync } from "node:fs";
import { UserError } from "@tolvan-ai/base";
import { type SessionEntry, SessionManager } from "@tolvan-ai/cli";
import { NO_MESSAGE, type WrittenMessage } from "../../../shared/session";
import type { ForkPoint } from "../../../shared/workspaces";
import { writtenMessage } from "../../conversation/message-text";

export type ForkPosition = "before" | "at";

function userMessage(entry: SessionEntry): WrittenMessage | undefined {
  return entry.type === "message" && entry.message.role === "user" ? writtenMessage(entry.message.content) : undefined;
}

/** The user's messages on a branch, each by its own words, or else by what was attached. */
export function forkPoints(branch: readonly SessionEntry[]): ForkPoint[] {
  return branch.flatMap((entry) => {
    const message = userMessage(entry);
    if (!message) return [];
    return { entryId: entry.id, text: message.text || message.attachments.map(({ name }) => name).join(", ") };
  });
}

/** Forks a stored session. Gives the new one, and the message that it stops before. */
export async function forkFile(
  { file, cwd }: { readonly file: string | undefined; readonly cwd: string },
  entryId: string,
  position: ForkPosition,
): Promise<{ manager: SessionManager; message: WrittenMessage }> {
  if (!file || !existsSync(file)) {
    throw new UserError({ key: "failure.nothingToFork" });
  }
  // The fork runs where the session runs, also when the folder that its file records is gone.
  const manager = await SessionManager.load(file, cwd);
  const entry = manager.getEntry(entryId);
  if (!entry) throw new Error(`No entry ${entryId} to fork from.`);
  const message = position === "at" ? NO_MESSAGE : userMessage(entry);
  if (!message) throw new Error("Only a user message can be forked before.");
  const last = position === "at" ? manager.endOf(entry.id) : entry.parentId;
  if (last === null) manager.newSession({ parentSession: file });
  else manager.createBranchedSession(last);
  return { manager, message };
}
