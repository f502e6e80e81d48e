/*
 * Checks how the index completes, searches, walks and caches. Most tests hand in a lister, so
 * "/project" need not exist, and only the walk uses a real folder. Lists are cached by folder
 * path, so each test makes an index of its own.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import { FileIndex } from "./file-index";

const FILES = ["src/domain.txt", "src/main/list.txt", "src/Main.txt", "maintenance.txt", "main.txt", "z.md"];
const list = async () => FILES;

describe("the file index", () => {
  test.each([
    ["", ["main.txt", "maintenance.txt", "src/", "z.md"]],
    [" MAIN ", ["main.txt", "maintenance.txt", "src/main/", "src/Main.txt", "src/domain.txt", "src/main/list.txt"]],
    ["src\\ma", ["src/main/", "src/Main.txt", "src/main/list.txt"]],
  ])("completes %j", async (query, paths) => {
    const hits = paths.map((path) => ({ path, folder: path.endsWith("/") }));
    expect(await new FileIndex().complete("/project", query, 12, list)).toEqual(hits);
    // A smaller limit must cut the same order, although the matching stops early once enough paths
    // begin with the query.
    expect(await new FileIndex().complete("/project", query, 2, list)).toEqual(hits.slice(0, 2));
  });

  test("finds a name whose accents are signs of their own", async () => {
    const names = async () => ["Re\u0301sume\u0301.txt"];
    // The query has each accent in one piece with its letter; the path comes back in its own
    // spelling.
    expect(await new FileIndex().search("/project", "r\u00e9sum\u00e9", 5, names)).toEqual(await names());
    expect(await new FileIndex().complete("/project", "r\u00e9s", 5, names)).toHaveLength(1);
  });

  test("finds names before folders", async () => {
    const found = await new FileIndex().search("/project", "Main", 5, list);
    expect(found).toEqual(["src/domain.txt", "src/Main.txt", "maintenance.txt", "main.txt", "src/main/list.txt"]);
  });

  test("walks past dependencies and links, and again after half a minute", async () => {
    // Only the date is faked, so file access and timers go on as usual.
    vi.useFakeTimers({ toFake: ["Date"] });
    onTestFinished(() => void vi.useRealTimers());
    const folder = tempFolder({ "src/a": "", "src/node_modules/b": "" });
    symlinkSync(folder, join(folder, "loop"));
    const index = new FileIndex();
    await index.files(folder);
    writeFiles(folder, { c: "" });
    expect(await index.files(folder)).toEqual(["src/a"]);
    vi.setSystemTime(Date.now() + 30_000);
    // At exactly 30 seconds the list no longer counts as fresh. "c" comes first because the walk
    // goes level by level.
    expect(await index.files(folder)).toEqual(["c", "src/a"]);
  });

  test("does not keep a failure", async () => {
    const index = new FileIndex();
    await expect(index.files("/project", () => Promise.reject(new Error("Offline.")))).rejects.toThrow("Offline.");
    // A failed list leaves the cache at once, so the next call asks its own lister without any
    // wait.
    expect(await index.files("/project", list)).toEqual(FILES);
  });
});
