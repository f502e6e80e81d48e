import { closeSync, mkdirSync, openSync, readlinkSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { join, win32 } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { tempFolder } from "../../../src/testing/folders";
import { isInside, realPath, samePath, withPathLock } from "./paths";

const onLinux = test.runIf(process.platform === "linux");

/** Where the kernel itself puts a write to the path; undefined where it refuses. */
function landingOf(path: string): string | undefined {
  let descriptor: number;
  try {
    descriptor = openSync(path, "a");
  } catch {
    return undefined;
  }
  const place = readlinkSync(`/proc/self/fd/${descriptor}`);
  closeSync(descriptor);
  rmSync(place);
  return place;
}

onLinux("in mazes of links, a path leads where the kernel puts a new file", () => {
  let seed = 1;
  const pick = (from: readonly string[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return from[seed % from.length] ?? "";
  };
  const way = () =>
    Array.from({ length: Number(pick(["1", "2", "3"])) }, () => pick(["a", "b", "k", "l", "..", "..", ".", ""]));
  const own = realpathSync(tempFolder());
  let throughLinks = 0;
  for (let maze = 0; maze < 40; maze++) {
    const root = join(own, "room/to/climb/up/in", String(maze));
    const folders = ["", "a", "b", "a/a", "a/b", "b/a"].map((name) => join(root, name));
    for (const folder of folders) {
      mkdirSync(folder, { recursive: true });
      symlinkSync([pick([".", ".", root]), ...way()].join("/"), join(folder, "k"));
      symlinkSync([".", ...way()].join("/"), join(folder, "l"));
      symlinkSync([pick([".", ".", root]), ...way(), pick(["new", "new", "end"])].join("/"), join(folder, "end"));
    }
    for (let round = 0; round < 25; round++) {
      const path = [pick(folders), ...way(), pick(["end", "end", "new"])].join("/");
      const answer = realPath(path);
      const landing = isInside(own, answer) ? landingOf(path) : undefined;
      if (landing === undefined) continue;
      expect(answer, path).toBe(landing);
      if (landing !== join(path)) throughLinks++;
    }
  }
  expect(throughLinks).toBeGreaterThan(100);
});

test("a path leads on through folders that are still to be made, and a circle of links ends", () => {
  const root = realpathSync(tempFolder({ "project/a": "", "agent/sessions/a": "" }));
  symlinkSync("../agent/sessions", join(root, "project/s"));
  symlinkSync("s/../mcp.json", join(root, "project/todo.md"));
  symlinkSync("circle", join(root, "circle"));
  expect(realPath(join(root, "project/todo.md"))).toBe(join(root, "agent/mcp.json"));
  expect(realPath(join(root, "project/s/x/y"))).toBe(join(root, "agent/sessions/x/y"));
  expect(realPath(`${root}/project/new/../s/x`)).toBe(join(root, "agent/sessions/x"));
  expect(realPath(join(root, "circle"))).toBe(join(root, "circle"));
  expect(samePath(join(root, "project/s"), join(root, "agent/sessions/"))).toBe(true);
});

onLinux("links that only the kernel can follow are refused, not guessed at", () => {
  const root = realpathSync(tempFolder());
  const notText = Buffer.from([0xff]);
  symlinkSync("/tmp", Buffer.concat([Buffer.from(`${root}/`), notText]));
  symlinkSync(Buffer.concat([notText, Buffer.from("/new")]), join(root, "odd"));
  expect(() => realPath(join(root, "odd"))).toThrow("cannot be followed");

  // Short links into long folders, until the real path is longer than a path may be.
  const long = "x".repeat(250);
  const levels = Array.from({ length: 18 }, (_, depth) => join(root, "s/".repeat(depth)));
  for (const level of levels) {
    mkdirSync(join(level, long));
    symlinkSync(long, join(level, "s"));
  }
  onTestFinished(() => {
    for (const level of levels.toReversed()) rmSync(join(level, long), { recursive: true });
  });
  const out = join(root, "s/".repeat(levels.length), "out");
  symlinkSync("/tmp/new", out);
  expect(() => realPath(out)).toThrow("cannot be followed");
  expect(realPath(join(root, long + long))).toBe(join(root, long + long));
});

test("inside is judged by whole parts", () => {
  const paths = ["/a/b", "/a/b/c", "/a/b/..x", "/a/bc", "/a", "/a/b/../c"];
  expect(paths.filter((path) => isInside("/a/b", path))).toEqual(["/a/b", "/a/b/c", "/a/b/..x"]);
  expect(["c:\\A\\b", "D:\\a\\b"].map((path) => isInside("C:\\a", path, win32))).toEqual([true, false]);
});

test("changes of one file take turns under all its names", async () => {
  const root = tempFolder({ file: "" });
  symlinkSync("file", join(root, "link"));
  let count = 0;
  const add = async () => {
    const before = count;
    await setImmediate();
    count = before + 1;
  };
  await Promise.all(["file", "link"].map((name) => withPathLock(join(root, name), add)));
  expect(count).toBe(2);
});
