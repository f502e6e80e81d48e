/*
 * Simulates a locked folder by making renameSync fail, to see when move tries again and when it
 * gives up.
 */
import fs, { existsSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder } from "../../src/testing/folders";
import { move } from "./targets.js";

test("on Windows a new folder moves once the virus scanner has let go of it", async () => {
  const folder = tempFolder({ "new/index.js": "" });
  const rename = vi.spyOn(fs, "renameSync");
  // targets.js imports renameSync by name, and that binding sees the spy only after this call.
  syncBuiltinESMExports();
  onTestFinished(() => {
    rename.mockRestore();
    syncBuiltinESMExports();
  });
  const inUse = () => {
    throw new Error("EPERM: operation not permitted, rename");
  };
  // Two failures, then the real rename: move waits 100 ms twice, far below its limit of ten
  // seconds.
  rename.mockImplementationOnce(inUse).mockImplementationOnce(inUse);
  await move(join(folder, "new"), join(folder, "dist"), "win32");
  expect(existsSync(join(folder, "dist/index.js"))).toBe(true);
  rename.mockImplementationOnce(inUse);
  await expect(move(join(folder, "dist"), join(folder, "new"), "linux")).rejects.toThrow("EPERM");
});
