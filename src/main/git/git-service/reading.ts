// What changed: a scope's files, one file's diff, and the marks of the files pane.
import {
  type ChangedFile,
  type ChangeScope,
  type ComparisonView,
  type FileDiff,
  type FileStatus,
  type GitRead,
  inWorkingTree,
  type WorkingScope,
} from "../../../shared/changes";
import {
  addedHunk,
  type LineCounts,
  parseNameStatus,
  parseNumstat,
  parsePatch,
  parseStatus,
  type StatusEntry,
  showHunks,
} from "../git-output";
import { newFileCounts, readNewFile } from "./new-files";
import { DIFF, type Repository } from "./repository";
import { comparisonOf, entryInScope, inScope, isStaged, isUnstaged, stagedState, statusInScope } from "./scopes";

/**
 * Limits the rows of a list and, with them, how many new files are read. The counts of the scopes
 * are not cut.
 */
const MAX_FILES = 1_000;
/**
 * Additions and deletions together. A diff of exactly 20,000 is still shown.
 */
const MAX_CHANGED_LINES = 20_000;
const MAX_DIFF_LINES = 2_000;
/**
 * "-z" keeps unusual names unquoted, and "--untracked-files=all" names each new file instead of
 * its folder. "matching" reports an ignored folder as one entry, such as "build/", without listing
 * its content.
 */
const TREE_STATUS = ["status", "--porcelain=v2", "-z", "--untracked-files=all", "--no-renames", "--ignored=matching"];
/**
 * For a file of which git's numbers say nothing.
 */
const NO_COUNTS: LineCounts = { additions: 0, deletions: 0, binary: false };

/**
 * Paths are relative to the folder that was asked about, and normalised: on a Mac git writes an accent in one piece with
 * its letter, and the disk may not.
 */
export interface TreeStatus {
  readonly changed: ReadonlyMap<string, FileStatus>;
  /** Folders end in "/". */
  readonly ignored: ReadonlySet<string>;
}

/**
 * "more" is how many files were cut from the end of the list.
 */
interface Listing {
  readonly files: ChangedFile[];
  readonly more: number;
}

type NamedFile = Pick<ChangedFile, "path" | "status">;

// Every diff ends its revisions with "--": a project may well have a file named "HEAD".
async function lineCounts(repository: Repository, comparison: readonly string[], ...paths: string[]) {
  return parseNumstat(await repository.git([...DIFF, "--numstat", "-z", ...comparison, "--", ...paths]));
}

async function namedFiles(repository: Repository, range: readonly string[]): Promise<NamedFile[]> {
  return parseNameStatus(await repository.git([...DIFF, "--name-status", "-z", ...range, "--"]));
}

/**
 * Git counts the lines of tracked files; new files are read from disk, as git's diff leaves them
 * out. Cutting the list first keeps the reading within MAX_FILES.
 */
async function workingFiles(
  repository: Repository,
  entries: readonly StatusEntry[],
  scope: WorkingScope,
  counted: Promise<Map<string, LineCounts>> | undefined,
): Promise<Listing> {
  const listed = entries.slice(0, MAX_FILES);
  const untracked = listed.filter((entry) => entry.kind === "untracked").map((entry) => entry.path);
  // With nothing but new files listed, git's counts are not awaited, so their failure does not
  // spoil a list that has no use for them.
  const [trackedCounts, untrackedCounts] = await Promise.all([
    untracked.length < listed.length ? counted : undefined,
    newFileCounts(repository, untracked),
  ]);
  const files = listed.map((entry) => ({
    path: entry.path,
    status: statusInScope(entry, scope),
    staged: stagedState(entry),
    ...((entry.kind === "untracked" ? untrackedCounts : trackedCounts)?.get(entry.path) ?? NO_COUNTS),
  }));
  return { files, more: entries.length - files.length };
}

/**
 * A null range means that there is nothing to compare, and gives an empty list. "staged" is null,
 * since the index plays no part between commits.
 */
async function committedFiles(repository: Repository, range: readonly string[] | null): Promise<Listing> {
  if (!range) return { files: [], more: 0 };
  const [named, counts] = await Promise.all([namedFiles(repository, range), lineCounts(repository, range)]);
  const files = named
    .slice(0, MAX_FILES)
    .map((file) => ({ ...file, staged: null, ...(counts.get(file.path) ?? NO_COUNTS) }));
  return { files, more: named.length - files.length };
}

export async function readChanges(
  repository: Repository,
  scope: ChangeScope,
  lastTurnFiles: readonly string[],
): Promise<GitRead> {
  // Like the status it looks at every file, so the two run side by side. Its failure counts only where it is needed.
  const counted = inWorkingTree(scope)
    ? comparisonOf(scope, () => repository.base()).then((comparison) => lineCounts(repository, comparison))
    : undefined;
  // Settling the counts here handles a rejection at once, even when no one asks for them later.
  // The promise itself still rejects in workingFiles, where the counts are needed.
  const [{ branch, entries }, defaultBranch, lastTurn, operation] = await Promise.all([
    repository.status(),
    repository.defaultBranch(),
    repository.repositoryPaths(lastTurnFiles),
    repository.operation(),
    Promise.allSettled([counted]),
  ]);
  // Not awaited yet: the listing of a branch and the number of its files share this one promise.
  const branchRange = repository.branchRange(branch, defaultBranch);

  async function listing(): Promise<Listing> {
    if (scope.kind === "branch") return committedFiles(repository, await branchRange);
    if (scope.kind === "commit") return committedFiles(repository, await repository.commitRange(scope.sha));
    const shown = entries.filter((entry) => inScope(entry, scope, lastTurn));
    return workingFiles(repository, shown, scope, counted);
  }
  // The branch's files are named in every scope, because their number is shown beside the others.
  // Without a range it stays null, which differs from zero changed files.
  const [{ files, more }, branchFiles, target] = await Promise.all([
    listing(),
    branchRange.then((range) => range && namedFiles(repository, range)),
    repository.pushTarget(branch),
  ]);

  // Taken from all entries, before any cut. A partly staged file counts as both staged and
  // unstaged.
  const counts = {
    lastTurn: entries.filter((entry) => lastTurn.has(entry.path)).length,
    uncommitted: entries.length,
    unstaged: entries.filter(isUnstaged).length,
    staged: entries.filter(isStaged).length,
    branch: branchFiles?.length ?? null,
    conflicted: entries.filter((entry) => entry.kind === "conflicted").length,
  };
  const repo = {
    root: repository.root,
    branch: branch.head,
    head: branch.oid?.slice(0, 7) ?? null,
    pushTo: target?.name ?? null,
    ahead: target?.ahead ?? null,
    defaultBranch: defaultBranch?.name ?? null,
    operation,
    counts,
    filtersOff: repository.filtersOff,
  };
  return { kind: "repo", repo, files, more };
}

