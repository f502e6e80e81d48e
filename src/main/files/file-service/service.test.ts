/*
 * Drives a `FileService` over real temporary folders and repositories, so links, modes, pipes and
 * inode numbers come from the system itself. A save takes the hash of an earlier read as its
 * `base`, which is why `hashOf` runs before most writes; a `base` of null stands for a file that
 * is gone. The tests of following replace the system's watch with notices sent by hand and run on
 * fake timers, so that the timing of reports and the age of git's status can be counted exactly.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, readFileSync, rmSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { FolderChange } from "../../../shared/files";
import { tempFolder, writeFiles } from "../../../testing/folders";
import { tempRepository } from "../../../testing/git";
import { GitService } from "../../git/git-service";
import { runTool } from "../../git/tool-runner";
import { FileService, type FileServiceOptions } from ".";
import { folderEntry } from "./listing";

/**
 * The given options are spread last and so replace the defaults. Git's status is real unless a
 * test passes its own `treeStatus`.
 */
function serviceAt(folder: string, options: Partial<FileServiceOptions> = {}): FileService {
  const files = new FileService({
    cwd: () => folder,
    treeStatus: (at) => new GitService(runTool).treeStatus(at),
    search: async () => [],
    onChange: () => {},
    ...options,
  });
  onTestFinished(() => files.dispose());
  return files;
}

async function hashOf(files: FileService, path: string): Promise<string> {
  const view = await files.read(path, false);
  // A null hash must not slip through: passed on to `write` as `base`, it would mean that the file
  // is missing.
  if (view.kind !== "text" || view.hash === null) throw new Error(`${path} cannot be saved.`);
  return view.hash;
}

describe("listing", () => {
  test("puts folders first, in natural order, with git's marks", async () => {
    const repo = tempRepository({ file10: "", File2: "", ".gitignore": "out\n" });
    repo.write({ file1: "", file10: "changed", "out/deep/x": "" });
    // The pipe is left out of the expected list, as an entry that is neither file nor folder.
    execFileSync("mkfifo", [join(repo.root, "pipe")]);
    const files = serviceAt(repo.root);
    // Natural order compares numbers by value and ignores case: file1, File2, file10.
    expect((await files.list("")).entries.map(({ path, status, ignored }) => [path, status, ignored])).toEqual([
      ["out", null, true],
      [".gitignore", null, false],
      ["file1", "untracked", false],
      ["File2", null, false],
      ["file10", "modified", false],
    ]);
    // Git names only `out` as ignored, yet what lies deeper must carry the mark too.
    expect((await files.list("out/deep")).entries).toMatchObject([{ path: "out/deep/x", ignored: true }]);
  });

  test("marks a name whose accents git writes in one piece, and the disk of a Mac apart", () => {
    const status = { changed: new Map([["\u00e9", "modified" as const]]), ignored: new Set<string>() };
    // The status knows the name as one character, U+00E9, while the entry spells it as "e" with a
    // combining accent. The two must still meet.
    expect(folderEntry("", "e\u0301", { kind: "file", outside: false }, status).status).toBe("modified");
  });

  test("is cut after sorting", async () => {
    // The folder and 2,002 files make 2,003 entries, of which 2,000 are kept: `zoo` and the files
    // 0 to 1998. That leaves 3 over. A cut before sorting could lose the folder.
    const folder = tempFolder({ "zoo/x": "", ...Object.fromEntries(Array.from({ length: 2_002 }, (_, n) => [n, ""])) });
    const { entries, more } = await serviceAt(folder).list("");
    expect([entries[0]?.name, entries.at(-1)?.name, more]).toEqual(["zoo", "1998", 3]);
  });
});

describe("a save", () => {
  test("that overlaps another of the same text is refused, not mixed with it", async () => {
    const folder = tempFolder({ a: "first" });
    const files = serviceAt(folder);
    const base = await hashOf(files, "a");
    const texts = ["a long text", "short", "another", "last"];
    // All four carry the same `base`. The path lock lets them check and write in turn, so the
    // first one changes the hash and the other three no longer match it.
    const kinds = (await Promise.all(texts.map((text) => files.write("a", text, base)))).map(({ kind }) => kind);
    expect(kinds.toSorted()).toEqual(["changed", "changed", "changed", "saved"]);
    // Which save wins is left open, but the file must hold exactly its text, with no rest of a
    // longer one.
    expect(readFileSync(join(folder, "a"), "utf8")).toBe(texts[kinds.indexOf("saved")]);
  });
});

