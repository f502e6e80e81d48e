/*
 * Tries the bounded file readers on real files, links, a pipe and Linux devices. The waiting and
 * the synchronous reader share one table, the latter wrapped in an async function so that what it
 * throws becomes a rejection and the same expectations fit both. The later tests put the readers
 * of starts, pieces, settings and stored text before similar obstacles.
 */
import { execFileSync } from "node:child_process";
import { readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { finished } from "node:stream/promises";
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../../src/testing/folders";
import { readJsonObject } from "./json-file";
import { MAX_FILE_BYTES, readFileChunks, readFileStart, readTextFile, readTextFileSync } from "./read-file";
import { readStoredText, readStoredTextSync, whyUnread } from "./stored-text";

const onLinux = test.runIf(process.platform === "linux");

describe.each([
  ["waiting", readTextFile],
  ["at once", async (path: string, maxBytes?: number) => readTextFileSync(path, maxBytes)],
])("reading %s", (_, read) => {
  test("gives a file up to the limit, and tells a missing one, a folder and a larger one apart", async () => {
    // The text takes five bytes, three for the byte-order mark and two for é, so a limit of 5 just
    // fits and 4 is refused. Decoding then drops the mark.
    const folder = tempFolder({ text: "\uFEFFé", empty: "" });
    expect([await read(join(folder, "text"), 5), await read(join(folder, "empty"), 0)]).toEqual(["é", ""]);
    await expect(read(join(folder, "text"), 4)).rejects.toMatchObject({ code: "EFBIG" });
    await expect(read(join(folder, "none"))).rejects.toMatchObject({ code: "ENOENT" });
    await expect(read(folder)).rejects.toMatchObject({ code: "EISDIR" });
  });

  onLinux("neither a pipe, a device nor a file that lies about its size holds it up", async () => {
    const pipe = join(tempFolder(), "pipe");
    execFileSync("mkfifo", [pipe]);
    for (const path of [pipe, "/dev/zero"]) await expect(read(path)).rejects.toThrow("not a regular file");
    // The stated size is 0 and passes the first check; only counting the bytes that come shows
    // that the limit of 1 is exceeded.
    await expect(read("/proc/self/cmdline", 1)).rejects.toMatchObject({ code: "EFBIG" });
    // However large `maxBytes` is, the limit stays at the stated size plus 16 MiB, so this reading
    // ends.
    await expect(read("/proc/self/pagemap", MAX_FILE_BYTES)).rejects.toThrow();
    expect(await read("/proc/version")).toBe(readFileSync("/proc/version", "utf8"));
  });
});

onLinux("a file's start, its pieces and a settings file are read by the same rule", async () => {
  const folder = tempFolder({ text: "abc" });
  const [text, settings] = [join(folder, "text"), join(folder, "settings.json")];
  symlinkSync("/dev/zero", settings);
  expect([await readFileStart(text, 2), await readFileStart(text, 9)].map(String)).toEqual(["ab", "abc"]);
  await expect(readFileStart(settings, 2)).rejects.toThrow("not a regular file");
  // A generator opens nothing until its first piece is asked for, hence `next()`.
  await expect(readFileChunks(settings).next()).rejects.toThrow("not a regular file");
  await expect(finished(Readable.from(readFileChunks("/proc/self/pagemap")).resume())).rejects.toThrow();
  expect(() => readJsonObject(settings)).toThrow("not a regular file");
});

test("a file of the user's that cannot be read is not a missing one", async () => {
  const folder = tempFolder({ "a/b": "text" });
  const [drive, link] = [join(folder, "drive"), join(folder, "link")];
  symlinkSync(drive, link);
  expect(await readStoredText(join(folder, "a/b"))).toBe("text");
  // The last path goes through a regular file, which fails with another code than ENOENT but still
  // counts as nothing there.
  for (const path of ["none", "none/a", "a/b/c"]) expect(readStoredTextSync(join(folder, path))).toBeUndefined();
  // For the path below the link, the search climbs to the link itself, so both messages name the
  // same one.
  for (const path of [link, join(link, "a")])
    expect(() => readStoredTextSync(path)).toThrow(`${link} is a link to ${drive}`);
  await expect(readStoredText(join(folder, "a"))).rejects.toThrow("is a folder");
  expect(whyUnread(drive, new Error(`EMFILE: too many open files, open '${drive}'`))?.message).toContain(drive);
});
