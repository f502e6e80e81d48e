// Runs once around all tests: what they and their programs put into the temporary folder goes with the run.
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

export function setup(): () => void {
  // A short name: sockets are made below it, and their paths end at about a hundred bytes.
  const folder = mkdtempSync(join(tmpdir(), "tolvan-"));
  chmodSync(folder, 0o1777); // some tests start programs as another user
  process.env[process.platform === "win32" ? "TEMP" : "TMPDIR"] = folder;
  // The browser of a program that the last test has killed ends within seconds, and writes until then.
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}
