/*
 * Checks the environment module through its index, partly against temporary folders and partly
 * against made-up paths. The crash and shell tests steer the code through stubbed environment
 * variables, which it reads anew at each call. The path table needs no files, because the
 * surrounding folders are passed in.
 */
import { chmodSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { findProgram } from "@tolvan-ai/base";
import { afterEach, expect, test, vi } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { getPackageDir, getShellConfig, placeOfFile, recordCrash, VERSION } from ".";

afterEach(() => vi.unstubAllEnvs());

test("the change log begins with this version", () => {
  // Without the g flag only the topmost version heading is compared, so the newest entry has to
  // come first.
  expect(/^## \[(.+)\]/m.exec(readFileSync(join(getPackageDir(), "CHANGELOG.md"), "utf8"))?.[1]).toBe(VERSION);
});

test("crashes are added, newest last, also over a broken file", () => {
  const agentDir = tempFolder({ "crashes.json": "[{" });
  vi.stubEnv("TOLVAN_CODING_AGENT_DIR", agentDir);
  recordCrash(new Error("First."));
  // A thrown value need not be an Error. A string has no stack, and JSON leaves the undefined
  // field out.
  recordCrash("Second.");
  expect(JSON.parse(readFileSync(join(agentDir, "crashes.json"), "utf8"))).toMatchObject([
    { message: "First." },
    { message: "Second." },
  ]);
});

test("programs are not taken from relative folders, and a shell that does not read bash is passed over", () => {
  const folder = tempFolder({ fish: "" });
  chmodSync(join(folder, "fish"), 0o755);
  vi.stubEnv("PATH", relative(process.cwd(), folder));
  expect(findProgram("fish")).toBeUndefined();
  // An absolute path is not enough: "fish" is neither bash nor zsh, so the search goes on to
  // /bin/bash, which the testing machine must have.
  vi.stubEnv("SHELL", join(folder, "fish"));
  expect(getShellConfig().shell).toBe("/bin/bash");
  expect(() => getShellConfig(join(folder, "missing"))).toThrow("was not found");
});

test("in a project and below the home folder, what other programs run by themselves is guarded", () => {
  const homeDir = "/home/ada";
  const places = {
    "code/app/a.ts": "project",
    "code/app/package.json": "project",
    "code/app/.github/workflows/ci.yml": "project",
    "code/app/.gitconfig": "guarded",
    "code/app/web/node_modules/typescript/lib/tsc.js": "guarded",
    "code/app/.zed/tasks.json": "guarded",
    "code/other/package.json": "elsewhere",
    "Documents/notes.md": "elsewhere",
    "Documents/PowerShell/profile.ps1": "guarded",
    "OneDrive - Acme/Documents/WindowsPowerShell/profile.ps1": "guarded",
    "AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup/a.cmd": "guarded",
    "AppData/Local/Temp/a": "temporary",
    "Library/LaunchAgents/a.plist": "guarded",
    "code/app/.envrc:$DATA": "guarded",
  };
  const around = { cwd: join(homeDir, "code/app"), agentDir: "/agent", homeDir };
  // The temporary folder lies below AppData, which is guarded, yet its files count as temporary.
  const placeOf = (path: string) =>
    placeOfFile(join(homeDir, path), { ...around, tempDir: join(homeDir, "AppData/Local/Temp") });
  expect(Object.keys(places).map(placeOf)).toEqual(Object.values(places));
  // Library is guarded below the home folder, but a project inside it stays writable as a project.
  const inside = { ...around, cwd: join(homeDir, "Library/app") };
  expect(placeOfFile(join(inside.cwd, "a"), inside)).toBe("project");
});