/**
 * Counts the lines before asking for the patch, so a huge diff is never fetched. A path without
 * counts has no change in this comparison.
 */
async function textDiff(repository: Repository, comparison: readonly string[] | null, path: string): Promise<FileDiff> {
  const counts = comparison && (await lineCounts(repository, comparison, path)).get(path);
  if (!counts) return { kind: "none" };
  const { additions, deletions, binary } = counts;
  if (binary) return { kind: "binary" };
  if (additions + deletions > MAX_CHANGED_LINES) return { kind: "large", additions, deletions };
  const patch = parsePatch(await repository.git([...DIFF, ...comparison, "--", path]));
  // The patch can still turn out to be binary after the counts did not say so.
  return patch.binary ? { kind: "binary" } : { kind: "text", ...showHunks(patch.hunks, MAX_DIFF_LINES) };
}

/**
 * Expects an entry that is in the scope. A conflicted file gets no diff, and a new one is built
 * from its content with every line added.
 */
async function workingDiff(repository: Repository, scope: WorkingScope, entry: StatusEntry): Promise<FileDiff> {
  if (entry.kind === "conflicted") return { kind: "conflicted" };
  if (entry.kind === "tracked") {
    return textDiff(repository, await comparisonOf(scope, () => repository.base()), entry.path);
  }
  const bytes = await readNewFile(repository, entry.path);
  // Null also stands for a link, a file that is too large and one that vanished meanwhile.
  if (!bytes) return { kind: "binary" };
  const hunk = addedHunk(bytes.toString());
  // Every line of the hunk is an addition, so "a\nb" gives 2.
  const additions = hunk.lines.length;
  return additions > MAX_CHANGED_LINES
    ? { kind: "large", additions, deletions: 0 }
    : { kind: "text", hunks: [hunk], hidden: 0 };
}

export async function readComparison(
  repository: Repository,
  scope: ChangeScope,
  path: string,
): Promise<ComparisonView> {
  // Called only for its check: a path outside the repository throws before git or the disk is
  // asked about it.
  repository.inside(path);
  // What the caller knows of the file comes last and replaces the defaults.
  const view = (diff: FileDiff, file?: Partial<ChangedFile>): ComparisonView => ({
    diff,
    file: { path, status: "modified", staged: null, ...NO_COUNTS, binary: diff.kind === "binary", ...file },
  });
  if (inWorkingTree(scope)) {
    const [entries, operation] = await Promise.all([repository.entriesOf(path), repository.operation()]);
    const shown = entryInScope(entries, scope);
    // A file can have changed outside this scope, such as a new file seen under "staged". Its diff
    // is then "none", but its status still comes from the entry it has.
    const entry = shown ?? entries[0];
    const diff: FileDiff = shown ? await workingDiff(repository, scope, shown) : { kind: "none" };
    const status = entry ? statusInScope(entry, scope) : "modified";
    return { ...view(diff, { status, staged: stagedState(entry) }), operation };
  }
  if (scope.kind === "commit") return view(await textDiff(repository, await repository.commitRange(scope.sha), path));
  const [{ branch }, defaultBranch] = await Promise.all([repository.status(), repository.defaultBranch()]);
  // Without a range the diff is "none", as in textDiff.
  const diff = await textDiff(repository, await repository.branchRange(branch, defaultBranch), path);
  return { ...view(diff), ...(defaultBranch && { defaultBranch: defaultBranch.name }) };
}

export async function readTreeStatus(repository: Repository, folder: string): Promise<TreeStatus> {
  const { files } = repository;
  // Normalised before parsing, so that names compare equal to the folder's, which is normalised
  // below.
  const { entries, ignored } = parseStatus((await repository.git(TREE_STATUS)).normalize());
  // Both ends are resolved, since the folder may be reached through a link and git's paths start
  // at the real root.
  const place = repository.pathBelow(await files.realPath(repository.root), await files.realPath(folder));
  const prefix = place === null ? "" : `${place.normalize()}/`;
  // The "/" in the prefix keeps "application/new" out of "app". An ignored folder can be the very
  // one asked about, "app/", and would leave an empty name.
  const isBelow = (path: string) => path.startsWith(prefix) && path !== prefix;
  // With the prefix "app/", the path "app/gone" becomes "gone".
  const changed = entries
    .filter((entry) => isBelow(entry.path))
    .map((entry) => [entry.path.slice(prefix.length), statusInScope(entry, { kind: "uncommitted" })] as const);
  return {
    changed: new Map(changed),
    ignored: new Set(ignored.filter(isBelow).map((path) => path.slice(prefix.length))),
  };
}
