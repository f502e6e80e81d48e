/*
 * Runs the pointer's whole life on real temporary folders: `locationFor` checks a choice,
 * `writeDataLocation` stores it and `applyDataLocation` follows it. Each test begins with
 * `pendingMove`, which leaves a copy due but not done. A call of its `start` then stands for one
 * launch, and what one launch leaves to the next lies on disk alone. The checks therefore look at
 * both the place returned and the files left behind.
 */
import fs, {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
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

/**
 * `locationFor` already makes empty agent and desktop folders in the target, so their being there
 * does not show that anything was copied.
 */
async function pendingMove() {
  const home = tempFolder({
    "desktop/state": "new",
    "desktop/a/Cache/x": "",
    "desktop/a/kept": "",
    "agent/auth": "key",
  });
  const folder = tempFolder();
  const source = dataLayout(home);
  writeDataLocation(source.desktop, await locationFor(folder, true, source));
  // The environment is new for each start, since `applyDataLocation` sets the agent's folder with
  // `||=` and a value from an earlier start would win.
  const start = async (taken = false) => {
    const environment: NodeJS.ProcessEnv = {};
    const place = await applyDataLocation(source.desktop, async () => taken, environment);
    return { desktop: place.folder, agent: environment["TOLVAN_CODING_AGENT_DIR"], problem: place.problem };
  };
  return { home, folder, source, start };
}

test("the next start copies once, without caches and without replacing what is there", async () => {
  const { folder, source, start } = await pendingMove();
  writeFiles(folder, { "desktop/state": "older" });
  expect(dataFolder(source.desktop, source)).toEqual({ agent: source.agent, folder: null, pending: folder });

  // `toEqual` passes over undefined properties, so this also shows that the start had no problem.
  expect(await start()).toEqual(dataLayout(folder));
  expect(readFileSync(join(folder, "desktop/state"), "utf8")).toBe("older");
  expect(readFileSync(join(folder, "agent/auth"), "utf8")).toBe("key");
  // The pointer and its lock lie in the source while the copy runs, and `planMove` leaves both
  // out.
  expect(readdirSync(join(folder, "desktop"))).toEqual(["a", "state"]);
  expect(readdirSync(join(folder, "desktop/a"))).toEqual(["kept"]);
  // The commit has dropped `source`, which is what keeps later starts from copying again.
  expect(readDataLocation(source.desktop)).toEqual({ folder });
  expect(dataFolder(source.desktop, dataLayout(folder))).toMatchObject({ folder, pending: null });
});

test("copied files keep their times, by which sessions are sorted, and links lead where they led", async () => {
  const { home, folder, source, start } = await pendingMove();
  writeFiles(home, { "dotfiles/settings.json": "{}" });
  // This link leads out of the agent's folder, so the copy gets an absolute path; the next one
  // stays inside and keeps its relative text.
  symlinkSync("../dotfiles/settings.json", join(source.agent, "settings"));
  symlinkSync("auth", join(source.agent, "own"));
  // Set in seconds but read back in milliseconds, so 2 becomes 2000.
  utimesSync(join(source.agent, "auth"), 1, 2);

  const { agent = "" } = await start();
  expect(agent).toBe(dataLayout(folder).agent);
  expect(statSync(join(agent, "auth")).mtimeMs).toBe(2000);
  expect(readFileSync(join(agent, "settings"), "utf8")).toBe("{}");
  expect(readlinkSync(join(agent, "own"))).toBe("auth");
});

test("a failed copy takes back what it added, runs on the source and is tried again", async () => {
  const { folder, source, start } = await pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  writeFiles(source.desktop, { "z/late": "" });
  // `makeFolder` throws on the file at desktop/z. The rollback removes only what the steps added,
  // so `theirs` and that file stay.
  writeFiles(folder, { "desktop/z": "a file where a folder must go", "desktop/theirs": "" });

  expect(await start()).toMatchObject(source);
  expect(warn).toHaveBeenCalledWith(`The data could not be copied to ${folder}`, expect.any(Error));
  expect(readdirSync(join(folder, "desktop"))).toEqual(["theirs", "z"]);

  rmSync(join(folder, "desktop/z"));
  expect(await start()).toEqual(dataLayout(folder));
});

test("a move waits while the data to copy is away, as on another drive", async () => {
  const { home, folder, source, start } = await pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const [agent, away] = [source.agent, join(home, "away")];
  renameSync(agent, away);
  expect(await start()).toMatchObject({ desktop: source.desktop, problem: { kind: "away", folder: agent } });
  // The missing agent folder must not be made here: an empty one would pass for the source, and
  // the next start would drop the pointer's `source` without having copied the key.
  expect([existsSync(agent), readDataLocation(source.desktop)]).toEqual([false, { folder, source }]);

  renameSync(away, agent);
  expect(await start()).toEqual(dataLayout(folder));
  expect(readFileSync(join(folder, "agent/auth"), "utf8")).toBe("key");
});

test("nothing is copied while another instance runs on the source", async () => {
  const { folder, source, start } = await pendingMove();
  // An exact match, so staying on the source because it is taken is not reported as a problem.
  expect(await start(true)).toEqual(source);
  expect(readdirSync(join(folder, "agent"))).toEqual([]);
});

test("a start during another one's copy waits for it, and copies nothing itself", async () => {
  const { folder, source, start } = await pendingMove();
  const { second } = await withFileLock(join(source.desktop, LOCATION_FILE), async () => {
    // The start reads the pointer before its first await, so it still sees a `source`; only its
    // second look, under the lock, finds the copy done.
    const started = start();
    writeDataLocation(source.desktop, { folder });
    // Wrapped in an object, because an async function that returns a bare promise waits for it,
    // and that start needs the lock held here.
    return { second: started };
  });
  expect(await second).toEqual(dataLayout(folder));
  expect(readdirSync(join(folder, "agent"))).toEqual([]);
});

test("a lock that cannot be made, as on a full disk, does not keep the app from starting", async () => {
  const { source, start } = await pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const lock = join(source.desktop, `${LOCATION_FILE}.lock`);
  // `copyOnce` rethrows only when the lock is a folder, the sign of another start's copy. A file
  // there leads to a warning and a run on the source.
  writeFiles(source.desktop, { [`${LOCATION_FILE}.lock`]: "a file where a folder must go" });
  utimesSync(lock, 0, 0);
  expect(await start()).toMatchObject(source);

  rmSync(lock);
  expect((await start()).desktop).not.toBe(source.desktop);
});

test("a folder around or inside the data in use is refused, also through a link", async () => {
  const { home, folder, source } = await pendingMove();
  symlinkSync(source.agent, join(folder, "link"));
  for (const chosen of [home, source.desktop, join(source.desktop, "a"), join(folder, "link")]) {
    await expect(locationFor(chosen, true, source)).rejects.toThrow("Choose a folder outside");
  }
  // Its path begins with that of the agent's folder and contains two dots, yet it lies beside it
  // and must be accepted.
  const beside = join(home, "agent..x");
  expect(existsSync(beside)).toBe(false);
  await expect(locationFor(beside, false, source)).rejects.toThrow(`${beside} does not exist.`);
  mkdirSync(beside);
  expect(await locationFor(beside, false, source)).toEqual({ folder: beside });
});

test.each([true, false])(
  "the empty mount point of a drive that is away is not taken for a new folder (copy: %s)",
  async (copy) => {
    const { folder, source, start } = await pendingMove();
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
    // Replaces the pointer of `pendingMove`, so that without a copy there is no `source` and the
    // start reports "away" instead of "not-copied".
    writeDataLocation(source.desktop, await locationFor(folder, copy, source));
    renameSync(folder, `${folder}-away`);
    for (const mountPoint of [false, true]) {
      if (mountPoint) mkdirSync(folder);
      const { desktop, problem } = await start();
      expect([desktop, problem]).toMatchObject([source.desktop, { kind: copy ? "not-copied" : "away", folder }]);
      // With no folder both sides are false; with the mount point both are an empty list, so the
      // start has made nothing in it.
      expect(existsSync(folder) && readdirSync(folder)).toEqual(mountPoint && []);
    }
    rmdirSync(folder);
    renameSync(`${folder}-away`, folder);
    expect(await start()).toEqual(dataLayout(folder));
  },
);

test("a drive without room for the data is refused at once, and named at the start when it has filled since", async () => {
  const { folder, source, start } = await pendingMove();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  truncateSync(join(source.agent, "auth"), 2 ** 43);
  // The file of 2 ** 43 bytes is 8388608 MB, and the three bytes of desktop/state round the sum up
  // to 8388609.
  const reason = /takes 8388609 MB.* has only \d+ MB left/;
  await expect(locationFor(folder, true, source)).rejects.toThrow(reason);
  const { desktop, problem } = await start();
  expect([desktop, problem]).toMatchObject([source.desktop, { kind: "not-copied" }]);
  expect(String(warn.mock.calls[0]?.[1])).toMatch(reason);
});

test.skipIf(process.platform === "win32")(
  "a drive without links, on which the browser would not start, is refused",
  async () => {
    // Not the folder of `pendingMove`, which already holds the two data folders and could not be
    // checked for emptiness.
    const { source } = await pendingMove();
    const folder = tempFolder();
    vi.spyOn(fs, "symlinkSync").mockImplementation(() => {
      throw Object.assign(new Error("EPERM"), { code: "EPERM" });
    });
    // Named and namespace imports of node:fs see the replaced function only after this call, and
    // the restored one only after another.
    syncBuiltinESMExports();
    onTestFinished(() => {
      vi.restoreAllMocks();
      syncBuiltinESMExports();
    });
    await expect(locationFor(folder, false, source)).rejects.toThrow("cannot keep its data");
    // The trial folder is removed even when the link fails, and the data folders are made only
    // after that check.
    expect(readdirSync(folder)).toEqual([]);
  },
);

test.runIf(process.platform === "linux")(
  "a folder that takes no files is neither accepted nor started on",
  async () => {
    const { source, start } = await pendingMove();
    await expect(locationFor("/sys", false, source)).rejects.toThrow("Tolvan cannot keep its data in /sys");
    // Written directly, since `locationFor` refuses this folder. Without a `source` no copy is
    // tried, and the missing data folders make it "away".
    writeDataLocation(source.desktop, { folder: "/sys" });
    expect(await start()).toMatchObject({ desktop: source.desktop, problem: { kind: "away" } });
  },
);
