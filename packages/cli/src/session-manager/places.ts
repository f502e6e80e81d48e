// Where session files lie and what they are called.
import { createHash } from "node:crypto";
import { basename, join } from "node:path";
import { getAgentDir } from "../environment";
import { comparablePath } from "../paths";
import type { SessionHeader } from "./entries";

/** The hash tells projects of one name apart, and keeps the name short and valid on every system. */
export function defaultSessionDir(cwd: string): string {
  const folder = comparablePath(cwd);
  const name = basename(folder).replace(/[^\p{L}\p{N}_-]+/gu, "-");
  const hash = createHash("sha256").update(folder).digest("hex").slice(0, 12);
  return join(getAgentDir(), "sessions", `${name.slice(0, 40)}-${hash}`);
}

export function sessionFileName({ timestamp, id }: SessionHeader): string {
  return `${timestamp.replace(/[:.]/g, "-")}_${id}.jsonl`;
}
