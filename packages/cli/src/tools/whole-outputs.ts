// The files that hold what was too long for a result. Sessions name them, so they outlast the process for a while.
import { randomBytes } from "node:crypto";
import { readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

const DAY_MS = 86_400_000;
const KEPT_MS = 7 * DAY_MS;
const OWN_NAME = /^tolvan-[a-z-]+-[0-9a-f]{16}\.log$/;

let discardedAt = Number.NEGATIVE_INFINITY;

/** The path for a new one. The desktop opens no whole output but one of this name and place. */
export function wholeOutputPath(tool: string): string {
  const now = Date.now();
  if (now - discardedAt > DAY_MS) {
    discardedAt = now;
    void discardOldOutputs(now - KEPT_MS);
  }
  return join(tmpdir(), `tolvan-${tool}-${randomBytes(8).toString("hex")}.log`);
}

/** Not every system empties its temporary folder. */
async function discardOldOutputs(before: number): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => []);
  for (const name of names.filter((each) => OWN_NAME.test(each))) {
    const path = join(tmpdir(), name);
    try {
      if ((await stat(path)).mtimeMs < before) await rm(path);
    } catch {
      // Another user's, or gone by now.
    }
  }
}
