/*
 * Checks the rules of the session's folder: how paths are cleaned, what is refused, and how files
 * are written and read. `cleanPath` and `fileType` are called directly, while the other tests run
 * `localDesignFolder` on temporary folders, since links, file sizes and replacement depend on a
 * real file system.
 */
import { readdirSync, symlinkSync, truncateSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { cleanPath, DESIGN_FILE_LIMIT, fileType, localDesignFolder } from "./design-folder";

test("paths are cleaned, and refused when they are absolute or climb out", () => {
  expect(["a/../b", "./b", "a\\..\\b", ""].map(cleanPath)).toEqual(["b", "b", "b", ""]);
  for (const path of ["a/../../b", ".."])
    expect(() => cleanPath(path)).toThrow(`${path} is outside the session's folder.`);
  // `D:x` has no slash after the colon, yet it is refused like any other path that starts with a
  // drive letter.
  for (const path of ["/etc/hosts", "D:x"])
    expect(() => cleanPath(path)).toThrow(`${path} is not a path in the folder.`);
});

test("files are written with their folders, listed and read up to the limit", async () => {
  const root = tempFolder({ "big.bin": "" });
  const folder = localDesignFolder(() => root);
  await folder.write("design/pages/x.html", "<p>");

  expect(await folder.list("design")).toEqual(["pages"]);
  expect(String(await folder.read("design\\pages\\x.html"))).toBe("<p>");
  expect(await folder.exists("none")).toBe(false);
  await expect(folder.read("none")).rejects.toThrow("none does not exist in the session's folder.");
  await expect(folder.read("design")).rejects.toThrow("design is not a file.");
  // Growing the empty file to one byte past the limit gives it the size without the test having to
  // write 20 MiB.
  truncateSync(join(root, "big.bin"), DESIGN_FILE_LIMIT + 1);
  await expect(folder.read("big.bin")).rejects.toThrow("big.bin is larger than 20971520 bytes.");
});

test("a file is replaced whole: who is reading it never meets half of one", async () => {
  const root = tempFolder({ "x.html": "Old" });
  // Opened before the write and read after it. The handle still gives "Old" because the write puts
  // another file under the name; writing into the same file would show "New" here.
  const reader = await open(join(root, "x.html"));
  onTestFinished(() => reader.close());
  const folder = localDesignFolder(() => root);
  await folder.write("x.html", "New");
  expect([await reader.readFile("utf8"), String(await folder.read("x.html"))]).toEqual(["Old", "New"]);
});

test("no link leads out of the folder, not even one to a file that does not exist yet", async () => {
  const outside = tempFolder({ secret: "" });
  const root = tempFolder({ "real/a.txt": "a" });
  const folder = localDesignFolder(() => root);
  symlinkSync(outside, join(root, "out"));
  // The target does not exist, so resolving the link finds nothing, as for a new file. A write
  // that went ahead would create `planted` in the outer folder.
  symlinkSync(join(outside, "planted"), join(root, "dangling"));
  symlinkSync(join(root, "real"), join(root, "in"));

  expect(String(await folder.read("in/a.txt"))).toBe("a");
  // Kept as functions so that an attempt starts when its turn comes. Promises started together
  // could reject before anything awaits them.
  const escapes = [
    () => folder.read("out/secret"),
    () => folder.exists("out"),
    () => folder.write("out/new/x.html", ""),
    () => folder.write("dangling", ""),
  ];
  for (const attempt of escapes) await expect(attempt()).rejects.toThrow("is outside the session's folder.");
  expect(readdirSync(outside)).toEqual(["secret"]);
});

test("the content type follows the extension in any case", () => {
  // `README` has no dot, so the whole name is looked up as an extension and falls back to the
  // general type.
  expect(["font.WOFF2", "README"].map(fileType)).toEqual(["font/woff2", "application/octet-stream"]);
});