describe("the folder's border", () => {
  test("holds against dots, absolute paths and links", async () => {
    // Two names that a plain comparison of strings gets wrong: `..x` starts with dots but lies
    // inside, and `app-secrets` starts with `app` but lies outside.
    const parent = tempFolder({ "app/..x": "inside", "app/real/a": "", "app-secrets/key": "secret" });
    const folder = join(parent, "app");
    symlinkSync("../app-secrets", join(folder, "out"));
    symlinkSync("real", join(folder, "in"));
    symlinkSync("nowhere", join(folder, "broken"));
    const files = serviceAt(folder);

    const listed = (await files.list("")).entries.map(({ name, outside }) => `${name} ${outside}`);
    // The broken link is not listed, and a link that leads out is listed but marked as outside.
    expect(listed).toEqual(["in false", "out true", "real false", "..x false"]);
    // The path comes back with the link resolved, so `in` turns into `real`.
    expect((await files.list("in")).entries).toMatchObject([{ path: "real/a" }]);
    expect(await files.read("..x", false)).toMatchObject({ text: "inside" });
    for (const path of ["../app-secrets/key", join(parent, "app-secrets/key"), "out/key"]) {
      const refusal = `${path} is outside the session's folder.`;
      await expect(files.read(path, false)).rejects.toThrow(refusal);
      // A `base` that is not null resolves the path through `file`, a null one through
      // `resolveNew`. Both ways must refuse.
      await expect(files.write(path, "", "0".repeat(64))).rejects.toThrow(refusal);
      await expect(files.write(`${path}/new`, "", null)).rejects.toThrow("is outside the session's folder.");
    }
    await expect(files.list("out")).rejects.toThrow("is outside");
    // Nothing is there, yet the answer is not "missing": `read` checks the name before it looks at
    // the disk.
    await expect(files.read("../nothing", false)).rejects.toThrow("is outside");
    await expect(files.read("real", false)).rejects.toThrow("real is a folder, not a file.");
    execFileSync("mkfifo", [join(folder, "pipe")]);
    // Opening a pipe to read would wait for a writer, so the refusal has to come from `stat`,
    // before the file is opened.
    for (const look of [() => files.read("pipe", false), () => files.file("pipe")])
      await expect(look()).rejects.toThrow("pipe is a device or a pipe");
    expect(await files.read("broken", false)).toEqual({ kind: "missing" });
  });
});

describe("saving", () => {
  test("writes in place, keeps the byte order mark, and only over what was read", async () => {
    const folder = tempFolder({ a: "\uFEFFa long first text" });
    const file = join(folder, "a");
    const files = serviceAt(folder);
    // The inode number stays the same only if the file is overwritten, not replaced by a new one
    // under its name.
    const { ino } = statSync(file);
    expect(await files.read("a", false)).toMatchObject({ text: "a long first text" });

    const saved = await files.write("a", "é\r\n", await hashOf(files, "a"));
    // The hash covers the bytes with their mark, so the one that a save returns equals that of a
    // fresh read and can serve as the next `base`.
    const hash = await hashOf(files, "a");
    expect([saved, readFileSync(file, "utf8"), statSync(file).ino]).toEqual([
      { kind: "saved", hash },
      "\uFEFFé\r\n",
      ino,
    ]);
    // The file changes behind the viewer's back, which makes `hash` stale.
    writeFiles(folder, { a: "the agent's" });
    expect([await files.write("a", "mine", hash), readFileSync(file, "utf8")]).toEqual([
      { kind: "changed" },
      "the agent's",
    ]);
    rmSync(file);
    // With a hash as `base` the file must still exist. Only null may create it anew.
    await expect(files.write("a", "mine", hash)).rejects.toThrow("a is not in the session's folder.");
  });

  test("puts a deleted file back, with its folders and mode, but never over what has come in its place", async () => {
    const folder = tempFolder({ "docs/deep/a": "theirs" });
    const files = serviceAt(folder);
    const file = join(folder, "docs/deep/a");
    const read = () => readFileSync(file, "utf8");
    chmodSync(file, 0o700);
    // This read is needed for its side effect: it records the mode that the file gets when it is
    // put back.
    await files.read("docs/deep/a", false);
    // The file is still there, so its hash differs from the null `base` and nothing is written.
    expect([await files.write("docs/deep/a", "mine", null), read()]).toEqual([{ kind: "changed" }, "theirs"]);
    rmSync(join(folder, "docs"), { recursive: true });
    const saved = await files.write("docs/deep/a", "mine", null);
    expect([saved, read()]).toEqual([{ kind: "saved", hash: await hashOf(files, "docs/deep/a") }, "mine"]);
    expect(statSync(file).mode & 0o777).toBe(0o700);
    rmSync(folder, { recursive: true });
    // `resolveNew` fails on the absent root before `mkdir` runs, which would otherwise create the
    // session's folder again.
    await expect(files.write("docs/deep/a", "mine", null)).rejects.toThrow("no longer exists");
    expect(existsSync(folder)).toBe(false);
  });
});

