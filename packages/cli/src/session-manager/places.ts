// Where session files lie and what they are called.
import { createHash } from "node:crypto";
import { basename, join } from "node:path";
import { comparablePath } from "@tolvan-ai/base";
import { getAgentDir } from "../environment";
import { SettingsManager } from "../settings";
import type { SessionHeader } from "./entries";

/** The folder that the user has set, else one for each working folder. Read each time: a change needs no restart. */
export function defaultSessionDir(cwd: string): string {
  const agentDir = getAgentDir();
  const chosen = SettingsManager.create(agentDir, agentDir, { projectTrusted: false }).getSessionDir();
  if (chosen) return chosen;
  // The hash tells projects of one name apart, and keeps the name short and valid on every system.
  const folder = comparablePath(cwd);
  const name = basename(folder).replace(/[^\p{L}\p{N}_-]+/gu, "-");
  const hash = createHash("sha256").update(folder).digest("hex").slice(0, 12);
  return join(agentDir, "sessions", `${name.slice(0, 40)}-${hash}`);
}

export function sessionFileName({ timestamp, id }: SessionHeader): string {
  return `${timestamp.replace(/[:.]/g, "-")}_${id}.jsonl`;
}
