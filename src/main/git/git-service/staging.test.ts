/*
 * Exercises staging, unstaging, reverting and committing through the service against real git in
 * throwaway repositories. A test commits a starting state, edits files on disk, calls the service,
 * and then compares git's short status, the index and the disk with what should be left. Hunk
 * tests first take an id from the service's diff and hand it back to a write, so diff and write
 * must agree on ids. Refusals are checked together with what they leave behind, because a refused
 * call may still have done part of its work.
 */
import { chmodSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import type { ChangeScope } from "../../../shared/changes";
import { type TestRepository, tempRepository } from "../../../testing/git";
import { runTool } from "../tool-runner";
import { GitService } from ".";

/**
 * Built without a `programs` argument, so the "hooks-only" default applies: reads and changes here
 * go through `withoutPrograms`, while commits may run hooks.
 */
const service = new GitService(runTool);
const UNCOMMITTED = { kind: "uncommitted" } as const;
const UNSTAGED = { kind: "unstaged" } as const;
const STAGED = { kind: "staged" } as const;
/**
 * Eight unchanged lines keep an edit above and an edit below in separate hunks: with git's usual
 * three lines of context on each side, 3 + 3 is less than 8.
 */
const GAP = "1\n2\n3\n4\n5\n6\n7\n8\n";

/**
 * Hunk ids belong to the diff of one scope, so the scope must match the call that uses the id. A
 * missing hunk throws here, because a null passed on would mean the whole file.
 */
async function hunk(repo: TestRepository, scope: ChangeScope, path: string, index: number): Promise<string> {
  const diff = await service.diff(repo.root, scope, path);
  const id = diff.kind === "text" && diff.hunks[index]?.id;
  if (!id) throw new Error(`${path} has no hunk ${index}.`);
  return id;
}

/**
 * The first letter of a line is the index, the second the disk, so " M" is unstaged and "M "
 * staged. `-uall` names untracked files one by one instead of by folder, and the filter turns the
 * output of an unchanged repository into [] rather than [""].
 */
function status(repo: TestRepository): string[] {
  return repo.git("status", "--porcelain", "-uall").split("\n").filter(Boolean);
}

describe("hunks", () => {
  // Each name breaks a different shortcut: splitting at spaces or lines, git's quoting of paths,
  // reading a leading dash as an option or leading dots as a parent folder, and pathspec globs or
  // magic.
  test.each(["two words", "quo\"te's", "line\nbreak", "漢字 é", "-rf", "..x", "*", ":(top)"])(
    "are staged, unstaged and reverted one at a time in a file named %j",
    async (path) => {
      // The first line ends in CRLF and the last has no line break, so both hunks also show
      // whether line endings survive. The edited bystander reveals a path that matches too much,
      // as "*" would.
      const repo = tempRepository({ [path]: `a\r\n${GAP}z`, bystander: "1\n" });
      repo.write({ [path]: `A\r\n${GAP}Z`, bystander: "2\n" });
      await service.stage(repo.root, path, await hunk(repo, UNSTAGED, path, 1));
      expect(repo.git("show", `:0:${path}`)).toBe(`a\r\n${GAP}Z`);

      // The index now holds a and Z while the disk holds A and Z. Undoing the first change in both
      // places is refused as long as the two differ.
      const first = await hunk(repo, UNCOMMITTED, path, 0);
      await expect(service.revert(repo.root, UNCOMMITTED, path, first)).rejects.toThrow("is partly staged");
      await service.unstage(repo.root, path, await hunk(repo, STAGED, path, 0));
      expect(repo.git("diff", "--cached")).toBe("");

      // Staging the whole file makes index and disk equal, which lifts the refusal. The id in
      // `first` still works, since it came from the comparison of the last commit with the disk,
      // and neither has changed.
      await service.stage(repo.root, path, null);
      await service.revert(repo.root, UNCOMMITTED, path, first);
      expect([repo.read(path), repo.git("show", `:0:${path}`)]).toEqual([`a\r\n${GAP}Z`, `a\r\n${GAP}Z`]);
      await service.revert(repo.root, UNCOMMITTED, path, null);
      expect(status(repo)).toEqual([" M bystander"]);
    },
  );

  test("land in their own block when the next one reads the same", async () => {
    const block = (word: string) => `${GAP}${word}\n${GAP}`;
    const added = "new\n".repeat(17);
    const repo = tempRepository({ f: `top\n${block("same")}${block("same")}${block("same")}` });
    repo.write({ f: `${added}top\n${block("same")}${block("changed")}${block("same")}` });
    await service.stage(repo.root, "f", await hunk(repo, UNSTAGED, "f", 1));
    expect(`${repo.git("show", ":f")}\n`).toBe(`top\n${block("same")}${block("changed")}${block("same")}`);

    repo.commit({ f: `top\n${block("changed")}${block("same")}` });
    repo.write({ f: `${added}top\n${block("changed")}${block("changed")}` });
    await service.revert(repo.root, UNSTAGED, "f", await hunk(repo, UNSTAGED, "f", 1));
    expect(repo.read("f")).toBe(`${added}top\n${block("changed")}${block("same")}`);
  });

  test("land in their place whatever the user's settings make of a diff", async () => {
    const repo = tempRepository({ f: `a\n\ngone\n\n${GAP}` });
    // Zero context would leave a hunk nothing to be matched by, and the second setting drops the
    // leading space from empty context lines. The blank lines around "gone" make that second
    // setting matter.
    repo.git("config", "diff.context", "0");
    repo.git("config", "diff.suppressBlankEmpty", "true");
    repo.write({ f: `a\n\n\n${GAP}` });
    await service.revert(repo.root, UNSTAGED, "f", await hunk(repo, UNSTAGED, "f", 0));
    expect(repo.read("f")).toBe(`a\n\ngone\n\n${GAP}`);
  });

  test("are refused when the file has changed since, or is not UTF-8", async () => {
    const latin = (text: string) => Buffer.from(text, "latin1");
    const repo = tempRepository({ f: "a\n", old: latin("café\n"), odd: "a\n" });
    // In Latin-1 the é is a lone byte that is invalid in UTF-8. The file `odd` really contains
    // U+FFFD, which is valid, so looking for that character in decoded text would refuse it
    // wrongly.
    repo.write({ f: "b\n", old: latin("thé\n"), odd: "\uFFFD\n" });
    const stale = await hunk(repo, UNSTAGED, "f", 0);
    repo.write({ f: "c\n" });
    await expect(service.revert(repo.root, UNSTAGED, "f", stale)).rejects.toThrow("The file changed since");
    await expect(service.stage(repo.root, "old", await hunk(repo, UNSTAGED, "old", 0))).rejects.toThrow("whole file");
    await service.stage(repo.root, "odd", await hunk(repo, UNSTAGED, "odd", 0));
    expect(status(repo)).toEqual([" M f", "M  odd", " M old"]);
    expect(readFileSync(join(repo.root, "old"))).toEqual(latin("thé\n"));
  });
});

describe("whole files and scopes", () => {
  // Without a commit there is no HEAD to reset the index to. The files are rewritten after
  // staging, so that a disk copy restored from the index would show up as "1".
  test("unstages before the first commit without touching the disk", async () => {
    const repo = tempRepository();
    repo.write({ a: "1\n", "sub/b": "1\n" });
    await service.stageAll(repo.root, UNSTAGED, []);
    repo.write({ a: "2\n", "sub/b": "2\n" });
    await service.unstage(repo.root, "a", null);
    expect(status(repo)).toEqual(["AM sub/b", "?? a"]);
    await service.unstageAll(repo.root);
    expect([status(repo), repo.read("a"), repo.read("sub/b")]).toEqual([["?? a", "?? sub/b"], "2\n", "2\n"]);
  });

  test("keeps to the last turn's files", async () => {
    const repo = tempRepository({ mine: "1\n", agent: "1\n", removed: "1\n" });
    repo.git("rm", "-q", "removed");
    repo.write({ mine: "2\n", agent: "2\n", made: "", note: "" });
    // `removed` is already gone from disk and staged as deleted, so it has to be matched by its
    // path alone. `mine` and `note` are left out of the list and must come through both calls
    // unchanged.
    const files = ["agent", "made", "removed"].map((name) => join(repo.root, name));
    await service.stageAll(repo.root, { kind: "last-turn" }, files);
    expect(status(repo)).toEqual(["M  agent", "A  made", " M mine", "D  removed", "?? note"]);
    await service.revertAll(repo.root, { kind: "last-turn" }, files);
    expect(status(repo)).toEqual([" M mine", "?? note"]);
  });

  test("reverts what is unstaged back to what is staged, and nothing under Staged", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.write({ a: "2\n" });
    repo.git("add", "a");
    // Three versions of `a` exist now: 1 committed, 2 staged, 3 on disk. Reverting the unstaged
    // scope goes back to 2, not 1, and deletes the untracked `fresh`.
    repo.write({ a: "3\n", fresh: "" });
    await expect(service.revertAll(repo.root, STAGED, [])).rejects.toThrow("Unstage staged changes instead");
    await service.revertAll(repo.root, UNSTAGED, []);
    expect([status(repo), repo.read("a")]).toEqual([["M  a"], "2\n"]);
  });

  test("reverts everything but what only looked new, and other repositories", async () => {
    // Too many for one command line.
    const names = Array.from({ length: 250 }, (_, n) => `many/${"long ".repeat(18)}${n}`);
    const many = (text: string) => Object.fromEntries(names.map((name) => [name, text]));
    const repo = tempRepository({ ...many("1\n"), old: "1\n", forgotten: "kept\n", ".gitignore": ".env\n" });
    // Git by default refuses to clone a submodule from a local path, so the permission is given
    // for this one command.
    repo.git("-c", "protocol.file.allow=always", "submodule", "add", "-q", tempRepository({ a: "1\n" }).root, "module");
    repo.commit({});
    // With this setting git's own checkout and restore commands descend into submodules, which
    // could wipe the edit in `module/a`.
    repo.git("config", "submodule.recurse", "true");
    repo.git("mv", "old", "new");
    // Leaves the file on disk but out of the index, so it is listed both as a staged deletion and
    // as untracked. Deleting untracked files blindly would lose it.
    repo.git("rm", "-q", "--cached", "forgotten");
    repo.git("init", "-q", "nested");
    // Emptying `.gitignore` makes `.env` look untracked until the revert brings the ignore rule
    // back, so it must not be deleted as a new file.
    repo.write({ ...many("2\n"), fresh: "", "nested/work": "", "module/a": "2\n", ".env": "key", ".gitignore": "" });

    await expect(service.revert(repo.root, UNCOMMITTED, "nested/", null)).rejects.toThrow("a repository of its own");
    // The error comes at the end: the status below shows that everything except the submodule and
    // the nested repository has been reverted by then.
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("module is a submodule");
    expect(status(repo)).toEqual([" M module", "?? nested/"]);
    expect(["forgotten", ".env", "module/a"].map(repo.read)).toEqual(["kept\n", "key", "2\n"]);
  });

  test("takes a submodule that was just added out of the index only", async () => {
    const repo = tempRepository({ ".gitmodules": "" });
    repo.git("-c", "protocol.file.allow=always", "submodule", "add", "-q", tempRepository({ a: "1\n" }).root, "module");
    repo.git("config", "submodule.recurse", "true");
    // Neither file is in a commit of the submodule, so deleting or resetting its folder would lose
    // them for good. It ends up as an untracked folder with both intact.
    repo.write({ "module/a": "mine", "module/new": "mine" });
    await service.revertAll(repo.root, UNSTAGED, []);
    await service.revertAll(repo.root, UNCOMMITTED, []);
    expect([status(repo), repo.read("module/a"), repo.read("module/new")]).toEqual([["?? module/"], "mine", "mine"]);
  });

  test("brings nothing back over other work that has taken its place", async () => {
    const repo = tempRepository({ tool: "1\n", "docs/a": "1\n", ".gitignore": "*.env\n" });
    for (const path of ["tool", "docs"]) rmSync(join(repo.root, path), { recursive: true });
    // A folder now stands where the file `tool` was, and a file where the folder `docs` was.
    // Restoring either path means removing what took its place.
    repo.write({ "tool/main": "work", "tool/my.env": "key", docs: "work" });
    await expect(service.revert(repo.root, UNCOMMITTED, "tool", null)).rejects.toThrow("would delete tool/main");
    await expect(service.revert(repo.root, UNSTAGED, "docs/a", null)).rejects.toThrow("would delete docs;");
    // `tool/main` and `docs` are untracked and would go in a full revert anyway, so the ignored
    // `tool/my.env` is what stops it. The next check shows that the refusal comes before anything
    // is deleted.
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("would delete tool/my.env");
    expect(["tool/main", "tool/my.env", "docs"].map(repo.read)).toEqual(["work", "key", "work"]);

    rmSync(join(repo.root, "tool/my.env"));
    await service.revertAll(repo.root, UNCOMMITTED, []);
    expect(status(repo)).toEqual([]);
  });

  test("reverts in a folder with a line break in its name, not in its neighbour", async () => {
    const repo = tempRepository({ a: "1\n" });
    // The first name equals the second up to its line break, so a repository root read as one line
    // of git's output would point to the neighbour.
    for (const name of ["app", "app\ncopy"]) repo.git("clone", "-q", ".", name);
    repo.write({ "app/a": "2\n", "app\ncopy/a": "2\n" });
    await service.revertAll(join(repo.root, "app\ncopy"), UNCOMMITTED, []);
    expect(["app/a", "app\ncopy/a"].map(repo.read)).toEqual(["2\n", "1\n"]);
  });

  test("leaves conflicts to the user", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.git("switch", "-c", "other");
    repo.commit({ a: "theirs\n" });
    repo.git("switch", "main");
    repo.commit({ a: "ours\n" });
    expect(() => repo.git("merge", "other")).toThrow();

    expect(await service.read(repo.root, UNSTAGED, [])).toMatchObject({
      repo: { operation: "merge", counts: { conflicted: 1 } },
      files: [{ path: "a", status: "conflicted" }],
    });
    expect(await service.diff(repo.root, UNCOMMITTED, "a")).toEqual({ kind: "conflicted" });
    await expect(service.revert(repo.root, UNCOMMITTED, "a", null)).rejects.toThrow("a has conflicts");
    // Asking for the conflicted file by name is an error, but reverting all passes over it and
    // succeeds. The commit reports the conflict as an outcome instead of throwing.
    await service.revertAll(repo.root, UNCOMMITTED, []);
    expect(await service.commit(repo.root, "x", true)).toMatchObject({ failure: { kind: "conflicts", count: 1 } });
    expect(status(repo)).toEqual(["UU a"]);
  });
});

