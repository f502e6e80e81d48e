/*
 * Tests the settings through real files: `folders` writes a user's and a project's settings.json,
 * opens managers on them and reads back what was stored. Getters show the merged view in memory,
 * and `stored` shows what a flush has put on disk, so a test can tell the two apart. What was last
 * read from a path is shared by all managers of this process, which the tests of broken files
 * depend on.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { SettingsManager } from ".";

/**
 * Each call of `open` makes a new manager on the same two files, which lets a test play several
 * managers against each other.
 */
function folders(user: object, project: object = {}) {
  const agentDir = tempFolder({ "settings.json": JSON.stringify(user) });
  const cwd = tempFolder({ ".tolvan/settings.json": JSON.stringify(project) });
  const userFile = join(agentDir, "settings.json");
  return {
    userFile,
    stored: () => JSON.parse(readFileSync(userFile, "utf8")),
    open: (projectTrusted = true) => SettingsManager.create(cwd, agentDir, { projectTrusted }),
  };
}

test("a trusted project lies over the user, but for the user's own keys and values of a wrong shape", () => {
  const { open } = folders(
    { retry: { enabled: false, maxRetries: 5 }, skills: ["a"], outputPad: 0, sessionDir: "~/s", transport: "pigeon" },
    {
      retry: { maxRetries: 1 },
      skills: ["b"],
      outputPad: 2,
      sessionDir: "/x",
      httpProxy: "http://x",
      sandbox: { network: false },
      defaultProjectTrust: "always",
    },
  );
  // The project's `outputPad` of 2 is neither 0 nor 1, so it is dropped before the merge and the
  // user's 0 shows through.
  expect(open().getSettings()).toEqual({
    retry: { enabled: false, maxRetries: 1 },
    skills: ["a", "b"],
    outputPad: 0,
    sessionDir: "~/s",
  });
  expect([open().getTransport(), open().getSessionDir()]).toEqual(["auto", join(homedir(), "s")]);
  // The raw view still has the value that the check leaves out.
  expect(open().getProjectSettings()).toMatchObject({ outputPad: 2 });

  const untrusted = open(false);
  expect([untrusted.getSettings().skills, untrusted.getProjectSettings()]).toEqual([["a"], {}]);
  expect(() => untrusted.setApprovalMode("yolo", "project")).toThrow("trusted");
  expect(untrusted.getApprovalMode()).toBe("default");
});

// `JSON.stringify` omits undefined, so such a case stands for a file without the key. An empty
// list is written, and means no tools.
test.each([
  [undefined, undefined, undefined],
  [undefined, ["+grep", "-bash"], ["read", "edit", "write", "grep"]],
  [["read"], ["+ls"], ["read", "ls"]],
  [["read"], ["bash"], ["bash"]],
  [[], undefined, []],
])("tools of the user %j and the project %j", (user, project, tools) => {
  expect(folders({ defaultTools: user }, { defaultTools: project }).open().getDefaultTools()).toEqual(tools);
});

test("managers of one file lose none of each other's changes, nor keys they do not know", async () => {
  const { open, stored } = folders({ unknown: 1, images: { autoResize: false }, shellPath: "/bin/sh" });
  const [first, second] = [open(), open()];
  first.setBlockImages(true);
  // The dot in "a.1" must stay part of one key and not open a further level.
  first.setModelThinkingLevel("p", "a.1", "low");
  second.setModelThinkingLevel("p", "b", "high");
  second.setShellPath();
  await Promise.all([first.flush(), second.flush()]);
  expect(stored()).toEqual({
    unknown: 1,
    images: { autoResize: false, blockImages: true },
    modelThinkingLevels: { "p/a.1": "low", "p/b": "high" },
  });
});

test("a change survives a reload, and one made during a flush is written by the next", async () => {
  const { open, stored } = folders({});
  const settings = open();
  settings.setOutputPad(0);
  await settings.reload();
  const flushing = settings.flush();
  // Gives the flush a turn to take its copy of the held changes, so that the next change comes
  // after it.
  await Promise.resolve();
  settings.setRetryEnabled(false);
  await flushing;
  expect(settings.getRetryEnabled()).toBe(false);
  await settings.flush();
  expect(stored()).toEqual({ outputPad: 0, retry: { enabled: false } });
});

test("a file that does not parse is reported once and never overwritten, and the change does not look saved", async () => {
  const { open, userFile } = folders({}, { outputPad: 0 });
  const settings = open();
  // The comma before the closing brace makes this invalid JSON. The file was read well when the
  // manager opened, hence `keptLast` is true below.
  writeFileSync(userFile, '{\n"theme": "dark",\n}');
  await settings.reload();
  settings.setTransport("sse");
  await settings.flush();
  expect(settings.drainErrors()).toMatchObject([
    { scope: "global", error: { message: `${userFile} is not valid JSON (line 3).` }, keptLast: true },
  ]);
  expect([settings.drainErrors(), settings.getTransport(), settings.getOutputPad()]).toEqual([[], "auto", 0]);
  expect(readFileSync(userFile, "utf8")).toBe('{\n"theme": "dark",\n}');
});

test.each([
  ["user's", "{", "{}"],
  ["project's", "{}", "{"],
])("while nobody knows the rules of the %s file, sessions start in no mode that trusts them", (_, user, project) => {
  // These files are broken from the first read on, so there is no earlier content to fall back on
  // and only "plan" gets through.
  const agentDir = tempFolder({ "settings.json": user });
  const cwd = tempFolder({ ".tolvan/settings.json": project });
  const settings = SettingsManager.create(cwd, agentDir, { projectTrusted: true });
  settings.setApprovalMode("auto");
  const allowed = (["yolo", "auto-edit", "plan"] as const).map((mode) => settings.allowedApproval(mode));
  expect([settings.getApprovalMode(), ...allowed]).toEqual(["default", "default", "default", "plan"]);
});

test("the device id is made once for all managers", async () => {
  const { open, stored } = folders({});
  // Both open before an id exists, so the second has to look at the file again to find the first
  // one's.
  const [first, second] = [open(), open()];
  const deviceId = first.getOrCreateDeviceId();
  // The id is returned before its flush is done, so the file has to be polled.
  await expect.poll(stored).toEqual({ deviceId });
  expect(second.getOrCreateDeviceId()).toBe(deviceId);
});

test("compaction leaves room to work in a small window", () => {
  const settings = SettingsManager.inMemory({}, { projectTrusted: false });
  // Here the room is 22,768 tokens, of which 11,384 are reserved and 5,692 kept. After the 11,000
  // below, 4,692 remain.
  const contextWindow = 32_768;
  const { reserveTokens, keepRecentTokens } = settings.getCompactionSettings({ contextWindow });
  // After a compaction the instructions, the tools and the summary are there again, too.
  expect(contextWindow - reserveTokens - keepRecentTokens - 11_000).toBeGreaterThan(4000);
  expect(settings.getCompactionSettings({ contextWindow: 200_000 })).toEqual(settings.getCompactionSettings());
});
