// The files that hold what was too long for a result. Sessions name them, so they outlast the process for a while.
import { randomBytes } from "node:crypto";
import { readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

const DAY_MS = 86_400_000;
const KEPT_MS = 7 * DAY_MS;
const KEPT_BYTES = 1024 ** 3;
const LOOK_AGAIN_MS = 600_000;
const OWN_NAME = /^tolvan-[a-z-]+-[0-9a-f]{16}\.log$/;

let discardedAt = Number.NEGATIVE_INFINITY;

/** The path for a new one. The desktop opens no whole output but one of this name and place. */
export function wholeOutputPath(tool: string): string {
  const now = Date.now();
  if (now - discardedAt > LOOK_AGAIN_MS) {
    discardedAt = now;
    void discardOldOutputs(now - KEPT_MS);
  }
  return join(tmpdir(), `tolvan-${tool}-${randomBytes(8).toString("hex")}.log`);
}

/** Not every system empties its temporary folder. */
async function discardOldOutputs(before: number): Promise<void> {
  const names = await readdir(tmpdir()).catch(() => []);
  const found = names
    .filter((name) => OWN_NAME.test(name))
    .map(async (name) => {
      const path = join(tmpdir(), name);
      // One that is gone by now takes no room.
      const facts = await stat(path).catch(() => null);
      return { path, mtimeMs: facts?.mtimeMs ?? 0, size: facts?.size ?? 0 };
    });
  let kept = 0;
  for (const { path, mtimeMs, size } of (await Promise.all(found)).sort((a, b) => b.mtimeMs - a.mtimeMs)) {
    kept += size;
    // Another user's stays.
    if (mtimeMs < before || kept > KEPT_BYTES) await rm(path, { force: true }).catch(() => {});
  }
}
