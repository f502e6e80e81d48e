/*
 * Runs the git service against real repositories in temporary folders and checks what it reports
 * of them. Most tests share one service and name the folder in each call. Where the behaviour
 * itself must be observed, a test builds its own service around a wrapped tool runner or file
 * reader, which counts reads or records time limits and passes the work on.
 */
import { EventEmitter, once } from "node:events";
import { rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import type { ChangeScope } from "../../../shared/changes";
import { tempFolder } from "../../../testing/folders";
import { addBareRemote, stubEnv, tempRepository } from "../../../testing/git";
import { runTool } from "../tool-runner";
import { type GitFiles, GitService, localGitFiles } from ".";

const service = new GitService(runTool);
const UNCOMMITTED = { kind: "uncommitted" } as const;

/**
 * Turns each file into one line of text, "path status staged counts", so that a whole listing
 * compares at a glance. Any result but a repository throws, which names the kind in the failure
 * instead of comparing undefined rows.
 */
async function read(folder: string, scope: ChangeScope = UNCOMMITTED, lastTurn: string[] = []) {
  const result = await service.read(folder, scope, lastTurn);
  if (result.kind !== "repo") throw new Error(`Read as ${result.kind}.`);
  const rows = result.files.map(
    (file) =>
      `${file.path} ${file.status} ${file.staged} ${file.binary ? "binary" : `+${file.additions} -${file.deletions}`}`,
  );
  return { ...result, rows };
}

/**
 * Leaves out context lines. A diff without text gives its kind instead, such as "none" or
 * "binary".
 */
async function changedLines(folder: string, scope: ChangeScope, path: string) {
  const diff = await service.diff(folder, scope, path);
  if (diff.kind !== "text") return diff.kind;
  return diff.hunks
    .flatMap((hunk) => hunk.lines)
    .flatMap(({ kind, text }) => (kind === "ctx" ? [] : `${kind} ${text}`));
}

describe("reading changes", () => {
  test("lists each scope with its own statuses, counts and diffs", async () => {
    // The file named HEAD makes a revision and a path look alike, so a git call that does not end
    // its revisions with "--" would fail here.
    const repo = tempRepository({ both: "1\n", old: "moved\n", "logo.png": "\0a", HEAD: "a file\n" });
    repo.git("mv", "old", "new");
    // Staging between the two writes splits the change: the index has 2 in place of 1, and only
    // the disk has the 3. That makes the file "partly" staged.
    repo.write({ both: "2\n" });
    repo.git("add", "both");
    repo.write({
      both: "2\n3\n",
      "logo.png": "\0b",
      fresh: "a\nb",
      "zero.bin": "a\0",
      "huge.txt": "x".repeat(1_048_577),
    });

    const all = await read(repo.root);
    // The move shows as one deleted and one added file. "fresh" has one line feed and an
    // unfinished last line, hence +2. "huge.txt" is one byte over the limit of 1,048,576 and so
    // counts as binary.
    expect(all.rows).toEqual([
      "both modified partly +2 -1",
      "logo.png modified none binary",
      "new added all +1 -0",
      "old deleted all +0 -1",
      "fresh untracked none +2 -0",
      "huge.txt untracked none binary",
      "zero.bin untracked none binary",
    ]);
    // Staged and unstaged add up to 8, not 7, because "both" is in each of them.
    expect(all.repo.counts).toEqual({
      lastTurn: 0,
      uncommitted: 7,
      unstaged: 5,
      staged: 3,
      branch: null,
      conflicted: 0,
    });
    // Staged compares the index with the last commit, 1 to 2. Unstaged compares the disk with the
    // index, which leaves only the added 3.
    expect((await read(repo.root, { kind: "staged" })).rows[0]).toBe("both modified partly +1 -1");
    expect((await read(repo.root, { kind: "unstaged" })).rows[0]).toBe("both modified partly +1 -0");
    expect(await changedLines(repo.root, { kind: "staged" }, "both")).toEqual(["del 1", "add 2"]);
    expect(await changedLines(repo.root, { kind: "unstaged" }, "both")).toEqual(["add 3"]);
    // A new file is in no index yet, so the staged scope has nothing to show for it.
    expect(await changedLines(repo.root, { kind: "staged" }, "fresh")).toBe("none");
    expect(await changedLines(repo.root, UNCOMMITTED, "fresh")).toEqual(["add a", "add b"]);
    expect(await changedLines(repo.root, UNCOMMITTED, "logo.png")).toBe("binary");
  });

  test("reads many new files at the same time, since a server takes long to answer for each", async () => {
    const { root, write } = tempRepository({});
    write(Object.fromEntries(Array.from({ length: 100 }, (_, at) => [`new${at}`, "a\n"])));
    let asked = 0;
    const asking = new EventEmitter();
    // The listener must exist before the first read, since an event without a listener is lost.
    const all = once(asking, "all");
    // No read ends before the hundredth has been asked for. Reading in turn, or in smaller
    // batches, would hang here until the test times out.
    const read: GitFiles["read"] = async (file) => {
      if (++asked === 100) asking.emit("all");
      await all;
      return localGitFiles.read(file);
    };
    const slow = new GitService(runTool, { ...localGitFiles, read });
    expect(await slow.read(root, UNCOMMITTED, [])).toMatchObject({ files: Array(100).fill({ additions: 1 }) });
  });

  test("waits for no answer longer than a user does, since a configuration can name a pipe", async () => {
    const { root } = tempRepository({ a: "1\n" });
    const limits: number[] = [];
    const impatient = new GitService((tool, request) => {
      // A call without a limit counts as endless, so it fails the check below as well.
      limits.push(request.timeoutMs ?? Infinity);
      return runTool(tool, request);
    });
    await Promise.all([impatient.read(root, UNCOMMITTED, []), impatient.treeStatus(root), impatient.commits(root)]);
    expect(Math.max(...limits)).toBeLessThanOrEqual(20_000);
  });

  test("shows neither in a diff nor to the model what a new link points to", async () => {
    const repo = tempRepository({});
    // The link's target lies outside the repository, so its text could only appear if a read
    // followed the link.
    symlinkSync(join(tempFolder({ key: "secret\n" }), "key"), join(repo.root, "link"));
    expect(await changedLines(repo.root, UNCOMMITTED, "link")).toBe("binary");
    expect((await service.changeForMessage(repo.root, true)).diff).not.toContain("secret");
  });

  test("reads a repository without commits", async () => {
    const repo = tempRepository();
    repo.write({ a: "1\n2\n" });
    repo.git("add", "a");
    expect(await read(repo.root, { kind: "staged" })).toMatchObject({
      repo: { branch: "main", head: null, pushTo: null, defaultBranch: null },
      rows: ["a added all +2 -0"],
    });
    // Asking git for a log would fail before the first commit; an empty list is expected instead.
    expect(await service.commits(repo.root)).toEqual([]);
  });

  test("compares a branch with the remote's default branch, and a commit with its parent", async () => {
    const repo = tempRepository({ a: "1\n" });
    // Another remote comes first, so taking simply the first one would give the wrong answer.
    addBareRemote(repo, "backup");
    addBareRemote(repo);
    // The remote's default branch gets a name that no local branch has. The later commit on main
    // is not pushed, so topic differs from trunk in both a and b.
    repo.git("push", "-q", "origin", "main:trunk");
    repo.git("remote", "set-head", "origin", "trunk");
    repo.commit({ b: "on main\n" });
    repo.git("switch", "-c", "topic");
    repo.commit({ a: "2\n" }, "Second change");

    expect(await read(repo.root, { kind: "branch" })).toMatchObject({
      repo: { defaultBranch: "trunk", pushTo: "origin/topic", ahead: null, counts: { branch: 2 } },
      rows: ["a modified null +1 -1", "b added null +1 -0"],
    });
    expect(await service.comparison(repo.root, { kind: "branch" }, "a")).toMatchObject({ defaultBranch: "trunk" });
    const commits = await service.commits(repo.root);
    expect(commits[0]).toMatchObject({ subject: "Second change", author: "Ada" });
    // Commits come newest first. The last of the three has no parent, and its file must still show
    // as added.
    const [newest, , first] = commits.map(({ sha }) => ({ kind: "commit", sha }) as const);
    expect((await read(repo.root, newest)).rows).toEqual(["a modified null +1 -1"]);
    expect((await read(repo.root, first)).rows).toEqual(["a added null +1 -0"]);
    repo.git("switch", "--detach");
    expect((await read(repo.root)).repo).toMatchObject({ branch: null, pushTo: null });
  });

  test("reads a whole repository from a subfolder, and marks only that folder's files", async () => {
    const repo = tempRepository({ top: "1\n", "app/gone": "1\n", "app/..x": "1\n", ".gitignore": "build\n" });
    // "..x" starts like a way out of the folder but is an ordinary name, and "application" starts
    // with "app" without lying in it.
    repo.write({ top: "2\n", "app/..x": "2\n", "app/build/out": "", "application/new": "" });
    rmSync(join(repo.root, "app/gone"));
    // Reached through a link, the folder's path does not begin with the repository's root until
    // both are resolved.
    const app = join(tempFolder(), "link");
    symlinkSync(join(repo.root, "app"), app);

    // "gone" no longer exists and must still be matched. The path elsewhere shares only its last
    // part with the changed "top", which must stay out.
    const lastTurn = await read(app, { kind: "last-turn" }, [join(app, "gone"), join(app, "..x"), "/elsewhere/top"]);
    expect(lastTurn.rows).toEqual(["app/..x modified none +1 -1", "app/gone deleted none +0 -1"]);
    expect(await service.treeStatus(app)).toEqual({
      changed: new Map(Object.entries({ "..x": "modified", gone: "deleted" })),
      ignored: new Set(["build/"]),
    });
    expect([await service.comparisonPath(app, "app/..x"), await service.comparisonPath(app, "top")]).toEqual([
      "..x",
      null,
    ]);
    expect(await service.comparisonRepoPath(app, "..x")).toBe("app/..x");
    await expect(service.comparisonRepoPath(app, "../top")).rejects.toThrow("../top is outside the repository.");
    await expect(service.comparison(app, UNCOMMITTED, "../x")).rejects.toThrow("../x is outside the repository.");
  });

  test("cuts long lists and refuses huge diffs", async () => {
    const repo = tempRepository({ long: "" });
    repo.write({
      long: "x\n".repeat(20_001),
      new: "x\n".repeat(20_001),
      ...Object.fromEntries(Array.from({ length: 1_003 }, (_, n) => [`f${n}`, ""])),
    });
    // The 1,003 small files, "long" and "new" make 1,005. The list stops at 1,000, while the count
    // covers them all.
    const { files, more, repo: state } = await read(repo.root);
    expect([files.length, more, state.counts.uncommitted]).toEqual([1_000, 5, 1_005]);
    for (const path of ["long", "new"]) {
      // One line over the limit of 20,000 is enough. "new" has only 40,002 bytes, so it is read
      // and refused for its lines, not taken for binary.
      expect(await service.diff(repo.root, UNCOMMITTED, path)).toEqual({
        kind: "large",
        additions: 20_001,
        deletions: 0,
      });
    }
  });

  test("says when there is no repository, or no git", async () => {
    const folder = tempFolder();
    expect(await service.read(folder, UNCOMMITTED, [])).toEqual({ kind: "not-repo" });
    expect(await service.commit(folder, "x", true)).toEqual({ kind: "failed", failure: { kind: "not-repo" } });
    await expect(service.stage(folder, "a", null)).rejects.toThrow("This folder is not in a git repository.");
    const damaged = tempRepository({ "src/a": "" });
    damaged.write({ ".git/config": "[core" });
    expect(await service.read(join(damaged.root, "src"), UNCOMMITTED, [])).toEqual({
      kind: "not-repo",
      refusal: expect.stringContaining("bad config"),
    });
    // This comes last, since the steps before it need git. The folder is empty, so no program is
    // found on the path.
    stubEnv("PATH", folder);
    expect(await service.read(folder, UNCOMMITTED, [])).toEqual({ kind: "no-git" });
    await expect(service.init(folder)).rejects.toThrow("Git is not installed.");
  });
});
