/*
 * Builds a throwaway tree of tiny TypeScript files, hands its root and relative paths to a
 * callback, and deletes it however the callback ends.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const FILES_PER_FOLDER = 25;
const FOLDERS_PER_PACKAGE = 40;

/** Runs `work` on a temporary project of this many small files. */
export async function withLargeFolder<Result>(
  count: number,
  work: (root: string, paths: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const root = mkdtempSync(join(tmpdir(), "tolvan-bench-"));
  try {
    const paths = Array.from({ length: count }, (_, file) => {
      // File 1,030 falls in module 41, and so in package 1.
      const number = Math.floor(file / FILES_PER_FOLDER);
      const folder = `package-${Math.floor(number / FOLDERS_PER_PACKAGE)}/module-${number}`;
      if (file % FILES_PER_FOLDER === 0) mkdirSync(join(root, folder), { recursive: true });
      writeFileSync(join(root, folder, `source-${file}.ts`), "export {};\n");
      return `${folder}/source-${file}.ts`;
    });
    // The await matters: without it the folder would be removed while the work still runs.
    return await work(root, paths);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}
