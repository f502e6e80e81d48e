import { chmodSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { findProgram } from "@tolvan-ai/base";
import { afterEach, expect, test, vi } from "vitest";
import { tempFolder } from "../../../../src/testing/folders";
import { getPackageDir, getShellConfig, recordCrash, VERSION } from ".";

afterEach(() => vi.unstubAllEnvs());

test("the change log begins with this version", () => {
  expect(/^## \[(.+)\]/m.exec(readFileSync(join(getPackageDir(), "CHANGELOG.md"), "utf8"))?.[1]).toBe(VERSION);
});

test("crashes are added, newest last, also over a broken file", () => {
  const agentDir = tempFolder({ "crashes.json": "[{" });
  vi.stubEnv("TOLVAN_CODING_AGENT_DIR", agentDir);
  recordCrash(new Error("First."));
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
  vi.stubEnv("SHELL", join(folder, "fish"));
  expect(getShellConfig().shell).toBe("/bin/bash");
  expect(() => getShellConfig(join(folder, "missing"))).toThrow("was not found");
});
