// Finds the files of each kind of resource below a path.
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { kindOfPath } from "@tolvan-ai/base";
import type { ResourceKind } from "../shared/resource-kinds";

// Deep enough for skills in groups, and an end to links that lead in a circle.
const MAX_SKILL_DEPTH = 4;

const FILE_NAMES: Record<ResourceKind, RegExp> = {
  extensions: /(?<!\.d|\.test)\.[cm]?[jt]s$/,
  skills: /(?<!^readme)\.md$/i,
  prompts: /(?<!^readme)\.md$/i,
  themes: /\.json$/,
};

const isFile = (path: string) => kindOfPath(path) === "file";

function childrenOf(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => !name.startsWith(".") && name !== "node_modules");
    return names.sort().map((name) => join(folder, name));
  } catch {
    return [];
  }
}

/** The file that makes a whole folder one resource. */
function mainFile(kind: ResourceKind, folder: string): string | undefined {
  if (kind === "skills") return [join(folder, "SKILL.md")].find(isFile);
  if (kind !== "extensions" || basename(folder) === "extensions") return undefined;
  return ["index.ts", "index.js", "index.mjs"].map((name) => join(folder, name)).find(isFile);
}

function inSubfolder(kind: ResourceKind, folder: string, depth: number): string[] {
  const main = mainFile(kind, folder);
  if (main) return [main];
  if (kind !== "skills" || depth >= MAX_SKILL_DEPTH) return [];
  return childrenOf(folder).flatMap((child) => inSubfolder(kind, child, depth + 1));
}

/** Finds the resource files at a path. `path` is one resource, as a file or a folder, or a folder of them. */
export function resourceFiles(kind: ResourceKind, path: string): string[] {
  const main = isFile(path) ? path : mainFile(kind, path);
  if (main) return [main];
  return childrenOf(path).flatMap((child) => {
    // A link that leads nowhere is a file too: whoever loads it tells that it cannot be read.
    if (kindOfPath(child) === "folder") return inSubfolder(kind, child, 1);
    return FILE_NAMES[kind].test(basename(child)) ? [child] : [];
  });
}