describe("when git fails half-way", () => {
  test("deletes nothing while the index is locked, and goes on afterwards", async () => {
    const repo = tempRepository({ a: "1\n" });
    // Git will not write the index while this lock file exists, though it can still read the
    // status. `fresh` must survive, so untracked files may be deleted only once the index work has
    // succeeded.
    repo.write({ a: "2\n", fresh: "work", ".git/index.lock": "" });
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("index.lock");
    expect(status(repo)).toEqual([" M a", "?? fresh"]);
    rmSync(join(repo.root, ".git/index.lock"));
    await service.revert(repo.root, UNCOMMITTED, "fresh", null);
    expect(existsSync(join(repo.root, "fresh"))).toBe(false);
  });

  test("does not take a failed question for a repository without commits", async () => {
    const repo = tempRepository({ a: "1\n" });
    repo.write({ a: "2\n" });
    // Fails every request that has `--verify` among its arguments, with no exit code and no
    // output, and passes the rest to real git. Taken as "no commits yet", such an answer would
    // leave the revert without a committed version to return to.
    const flaky = new GitService(async (tool, request) =>
      request.args.includes("--verify")
        ? { kind: "failed", code: null, stdout: "", stderr: "" }
        : runTool(tool, request),
    );
    await expect(flaky.revert(repo.root, UNCOMMITTED, "a", null)).rejects.toThrow("git rev-parse failed.");
    expect(repo.read("a")).toBe("2\n");
  });

  test("runs the writes asked for at once in their order, past one that fails", async () => {
    const repo = tempRepository({ a: "1\n", "sub/b": "1\n" });
    repo.write({ a: "2\n", "sub/b": "2\n" });
    // Three calls share the root folder's queue, and the one from `sub` reaches the same
    // repository through its own folder. Were the last two swapped, `a` would end up staged as "M
    // a". The path stays "sub/b" even from `sub`, as paths are relative to the root.
    const results = await Promise.allSettled([
      service.stage(repo.root, "nothing", null),
      service.stage(join(repo.root, "sub"), "sub/b", null),
      service.stage(repo.root, "a", null),
      service.unstage(repo.root, "a", null),
    ]);
    expect(results.map((result) => result.status)).toEqual(["rejected", "fulfilled", "fulfilled", "fulfilled"]);
    expect(status(repo)).toEqual([" M a", "M  sub/b"]);
  });
});

