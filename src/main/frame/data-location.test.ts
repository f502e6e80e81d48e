import fs, {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { withFileLock } from "@tolvan-ai/base";
import { expect, onTestFinished, test, vi } from "vitest";
import { tempFolder, writeFiles } from "../../testing/folders";
import {
  applyDataLocation,
  dataFolder,
  dataLayout,
  LOCATION_FILE,
  locationFor,
  readDataLocation,
  writeDataLocation,
} from "./data-location";

function pendingMove() {
  const home = tempFolder({
    "desktop/state": "new",
    "desktop/a/Cache/x": "",
    "desktop/a/kept": "",
    "agent/auth": "key",
  });
  const folder = tempFolder();
  const source = dataLayout(home);
  writeDataLocation(source.desktop, locationFor(folder, true, source));
  const start = async (taken = false) => {
    const environment: NodeJS.ProcessEnv = {};
    const desktop = await applyDataLocation(source.desktop, async () => taken, environment);
    return { desktop, agent: environment["TOLVAN_CODING_AGENT_DIR"] };
  };
  return { home, folder, source, start };
}

test("the next start copies once, without caches and without replacing what is there", async () => {
  const { folder, source, start } = pendingMove();
  writeFiles(folder, { "desktop/state": "older" });
  expect(dataFolder(source.desktop, source)).toEqual({ agent: source.agent, folder: null, pending: folder });

  expect(await start()).toEqual(dataLayout(folder));
  expect(readFileSync(join(folder, "desktop/state"), "utf8")).toBe("older");
  expect(readFileSync(join(folder, "agent/auth"), "utf8")).toBe("key");
  expect(readdirSync(join(folder, "desktop"))).toEqual(["a", "state"]);
  expect(readdirSync(join(folder, "desktop/a"))).toEqual(["kept"]);
  expect(readDataLocation(source.desktop)).toEqual({ folder });
  expect(dataFolder(source.desktop, dataLayout(folder))).toMatchObject({ folder, pending: null });
});

test("copied files keep their times, by which sessions are sorted, and links lead where they led", async () => {
  const { home, folder, source, start } = pendingMove();
  writeFiles(home, { "dotfiles/settings.json": "{}" });
  symlinkSync("../dotfiles/settings.json", join(source.agent, "settings"));
  symlinkSync("auth", join(source.agent, "own"));
  utimesSync(join(source.agent, "auth"), 1, 2);

  const { agent = "" } = await start();
  expect(agent).toBe(dataLayout(folder).agent);
  expect(statSync(join(agent, "auth")).mtimeMs).toBe(2000);
  expect(readFileSync(join(agent, "settings"), "utf8")).toBe("{}");
  expect(readlinkSync(join(agent, "own"))).toBe("auth");
});

test("a failed copy takes back what it added, runs on the source and is tried again", async () => {
  const { folder, source, start } = pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  writeFiles(source.desktop, { "z/late": "" });
  writeFiles(folder, { "desktop/z": "a file where a folder must go", "desktop/theirs": "" });

  expect(await start()).toEqual(source);
  expect(warn).toHaveBeenCalledWith(`The data could not be copied to ${folder}`, expect.any(Error));
  expect(readdirSync(join(folder, "desktop"))).toEqual(["theirs", "z"]);

  rmSync(join(folder, "desktop/z"));
  expect(await start()).toEqual(dataLayout(folder));
});

test("a move waits while the data to copy is away, as on another drive", async () => {
  const { home, folder, source, start } = pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const [agent, away] = [source.agent, join(home, "away")];
  renameSync(agent, away);
  expect(await start()).toEqual({ desktop: source.desktop });
  expect([existsSync(agent), readDataLocation(source.desktop)]).toEqual([false, { folder, source }]);

  renameSync(away, agent);
  expect(await start()).toEqual(dataLayout(folder));
  expect(readFileSync(join(folder, "agent/auth"), "utf8")).toBe("key");
});

test("nothing is copied while another instance runs on the source", async () => {
  const { folder, source, start } = pendingMove();
  expect(await start(true)).toEqual(source);
  expect(readdirSync(folder)).toEqual([]);
});

test("a start during another one's copy waits for it, and copies nothing itself", async () => {
  const { folder, source, start } = pendingMove();
  const { second } = await withFileLock(join(source.desktop, LOCATION_FILE), async () => {
    const started = start();
    writeDataLocation(source.desktop, { folder });
    return { second: started };
  });
  expect(await second).toEqual(dataLayout(folder));
  expect(readdirSync(folder)).toEqual([]);
});

test("a lock that cannot be made, as on a full disk, does not keep the app from starting", async () => {
  const { source, start } = pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const lock = join(source.desktop, `${LOCATION_FILE}.lock`);
  writeFiles(source.desktop, { [`${LOCATION_FILE}.lock`]: "a file where a folder must go" });
  utimesSync(lock, 0, 0);
  expect(await start()).toEqual(source);

  rmSync(lock);
  expect((await start()).desktop).not.toBe(source.desktop);
});

test("a folder around or inside the data in use is refused, also through a link", () => {
  const { home, folder, source } = pendingMove();
  symlinkSync(source.agent, join(folder, "link"));
  for (const chosen of [home, source.desktop, join(source.desktop, "a"), join(folder, "link")]) {
    expect(() => locationFor(chosen, true, source)).toThrow("Choose a folder outside Tolvan's own data folder.");
  }
  const beside = join(home, "agent..x");
  expect(existsSync(beside)).toBe(false);
  expect(() => locationFor(beside, false, source)).toThrow(`${beside} does not exist.`);
  mkdirSync(beside);
  expect(locationFor(beside, false, source)).toEqual({ folder: beside });
});

test.each([true, false])(
  "a folder that is gone is not made anew, and serves again when it is back (copy: %s)",
  async (copy) => {
    const { folder, source, start } = pendingMove();
    writeDataLocation(source.desktop, locationFor(folder, copy, source));
    rmSync(folder, { recursive: true });
    expect([await start(), existsSync(folder)]).toEqual([copy ? source : { desktop: source.desktop }, false]);
    mkdirSync(folder);
    expect(await start()).toEqual(dataLayout(folder));
  },
);

test.skipIf(process.platform === "win32")(
  "a drive without links, on which the browser would not start, is refused",
  () => {
    const { folder, source } = pendingMove();
    vi.spyOn(fs, "symlinkSync").mockImplementation(() => {
      throw Object.assign(new Error("EPERM"), { code: "EPERM" });
    });
    syncBuiltinESMExports();
    onTestFinished(() => {
      vi.restoreAllMocks();
      syncBuiltinESMExports();
    });
    expect(() => locationFor(folder, false, source)).toThrow("cannot keep its data");
    expect(readdirSync(folder)).toEqual([]);
  },
);

test.runIf(process.platform === "linux")(
  "a folder that takes no files is neither accepted nor started on",
  async () => {
    const { source, start } = pendingMove();
    expect(() => locationFor("/sys", false, source)).toThrow("Tolvan cannot keep its data in /sys");
    writeDataLocation(source.desktop, { folder: "/sys" });
    expect(await start()).toEqual({ desktop: source.desktop });
  },
);
