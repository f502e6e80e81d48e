// Temporary folders for tests.
import { mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import { onTestFinished } from "vitest";
import { type Files, writeFiles } from "./write-files";

export { writeFiles };

/** With the id of the test that has used each. */
const spent = new Map<string, string>();

/**
 * Removes a folder of the running test when a later one has ended, or with the run. A quit does not end this process as
 * it ends a user's, so work that was under way goes on for a moment, and would fail where its folder is gone.
 */
export function discardLater(folder: string): void {
  onTestFinished(({ task }) => {
    for (const [older, user] of spent) if (user !== task.id && spent.delete(older)) discardFolder(older);
    spent.set(folder, task.id);
  });
}

/** A new folder with these files, for the running test. */
export function tempFolder(files: Files = {}): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-test-")));
  discardLater(folder);
  writeFiles(folder, files);
  return folder;
}
