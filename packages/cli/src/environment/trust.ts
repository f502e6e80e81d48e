// Which project folders may load resources of their own, and the ways to answer that question.
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { comparablePath, readJsonObject, type Sentence, updateJsonFileSync } from "@tolvan-ai/base";
import { RESOURCE_KINDS } from "../shared/resource-kinds";
import { isOpenToAll } from "./owners";
import { PROJECT_DIR } from "./places";

export interface TrustUpdate {
  path: string;
  /** Null removes the folder's own decision. */
  trusted: boolean | null;
}

export interface TrustOption {
  trusted: boolean;
  /** Absent for an answer that is not saved. */
  savedPath?: string;
  updates: TrustUpdate[];
}

/** Plans, worktrees and launch.json are left out: nothing in them runs or steers the agent unasked. */
const NEEDS_TRUST = [
  ...["settings.json", "mcp.json", ...RESOURCE_KINDS, "agents", "npm", "git"],
  ...["SYSTEM.md", "APPEND_SYSTEM.md", "loop.md"],
]
  .map((name) => `${PROJECT_DIR}/${name}`)
  .concat(".lsp.json");

/** The checkout of a pull request inside a project. */
const PULL_REQUEST = /[\\/]\.tolvan[\\/]worktrees[\\/]pr-\d+$/i;

/** Folders are compared by their real paths, so that a link inside a trusted one does not lend that trust to its target. */
export class ProjectTrustStore {
  private readonly file: string;

  constructor(agentDir: string) {
    this.file = join(agentDir, "trust.json");
  }

  get(folder: string): boolean | null {
    return this.getEntry(folder)?.decision ?? null;
  }

  /**
   * The decision of the folder itself or of the closest folder above it. A pull request is somebody else's code inside
   * the user's project: the project's trust does not reach it.
   */
  getEntry(folder: string): { path: string; decision: boolean } | null {
    const entries = new Map<string, { path: string; decision: boolean }>();
    for (const [path, decision] of Object.entries(this.read())) {
      if (typeof decision === "boolean") entries.set(comparablePath(path), { path, decision });
    }
    let isPullRequest = false;
    for (let key = comparablePath(folder); ; key = dirname(key)) {
      const entry = entries.get(key);
      if (entry) return entry.decision && isPullRequest ? null : entry;
      if (dirname(key) === key) return null;
      isPullRequest ||= PULL_REQUEST.test(key);
    }
  }

  set(folder: string, trusted: boolean | null): void {
    this.setMany([{ path: folder, trusted }]);
  }

  setMany(updates: readonly TrustUpdate[]): void {
    updateJsonFileSync(this.file, (decisions) => {
      for (const { path, trusted } of updates) {
        const key = comparablePath(path);
        for (const stored of Object.keys(decisions).filter((other) => comparablePath(other) === key))
          delete decisions[stored];
        if (trusted !== null) decisions[resolve(path)] = trusted;
      }
    });
  }

  /** A broken file holds no decision, so that folders are asked about again; saving one then says what is wrong. */
  private read(): Record<string, unknown> {
    try {
      return readJsonObject(this.file);
    } catch {
      return {};
    }
  }
}

export function findTrustRequiringProjectResources(folder: string): Sentence[] {
  const found: Sentence[] = NEEDS_TRUST.filter((path) => existsSync(join(folder, path)));
  const { packages, approvalMode } = projectSettings(folder);
  if (Array.isArray(packages) && packages.length > 0) found.push({ key: "trust.projectPackages" });
  // The user would else learn of it from what was done unasked.
  if (approvalMode === "yolo") found.push({ key: "trust.fullAccess" });
  return found;
}

function projectSettings(folder: string): Record<string, unknown> {
  try {
    return readJsonObject(join(folder, PROJECT_DIR, "settings.json"));
  } catch {
    return {};
  }
}

/**
 * The parent folder to offer for trust. Nothing where trusting the parent would trust nearly everything: a root, the
 * home folder, one above it, or one in which all may write, such as "/tmp".
 */
export function getProjectTrustParentPath(folder: string): string | undefined {
  const parent = dirname(resolve(folder));
  const home = comparablePath(homedir());
  const tooWide =
    dirname(parent) === parent || [home, dirname(home)].includes(comparablePath(parent)) || isOpenToAll(parent);
  return tooWide ? undefined : parent;
}

export function getProjectTrustOptions(folder: string, options: { includeSessionOnly?: boolean } = {}): TrustOption[] {
  const path = resolve(folder);
  const parent = getProjectTrustParentPath(path);
  const saved = (trusted: boolean): TrustOption => ({ trusted, savedPath: path, updates: [{ path, trusted }] });
  const unsaved = (trusted: boolean): TrustOption[] => (options.includeSessionOnly ? [{ trusted, updates: [] }] : []);
  // The folder's own decision is closer and would win over the parent's.
  const viaParent = (savedPath: string): TrustOption => ({
    trusted: true,
    savedPath,
    updates: [
      { path: savedPath, trusted: true },
      { path, trusted: null },
    ],
  });
  return [saved(true), ...(parent ? [viaParent(parent)] : []), ...unsaved(true), saved(false), ...unsaved(false)];
}
