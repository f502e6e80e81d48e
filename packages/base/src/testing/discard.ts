// Apart from the rest of the support for tests, since benchmarks use it too and have no test runner.
import { rmSync } from "node:fs";

/**
 * Removes a test's temporary folder. A program that is just ending may still write there, as a shell that was hung up
 * writes its history; that rest goes with the folder of the whole run.
 */
export function discardFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    if (Object(error).code !== "ENOTEMPTY") throw error;
  }
}
