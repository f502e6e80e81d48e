// The files that decide what runs later. Whoever may write them unasked may run anything unasked.
import { homedir } from "node:os";
import { basename, dirname, join, relative, sep } from "node:path";
import { isInside, realPath } from "@tolvan-ai/base";
import { PROJECT_DIR } from "./places";

export const GUARDED_FOLDERS = [".git", PROJECT_DIR, ".agents"];

/** It names the programs that serve a project's languages. */
const LSP_FILE = ".lsp.json";

export type FilePlace = "project" | "elsewhere" | "guarded";

export function plansFolder(cwd: string): string {
  return join(cwd, PROJECT_DIR, "plans");
}

/** Where a write to the absolute path would land, links followed. */
export function placeOfFile(
  file: string,
  { cwd, agentDir, homeDir = homedir() }: { cwd: string; agentDir: string; homeDir?: string },
): FilePlace {
  const [root, target, home] = [realPath(cwd), realPath(file), realPath(homeDir)];
  // The agent checks off the steps of its plans there.
  if (dirname(target) === plansFolder(root) && target.endsWith(".md")) return "project";
  const inProject = isInside(root, target);
  // Only what lies below the project counts, since a worktree itself lies in such a folder.
  const names = (inProject ? relative(root, target) : target).toLowerCase().split(sep);
  const homeSettings = isInside(home, target) ? [join(home, relative(home, target).split(sep)[0] ?? "")] : [];
  const folders = [
    ...[agentDir, ...[...GUARDED_FOLDERS, LSP_FILE].map((name) => join(cwd, name))].map((folder) => realPath(folder)),
    ...homeSettings.filter((path) => basename(path).startsWith(".")),
  ];
  const isGuarded =
    names.some((name) => GUARDED_FOLDERS.includes(name)) ||
    names.at(-1) === LSP_FILE ||
    // Git takes any folder with such a file for a repository, and obeys the configuration beside it.
    names.at(-1) === "head" ||
    folders.some((folder) => isInside(folder, target) && !(inProject && isInside(folder, root)));
  if (isGuarded) return "guarded";
  return inProject ? "project" : "elsewhere";
}
