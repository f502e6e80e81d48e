// Runs once around all tests: keeps them away from the developer's repository, git configuration and proxy, and takes
// with it what they and their programs put into the temporary folder.
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const MOST_TRIES = 50;
/** In a hook git names the developer's repository here, and every git of a test would follow it whatever its folder. */
const OF_THE_DEVELOPER = /^GIT_(?!SSL_)|_proxy$/i;

export function setup(): () => Promise<void> {
  for (const name of Object.keys(process.env)) if (OF_THE_DEVELOPER.test(name)) delete process.env[name];
  Object.assign(process.env, { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: "1" });
  // A short name: sockets are made below it, and their paths end at about a hundred bytes.
  const folder = mkdtempSync(join(tmpdir(), "tolvan-"));
  chmodSync(folder, 0o1777); // some tests start programs as another user
  process.env[process.platform === "win32" ? "TEMP" : "TMPDIR"] = folder;
  return () => remove(folder);
}

/**
 * The browser of a program that the last test has killed ends within seconds, and writes until then. With `maxRetries`
 * only the folder itself would be tried again, and not what has come into it.
 */
async function remove(folder: string, tries = 1): Promise<void> {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    if (tries === MOST_TRIES) throw error;
    await sleep(100);
    return remove(folder, tries + 1);
  }
}
