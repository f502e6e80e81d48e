import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { comparablePath } from "@tolvan-ai/base";
import { version } from "../../package.json";

export const VERSION: string = version;

/** The folder in a project that holds its settings and resources. */
export const PROJECT_DIR = ".tolvan";

export function expandHome(path: string): string {
  return /^~($|[\\/])/.test(path) ? join(homedir(), path.slice(1)) : path;
}

export function getAgentDir(): string {
  return resolve(expandHome(process.env["TOLVAN_CODING_AGENT_DIR"] || "~/.tolvan/agent"));
}

/** What a project's own folders in the agent folder are called. */
export function folderKey(project: string): string {
  // The hash tells projects of one name apart, and keeps the name short and valid on every system.
  const folder = comparablePath(project);
  const name = basename(folder).replace(/[^\p{L}\p{N}_-]+/gu, "-");
  return `${name.slice(0, 40)}-${createHash("sha256").update(folder).digest("hex").slice(0, 12)}`;
}

/** The package's root folder. This module lies two folders below it as a source file, one as part of the bundle. */
export function getPackageDir(): string {
  const parent = dirname(dirname(fileURLToPath(import.meta.url)));
  return existsSync(join(parent, "package.json")) ? parent : dirname(parent);
}

export function isOffline(): boolean {
  return /^(1|true|yes)$/i.test(process.env["TOLVAN_OFFLINE"] ?? "");
}
