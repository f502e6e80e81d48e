// Temporary folders for tests.
import { mkdtempSync, realpathSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { discardLater } from "@tolvan-ai/base/testing";
import { type Files, writeFiles } from "./write-files";

export { writeFiles };

/** A new folder with these files, for the running test. */
export function tempFolder(files: Files = {}): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "tolvan-test-")));
  discardLater(folder);
  writeFiles(folder, files);
  return folder;
}