describe("following", () => {
  // Starts a followed service whose notices the test sends itself. The timers are faked first, so
  // that the watcher and the status cache both run on the test's clock.
  function followed(files: Record<string, string>) {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const notices = new Set<(name: string | null) => void>();
    const changes: FolderChange[] = [];
    const treeStatus = vi.fn(async () => null);
    const service = serviceAt(tempFolder(files), {
      treeStatus,
      onChange: (change) => changes.push(change),
      watch: (_folder, notice) => {
        notices.add(notice);
        // Closing removes the listener, so a stopped watcher hears nothing more.
        return { close: () => notices.delete(notice) };
      },
    });
    const notice = (...names: (string | null)[]) => {
      for (const name of names) for (const listener of notices) listener(name);
    };
    service.follow();
    return { service, changes, treeStatus, notice };
  }

  const numbered = (count: number) => Array.from({ length: count }, (_, n) => `f${n}`);

  // Each row arrives as one burst and yields at most one report. A backslash counts as a slash, so
  // `a\b` and `a/b` are one path, and the index gets no report of its own beside changed paths.
  test.each([
    ["repeated paths", ["a\\b", ".github/x", "a/b", ".git/index"], [{ kind: "changed", paths: ["a/b", ".github/x"] }]],
    ["git's index", [".git/index"], [{ kind: "status" }]],
    ["git's own bookkeeping", [".git", ".git/objects/ab"], []],
    ["200 paths", numbered(200), [{ kind: "changed", paths: numbered(200) }]],
    ["201 paths", numbered(201), [{ kind: "reset" }]],
    ["a notice without a name", [null, "a"], [{ kind: "reset" }]],
  ])("reports %s", (_what, names, expected) => {
    const { changes, notice } = followed({});
    notice(...names);
    vi.runAllTimers();
    expect(changes).toEqual(expected);
  });

  test("reports once a second through a long burst, and nothing after the last window has left", () => {
    const { service, changes, notice } = followed({});
    // The second follower keeps the watch alive through the `unfollow` below.
    service.follow();
    service.unfollow();
    // Notices 100 ms apart never leave the 150 ms of quiet, so the limit of 1,000 ms sends the
    // reports: f0 to f9 after one second, f10 to f19 after two. The last five are still waiting
    // when the watch stops, and are dropped.
    for (const name of numbered(25)) {
      notice(name);
      vi.advanceTimersByTime(100);
    }
    service.unfollow();
    // Without followers a move sends no reset, so the count stays at 2.
    service.moved();
    vi.runAllTimers();
    expect([changes.length, service.watching]).toEqual([2, false]);
  });

  test.each([
    ["a repository's root only after a change", { ".git/HEAD": "" }, 2],
    ["a worktree also when its answer is old", { ".git": "gitdir: elsewhere" }, 3],
  ])("asks git about %s", async (_what, files, times) => {
    const { service, treeStatus, notice } = followed(files);
    // Two lists at once share one question to git.
    await Promise.all([service.list(""), service.list("")]);
    // At exactly 2,000 ms the answer counts as old. The worktree, whose `.git` is a file, asks
    // again, while the root trusts its watch. The notice then costs both one more: 2 and 3.
    vi.advanceTimersByTime(2_000);
    await service.list("");
    notice("a");
    vi.runAllTimers();
    await service.list("");
    expect(treeStatus).toHaveBeenCalledTimes(times);
  });
});
