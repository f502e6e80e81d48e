// Ways to harm an application under test: its processes and its disks.
import { execFileSync, spawnSync } from "node:child_process";
import { closeSync, cpSync, mkdtempSync, openSync, readdirSync, readFileSync, rmSync, writeSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { allowErrors } from "@tolvan-ai/base/testing";
import { onTestFinished } from "vitest";

export const DATA = ".config/tolvan-desktop";

/** The living processes whose command line has all these parts. Linux only. */
export function processesWith(...parts: string[]): number[] {
  return readdirSync("/proc")
    .map(Number)
    .filter((id) => id > 0 && parts.every((part) => commandLine(id).includes(part)));
}

function commandLine(id: number): string {
  try {
    return readFileSync(`/proc/${id}/cmdline`, "utf8");
  } catch {
    return "";
  }
}

/** Of the browser that works in this home folder: its main process, those of the pages, or that of its helper. */
export function killBrowser(home: string, part: "engine" | "pages" | "helper"): void {
  const ids = processesWith(`--user-data-dir=${home}/`).filter((id) => {
    const line = commandLine(id);
    if (part === "engine") return !line.includes("--type=");
    return line.includes("--type=renderer") && line.includes("--extension-process") === (part === "helper");
  });
  if (ids.length === 0) throw new Error(`The browser has no process of the kind "${part}".`);
  allowErrors(part === "pages" ? /^The page \S+ has crashed/ : /^The browser that draws the windows has ended/);
  for (const id of ids) process.kill(id, "SIGKILL");
}

/** Moves what the folder holds onto a small disk of its own until the test ends. False where that is not allowed. */
export function mountSmallDisk(folder: string, megabytes: number): boolean {
  const aside = mkdtempSync(join(tmpdir(), "tolvan-disk-"));
  cpSync(folder, aside, { recursive: true });
  const mounted = spawnSync("mount", ["-t", "tmpfs", "-o", `size=${megabytes}m`, "tmpfs", folder]).status === 0;
  if (mounted) {
    cpSync(aside, folder, { recursive: true });
    onTestFinished(() => void execFileSync("umount", ["-l", folder]));
  }
  rmSync(aside, { recursive: true });
  return mounted;
}

/** Gives the function that frees the space again. */
export function fillDisk(folder: string): () => void {
  allowErrors(/ENOSPC|The disk is full/);
  const file = join(folder, "ballast");
  const descriptor = openSync(file, "a");
  const block = Buffer.alloc(1 << 20);
  try {
    while (writeSync(descriptor, block) === block.length);
  } catch {
    // It is full.
  } finally {
    closeSync(descriptor);
  }
  return () => rmSync(file);
}
