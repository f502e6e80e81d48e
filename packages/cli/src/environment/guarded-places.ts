// The files that decide what runs later. Whoever may write them unasked may run anything unasked.
import { lstatSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { dirname, join, relative, sep } from "node:path";
import { isInside, realPath } from "@tolvan-ai/base";
import { PROJECT_DIR } from "./places";

export const GUARDED_FOLDERS = [".git", PROJECT_DIR, ".agents"];

/** What other programs run by themselves when somebody enters or opens a folder, commits, or only goes on working. */
const GUARDED_NAMES = [
  ...[...GUARDED_FOLDERS, ".lsp.json", ".mcp.json"],
  ...["mise", ".mise", "mise.toml", ".mise.toml", ".rprofile"],
  ...[".vscode", ".idea", ".devcontainer", ".helix", ".nvim.lua", ".nvimrc", ".exrc", ".bsp", ".cargo", ".mvn"],
  ...[".husky", ".lefthook", "lefthook.yml", ".pre-commit-config.yaml", ".overcommit.yml"],
  // A language server that is at work loads modules from there.
  ...["node_modules", ".yarn", ".pnp.cjs", ".venv", "venv", "site-packages"],
];

/**
 * A repository may name any folder for its hooks, and git takes any folder with a "HEAD" for a repository. Beside
 * "mise.toml" counts "mise.local.toml", beside "lefthook.yml" also "lefthook-local.yaml". A repository's settings often
 * include a ".gitconfig" that lies in the project.
 */
const GUARDED_FILES = [
  /^(?:head|(?:pre|post)-[a-z-]+|(?:prepare-)?commit-msg|applypatch-msg|reference-transaction|sendemail-validate)$/,
  /^\.?(?:lefthook|mise)[.-]/,
  /^\.(?:envrc|gitconfig)/,
];

/** Editors and agents keep in such files, below a hidden folder, what they run: ".zed/tasks.json". */
const TOOL_SETTINGS = /^(?:settings|tasks|hooks|mcp)(?:\.local)?\.json$/;

/** Below the home folder: the settings of programs and shells, and what starts at the sign-in. */
const HOME_SETTINGS = /^(?:\.[^/]+|bin|Library|AppData|(?:[^/]+\/)?Documents\/(?:Windows)?PowerShell)(?=\/|$)/i;

/** No system takes a longer one, and one of a million folders would hold up everything at each look. */
export const MAX_PATH_LENGTH = 32_767;

export type FilePlace = "project" | "temporary" | "elsewhere" | "guarded";

interface Surroundings {
  cwd: string;
  agentDir: string;
  homeDir?: string;
  tempDir?: string;
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true;
}

export function plansFolder(cwd: string): string {
  return join(cwd, PROJECT_DIR, "plans");
}

/** Tells where a write to an absolute path would land, links followed. */
export function placesAround({
  cwd,
  agentDir,
  homeDir = homedir(),
  tempDir = tmpdir(),
}: Surroundings): (file: string) => FilePlace {
  const [root, home, temp] = [realPath(cwd), realPath(homeDir), realPath(tempDir)];
  const links = GUARDED_NAMES.map((name) => join(root, name)).filter(isLink);
  const folders = [agentDir, ...links].map((folder) => realPath(folder));
  return (file) => {
    if (file.length > MAX_PATH_LENGTH) return "elsewhere";
    const target = realPath(file);
    // The agent checks off the steps of its plans there.
    if (dirname(target) === plansFolder(root) && target.endsWith(".md")) return "project";
    const inProject = isInside(root, target);
    /** Whether it lies in the folder, and not in one of `inner`, which may lie there too. */
    const isPartOf = (folder: string, ...inner: string[]) =>
      isInside(folder, target) && !inner.some((each) => isInside(folder, each) && isInside(each, target));
    // Only what lies below the project counts, since a worktree itself lies in such a folder.
    // Where names ignore case, some signs that are in lower case are one with another: "ſ" with "s".
    const path = (inProject ? relative(root, target) : target).toUpperCase().toLowerCase();
    // On Windows the name of a stream may follow that of the file.
    const names = path.split(sep).map((name) => name.replace(/:.*/, ""));
    const ownName = names.at(-1) ?? "";
    const wayFromHome = isInside(home, target) ? relative(home, target).replaceAll(sep, "/") : "";
    const homeSettings = HOME_SETTINGS.exec(wayFromHome)?.map((folder) => join(home, folder)) ?? [];
    const isGuarded =
      names.some((name) => GUARDED_NAMES.includes(name)) ||
      GUARDED_FILES.some((pattern) => pattern.test(ownName)) ||
      (TOOL_SETTINGS.test(ownName) && names.slice(0, -1).some((name) => /^\../.test(name))) ||
      [...folders, ...homeSettings].some((folder) => isPartOf(folder, root, temp));
    if (isGuarded) return "guarded";
    if (inProject) return "project";
    return isPartOf(temp, home) ? "temporary" : "elsewhere";
  };
}

export function placeOfFile(file: string, around: Surroundings): FilePlace {
  return placesAround(around)(file);
}
