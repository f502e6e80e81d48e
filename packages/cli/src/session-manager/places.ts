// Where session files lie and what they are called.
import { join } from "node:path";
import { folderKey, getAgentDir } from "../environment";
import { SettingsManager } from "../settings";
import type { SessionHeader } from "./entries";

/** The folder that the user has set, else one for each working folder. Read each time: a change needs no restart. */
export function defaultSessionDir(cwd: string): string {
  const agentDir = getAgentDir();
  const chosen = SettingsManager.create(agentDir, agentDir, { projectTrusted: false }).getSessionDir();
  return chosen ?? join(agentDir, "sessions", folderKey(cwd));
}

export function sessionFileName({ timestamp, id }: SessionHeader): string {
  return `${timestamp.replace(/[:.]/g, "-")}_${id}.jsonl`;
}
