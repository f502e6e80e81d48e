// Whether the first-run setup is due, and the folders that it offers for a first workspace.
import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { isRecord, kindOfPath, readFileStart, samePath, tryParseJson } from "@tolvan-ai/base";

const FOLDERS_READ = 30;
const HEADER_BYTES = 16_384;

/**
 * `onboarded` is false from the setup's first showing until its end: one that was left halfway comes back,
 * although its first steps have made the agent folder look set up.
 */
export function needsOnboarding(agentDir: string, hasModels: boolean, onboarded: boolean | undefined): boolean {
  if (onboarded !== undefined) return !onboarded;
  return !hasModels || !existsSync(join(agentDir, "settings.json"));
}

/** The folders in which the latest sessions ran, newest first, each once, and only those that still exist. */
export async function recentFolders(sessionsDir: string, limit: number): Promise<string[]> {
  if (!existsSync(sessionsDir)) return [];
  const folders: string[] = [];
  for (const place of await latestPlaces(sessionsDir)) {
    // The names begin with their time.
    const newest = (await readdir(place))
      .filter((name) => name.endsWith(".jsonl"))
      .sort()
      .at(-1);
    const cwd = newest && (await headerCwd(join(place, newest)));
    if (cwd && kindOfPath(cwd) === "folder" && !folders.some((folder) => samePath(folder, cwd))) folders.push(cwd);
    if (folders.length === limit) break;
  }
  return folders;
}

/** Sessions lie in one folder for each working folder or, where the user has moved them, all in one. */
async function latestPlaces(sessionsDir: string): Promise<string[]> {
  const inside = (await readdir(sessionsDir, { withFileTypes: true })).filter((entry) => entry.isDirectory());
  const places = [sessionsDir, ...inside.map(({ name }) => join(sessionsDir, name))];
  const dated = await Promise.all(places.map(async (place) => ({ place, changed: (await stat(place)).mtimeMs })));
  return dated
    .sort((a, b) => b.changed - a.changed)
    .slice(0, FOLDERS_READ)
    .map(({ place }) => place);
}

async function headerCwd(file: string): Promise<string | null> {
  const [line = ""] = String(await readFileStart(file, HEADER_BYTES)).split("\n", 1);
  const header = tryParseJson(line);
  return isRecord(header) && header["type"] === "session" && typeof header["cwd"] === "string" ? header["cwd"] : null;
}
