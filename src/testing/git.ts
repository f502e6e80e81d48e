// Real repositories for tests.
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { tempFolder, writeFiles } from "./folders";

type Files = Parameters<typeof writeFiles>[1];

export interface TestRepository {
  readonly root: string;
  /** Runs git in the root and gives what it printed, without the final line break. */
  git(...args: string[]): string;
  write(files: Files): void;
  read(path: string): string;
  commit(files: Files, message?: string): void;
}

export function stubEnv(name: string, value: string | undefined): void {
  vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
}

/** A repository on the branch "main". `files` are its first commit. */
export function tempRepository(files?: Files): TestRepository {
  const root = tempFolder();
  const git = (...args: string[]) =>
    execFileSync("git", args, { cwd: root, encoding: "utf8", stdio: "pipe" }).trimEnd();
  const commit = (changed: Files, message = "Change") => {
    writeFiles(root, changed);
    git("add", "-A");
    git("commit", "-q", "--allow-empty", "-m", message);
  };
  git("init", "-q", "-b", "main");
  git("config", "user.name", "Ada");
  git("config", "user.email", "ada@example.com");
  if (files) commit(files, "Start");
  const read = (path: string) => readFileSync(join(root, path), "utf8");
  return { root, git, commit, read, write: (changed) => writeFiles(root, changed) };
}

/** A new bare repository, added as a remote. Gives its folder. */
export function addBareRemote(repository: TestRepository, name = "origin"): string {
  const folder = tempFolder();
  repository.git("init", "-q", "--bare", folder);
  repository.git("remote", "add", name, folder);
  return folder;
}

export function writeScript(folder: string, path: string, script: string): void {
  writeFiles(folder, { [path]: `#!/bin/sh\n${script}\n` });
  chmodSync(join(folder, path), 0o755);
}

/** Puts a shell script on the PATH under a program's name for the running test. Gives the script's folder. */
export function standInProgram(name: string, script: string): string {
  const folder = tempFolder();
  writeScript(folder, name, script);
  stubEnv("PATH", `${folder}${delimiter}${process.env["PATH"]}`);
  return folder;
}
