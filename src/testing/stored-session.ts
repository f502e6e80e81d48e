// A session that lies on disk before the application looks: the quick way to a long or an unusual conversation.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type SessionEntry, SessionManager } from "@tolvan-ai/cli";
import type { RunningApp } from "./app";
import { type Files, writeFiles } from "./write-files";

/** Writes the file where the folder's sessions are looked for, and gives the session's id. */
export function storeSession(folder: string, entries: readonly SessionEntry[], sessionDir?: string): string {
  const manager = SessionManager.create(folder, sessionDir);
  const header = manager.getHeader();
  const file = join(manager.getSessionDir(), `${header.id}.jsonl`);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, [header, ...entries].map((line) => `${JSON.stringify(line)}\n`).join(""));
  return header.id;
}

/** Adds a project whose one session holds the entries, and shows that session. */
export async function openStoredSession(app: RunningApp, entries: readonly SessionEntry[], files: Files = {}) {
  const folder = join(app.home, "project");
  mkdirSync(folder, { recursive: true });
  writeFiles(folder, files);
  const sessionId = storeSession(folder, entries);
  const { workspaceId } = await app.addProject();
  await app.page.click(".sidebar-session");
  await app.page.see(".transcript-row");
  return { sessionId, workspaceId, folder };
}
