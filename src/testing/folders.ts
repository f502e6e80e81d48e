// Temporary folders for tests.
import { mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { discardFolder } from "@tolvan-ai/base/testing/discard";
import { onTestFinished } from "vitest";
import { type Files, writeFiles } from "./write-files";

export { writeFiles };

/** A new folder with these files, removed when the running test ends. */
export function tempFolder(files: Files = {}): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-test-")));
  onTestFinished(() => discardFolder(folder));
  writeFiles(folder, files);
  return folder;
}
