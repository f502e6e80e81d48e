/*
 * Runs `watchFolder` on real folders and repositories and waits for the names it reports. Notices
 * arrive at a time of the system's choosing, so the tests poll the collected names and do not
 * expect them right after a write.
 */
import { mkdirSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { tempFolder, writeFiles } from "../../../testing/folders";
import { tempRepository } from "../../../testing/git";
import { watchFolder } from ".";

async function watched(folder: string) {
  const names: unknown[] = [];
  const note = (name: unknown) => names.push(name);
  // Errors land in `names` as well, where an exact comparison would show them. The last argument
  // says that no ignored folder is wanted.
  const handle = watchFolder(folder, note, note, () => false);
  onTestFinished(() => handle.close());
  // A change made before the watch is ready could go unnoticed.
  await handle.ready;
  const noticed = (path: string) => expect.poll(() => names).toContain(path);
  return {
    names,
    noticed,
    write(path: string) {
      writeFiles(folder, { [path]: "changed" });
      return noticed(path);
    },
  };
}

describe("watching a folder", () => {
  test("follows folders as they come, move and are replaced", async () => {
    const folder = tempFolder({ "old/deep/a": "" });
    const { write, noticed } = await watched(folder);
    await write("old/deep/a");
    // The file comes along with its folders, before these can have a watch of their own.
    await write("new/deep/made-at-once");
    await write("new/deep/made-later");
    renameSync(join(folder, "old"), join(folder, "moved"));
    await noticed("moved");
    await write("moved/deep/b");
    rmSync(join(folder, "new"), { recursive: true });
    mkdirSync(join(folder, "new"));
    await write("new/again");
  });

  test.runIf(process.platform === "linux")("leaves out what git ignores, for as long as it does", async () => {
    // The inner file takes back `logs`, so that folder must be watched although the root's rules
    // ignore it.
    const repo = tempRepository({ ".gitignore": "dist\nlogs\n", "app/.gitignore": "!logs\n" });
    const ignored = { "dist/a": "", "node_modules/x/a": "", "private/a": "" };
    const app = join(repo.root, "app");
    writeFiles(app, { ...ignored, "logs/a": "" });
    repo.write({ ".git/info/exclude": "/app/private/\n" });
    const { names, write } = await watched(app);
    // Written before `logs/a`, so notices of these would be expected ahead of the one awaited
    // next.
    writeFiles(app, ignored);
    await write("logs/a");
    expect(new Set(names)).toEqual(new Set(["logs/a"]));

    writeFiles(app, { ".gitignore": "!dist\n" });
    await expect
      .poll(() => {
        // Repeated on each poll, since the watch on `dist` starts at some unknown moment after the
        // rules change.
        writeFiles(app, { "dist/a": "" });
        return names;
      })
      .toContain("dist/a");
  });

  test("notices the index of a worktree, which lies elsewhere", async () => {
    const repo = tempRepository({ a: "1\n" });
    const worktree = tempFolder();
    repo.git("worktree", "add", "-q", "--detach", worktree);
    const { write, noticed } = await watched(worktree);
    await write("a");
    repo.git("-C", worktree, "add", "a");
    // The index lies outside the worktree, but is reported under the name it would have in a plain
    // repository.
    await noticed(".git/index");
  });
});