describe("nothing is lost or left without a word", () => {
  test("a hunk that was just staged can be reverted, and hunks leave the file's mode alone", async () => {
    const repo = tempRepository({ a: "1\n", run: `a\n${GAP}z\n` });
    repo.write({ a: "2\n", run: `A\n${GAP}Z\n` });
    await service.stage(repo.root, "a", await hunk(repo, UNSTAGED, "a", 0));
    await service.revert(repo.root, UNCOMMITTED, "a", await hunk(repo, UNCOMMITTED, "a", 0));
    expect(repo.read("a")).toBe("1\n");

    // The executable bit now differs between disk and index. Reverting a hunk must keep it on
    // disk, and staging one must not carry it into the index, which stays at 100644.
    chmodSync(join(repo.root, "run"), 0o755);
    await service.revert(repo.root, UNSTAGED, "run", await hunk(repo, UNSTAGED, "run", 0));
    await service.stage(repo.root, "run", await hunk(repo, UNSTAGED, "run", 0));
    expect(statSync(join(repo.root, "run")).mode & 0o100).toBe(0o100);
    expect(repo.git("ls-files", "-s", "run")).toMatch(/^100644/);
  });

  test("staging all and unstaging keep a conflict, and a merge that keeps our side can be committed", async () => {
    const repo = tempRepository({ a: "1\n", b: "1\n" });
    repo.git("switch", "-c", "other");
    repo.commit({ a: "2\n", b: "theirs\n" });
    repo.git("switch", "main");
    repo.commit({ b: "ours\n" });
    expect(() => repo.git("merge", "other")).toThrow();
    // The merge staged `a` cleanly and left `b` in conflict. Resetting the whole index would drop
    // the conflict entries of `b` and make it look like an ordinary edit.
    await service.unstageAll(repo.root);
    await expect(service.unstage(repo.root, "b", null)).rejects.toThrow("b has conflicts");
    expect(status(repo)).toEqual([" M a", "UU b"]);
    // Files without trouble are staged before the error is raised, hence "M  a" afterwards. Once
    // the markers are gone from `b`, the same call counts it as resolved.
    await expect(service.stageAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("b still has conflict markers");
    expect(status(repo)).toEqual(["M  a", "UU b"]);
    repo.write({ b: "both\n" });
    await service.stageAll(repo.root, UNCOMMITTED, []);
    expect(status(repo)).toEqual(["M  a", "M  b"]);

    // Takes our side for everything, so nothing differs from HEAD while the merge is still open.
    // The commit must go through without changes; its two parent hashes below prove that the merge
    // was recorded.
    repo.git("checkout", "HEAD", "--", ".");
    expect(await service.preparedMessage(repo.root)).toBe("Merge branch 'other'");
    expect((await service.commit(repo.root, "Merge", false)).kind).toBe("done");
    expect(repo.git("log", "-1", "--format=%p").split(" ")).toHaveLength(2);
  });

  test.each([UNCOMMITTED, UNSTAGED])("a file that was only announced is new in %j, and goes as one", async (scope) => {
    const repo = tempRepository({});
    repo.write({ whole: "1\n", part: "1\n" });
    repo.git("add", "-N", ".");
    expect(await service.read(repo.root, scope, [])).toMatchObject({
      files: [{ status: "added" }, { status: "added" }],
    });
    await service.revert(repo.root, scope, "whole", null);
    // The whole of a new file is one hunk, so reverting that hunk has to remove the file and its
    // index entry, not leave an empty file behind.
    await service.revert(repo.root, scope, "part", await hunk(repo, scope, "part", 0));
    expect(status(repo)).toEqual([]);
  });

  test("what has come or changed since the user was asked outlasts the reverting of all", async () => {
    const repo = tempRepository({ a: "1\n", b: "1\n" });
    repo.write({ a: "2\n", b: "2\n", fresh: "work" });
    // The last argument is the list the user agreed to. `b` and `fresh` are in the scope too, but
    // stay because they are not on it.
    await service.revertAll(repo.root, UNCOMMITTED, [], ["a"]);
    expect(status(repo)).toEqual([" M b", "?? fresh"]);
  });

  test("a file that git no longer tracks is not overwritten unseen", async () => {
    const repo = tempRepository({ ".env": "old\n" });
    repo.git("rm", "--cached", ".env");
    // The exclude rule keeps the file out of the untracked list, so the status shows only a staged
    // deletion. Restoring "old" would silently replace the different text on disk.
    repo.write({ ".env": "secret\n", ".git/info/exclude": ".env\n" });
    await expect(service.revert(repo.root, UNCOMMITTED, ".env", null)).rejects.toThrow("would overwrite");
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("would overwrite");
    expect(repo.read(".env")).toBe("secret\n");
  });

  test("the commit of a submodule is staged, and what is uncommitted in it refused", async () => {
    const repo = tempRepository({ a: "1\n" });
    const commit = ["-C", "inner", "-c", "user.name=A", "-c", "user.email=a@b", "commit", "--allow-empty", "-m", "x"];
    repo.git("init", "-q", "inner");
    repo.git(...commit);
    repo.commit({});
    // An outer repository can record only which commit `inner` is at, so a loose file inside it
    // cannot be staged. `a` is staged all the same before the refusal.
    repo.write({ a: "2\n", "inner/new": "" });
    await expect(service.stage(repo.root, "inner", null)).rejects.toThrow("commit them inside it");
    await expect(service.stageAll(repo.root, UNSTAGED, [])).rejects.toThrow("commit them inside it");
    expect(status(repo)).toEqual(["M  a", " M inner"]);

    // A new commit in `inner` gives the index something to record. The second M in "MM inner" is
    // `inner/new`, which is still uncommitted.
    repo.git(...commit);
    await service.stage(repo.root, "inner", null);
    expect(status(repo)).toEqual(["M  a", "MM inner"]);
  });

  test("a submodule that moved is refused, after the rest was reverted", async () => {
    const repo = tempRepository({ a: "1\n" });
    const inner = ["-C", "inner", "-c", "user.name=A", "-c", "user.email=a@b", "commit", "--allow-empty", "-m", "x"];
    repo.git("init", "-q", "inner");
    repo.git(...inner);
    repo.commit({});
    // The same command a second time moves `inner` past the commit that the outer repository has
    // just recorded.
    repo.git(...inner);
    repo.write({ a: "2\n" });
    await expect(service.revert(repo.root, UNCOMMITTED, "inner", null)).rejects.toThrow("is a submodule");
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("is a submodule");
    expect(status(repo)).toEqual([" M inner"]);
  });

  test.runIf(process.platform === "linux")("so is a name that is not UTF-8", async () => {
    const repo = tempRepository({});
    // The path is given as bytes because a string would be written as UTF-8. Decoding the lone
    // byte yields U+FFFD, and a path with that character no longer leads to the file, so even
    // showing it is refused.
    writeFileSync(Buffer.from(`${repo.root}/caf\xe9`, "latin1"), "");
    await expect(service.revertAll(repo.root, UNCOMMITTED, [])).rejects.toThrow("is not valid UTF-8");
    await expect(service.stage(repo.root, "caf\uFFFD", null)).rejects.toThrow("is not valid UTF-8");
    await expect(service.comparison(repo.root, UNCOMMITTED, "caf\uFFFD")).rejects.toThrow("is not valid UTF-8");
  });
});
