import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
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

/** The package's root folder. This module lies two folders below it as a source file, one as part of the bundle. */
export function getPackageDir(): string {
  const parent = dirname(dirname(fileURLToPath(import.meta.url)));
  return existsSync(join(parent, "package.json")) ? parent : dirname(parent);
}

export function isOffline(): boolean {
  return /^(1|true|yes)$/i.test(process.env["TOLVAN_OFFLINE"] ?? "");
}
