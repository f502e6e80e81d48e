// What a watch needs to know of the repository around a folder, read without starting git.
import { stat } from "node:fs/promises";
import { basename, dirname, join, relative, resolve } from "node:path";
import { boundedMatcher, readTextFile, TOO_SLOW } from "@tolvan-ai/base";
import type { Ignore } from "ignore";

export interface Repository {
  readonly root: string;
  readonly gitFolder: string;
}

/** The patterns of one ignore file, which hold below `folder`. */
export interface IgnoreRules {
  readonly folder: string;
  readonly test: (paths: readonly string[]) => readonly ReturnType<Ignore["test"]>[] | typeof TOO_SLOW;
}

function textOrEmpty(file: string): Promise<string> {
  return readTextFile(file).catch(() => "");
}

export async function findRepository(folder: string): Promise<Repository | null> {
  const dotGit = join(folder, ".git");
  const found = await stat(dotGit).catch(() => null);
  if (found?.isDirectory()) return { root: folder, gitFolder: dotGit };
  const pointer = found && /^gitdir: (.+)/.exec(await textOrEmpty(dotGit))?.[1];
  if (pointer) return { root: folder, gitFolder: resolve(folder, pointer) };
  return dirname(folder) === folder ? null : findRepository(dirname(folder));
}

export async function readRules(folder: string, file = join(folder, ".gitignore")): Promise<IgnoreRules[]> {
  const text = await textOrEmpty(file);
  if (text === "") return [];
  const { default: ignore } = await import("ignore");
  let patterns: Ignore | undefined;
  const test = boundedMatcher((paths: readonly string[]) => {
    patterns ??= ignore({ ignorecase: false, allowRelativePaths: true }).add(text);
    return paths.map(patterns.test, patterns);
  });
  return [{ folder, test }];
}

/** The rules that reach a folder from above it, the weakest first. */
export async function inheritedRules({ root, gitFolder }: Repository, folder: string): Promise<IgnoreRules[]> {
  if (folder === root) return readRules(root, join(gitFolder, "info", "exclude"));
  const parent = dirname(folder);
  const rules = [...(await inheritedRules({ root, gitFolder }, parent)), ...(await readRules(parent))];
  // Whoever works inside an ignored folder still wants to see it change.
  return ignoredIn(rules, parent, [basename(folder)]).size > 0 ? [] : rules;
}

/** Which of the folders in `parent` the rules leave out. All are asked about at once: each call to a matcher is dear. */
export function ignoredIn(rules: readonly IgnoreRules[], parent: string, names: readonly string[]): Set<string> {
  const ignored = new Set<string>();
  let undecided = names;
  for (const rule of rules.toReversed()) {
    if (undecided.length === 0) break;
    const verdicts = rule.test(undecided.map((name) => `${relative(rule.folder, join(parent, name))}/`));
    // Rules that take too long ignore nothing: that costs only watches.
    if (verdicts === TOO_SLOW) continue;
    for (const [at, name] of undecided.entries()) if (verdicts[at]?.ignored) ignored.add(name);
    undecided = undecided.filter((_, at) => !verdicts[at]?.ignored && !verdicts[at]?.unignored);
  }
  return ignored;
}
