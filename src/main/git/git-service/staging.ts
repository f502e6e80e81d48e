// Staging, unstaging and reverting: a hunk, a file or a whole scope.
import { type Sentence, UserError } from "@tolvan-ai/base";
import type { ChangeScope } from "../../../shared/changes";
import { hunkId, hunkPatch, parsePatch, type StatusEntry } from "../git-output";
import { succeeded } from "../tool-runner";
import { holdsRepository } from "./git-files";
import { DIFF, type Repository } from "./repository";
import { entryInScope, inScope, isAnnounced, isStaged, isUnstaged } from "./scopes";

/** Of all the paths on one command line: Windows takes 32,767 characters. Each command reads the whole index. */
const MAX_PATHS_LENGTH = 20_000;
/** Without "-f" git refuses a file that was edited after it was staged; the disk is not touched. */
const FORGET = ["rm", "-r", "--cached", "-f", "-q"];
/** A user's "submodule.recurse" would discard the work inside a submodule too. */
const RESTORE = ["restore", "--no-recurse-submodules"];

async function inBatches(repository: Repository, args: readonly string[], entries: readonly StatusEntry[]) {
  let batch: string[] = [];
  let length = 0;
  for (const { path } of entries) {
    if (batch.length > 0 && length + path.length > MAX_PATHS_LENGTH) {
      await repository.git([...args, "--", ...batch]);
      batch = [];
      length = 0;
    }
    batch.push(path);
    length += path.length + 1;
  }
  if (batch.length > 0) await repository.git([...args, "--", ...batch]);
}

async function changeOf(repository: Repository, path: string, scope: ChangeScope): Promise<StatusEntry> {
  const entries = await repository.entriesOf(path);
  const entry = entryInScope(entries, scope) ?? entries[0];
  if (!entry) throw new UserError({ key: "failure.noChanges", values: { path } });
  return entry;
}

async function entriesIn(repository: Repository, scope: ChangeScope, lastTurnFiles: readonly string[]) {
  const [{ entries }, lastTurn] = await Promise.all([repository.status(), repository.repositoryPaths(lastTurnFiles)]);
  return entries.filter((entry) => inScope(entry, scope, lastTurn));
}

/** Finds the hunk again in the file's diff as it is now, and applies it. */
async function applyHunk(
  repository: Repository,
  hunk: { readonly path: string; readonly id: string; readonly staged: boolean },
  options: readonly string[],
): Promise<void> {
  const comparison = hunk.staged ? ["--cached", await repository.base()] : [];
  const diff = succeeded(await repository.attempt([...DIFF, ...comparison, "--", hunk.path]), DIFF);
  const found = parsePatch(diff.stdout).hunks.find((candidate) => hunkId(candidate) === hunk.id);
  if (!found) throw new UserError({ key: "failure.diffIsOld" });
  if (diff.lossy && found.lines.some((line) => line.includes("\uFFFD"))) {
    throw new UserError({ key: "failure.partNotText", values: { path: hunk.path } });
  }
  const patch = hunkPatch(found, options.includes("-R") ? "new" : "old");
  await repository.git(["apply", "--whitespace=nowarn", ...options, "-"], patch);
}

/** Git stages which commit of a submodule is checked out, and never what is uncommitted in it. */
function requireStageable(entries: readonly StatusEntry[]): void {
  const found = entries.find(
    (entry) => entry.kind === "tracked" && entry.submodule === "in-place" && entry.worktree === "M",
  );
  if (found) throw new UserError({ key: "failure.submoduleWork", values: { path: found.path } });
}

export async function stage(repository: Repository, path: string, id: string | null): Promise<void> {
  const entry = await changeOf(repository, path, { kind: "unstaged" });
  requireStageable([entry]);
  if (id !== null && entry.kind === "tracked") await applyHunk(repository, { path, id, staged: false }, ["--cached"]);
  else if (isUnstaged(entry)) await repository.git(["add", "--", path]);
}

export async function unstage(repository: Repository, path: string, id: string | null): Promise<void> {
  const entry = await changeOf(repository, path, { kind: "staged" });
  if (entry.kind === "conflicted") throw new UserError({ key: "failure.unstageConflict", values: { path } });
  if (id === null) await repository.git([...(await unstaging(repository)), "--", path]);
  else await applyHunk(repository, { path, id, staged: true }, ["--cached", "-R"]);
}

async function unstaging(repository: Repository): Promise<string[]> {
  return (await repository.hasCommit()) ? [...RESTORE, "--staged"] : FORGET;
}

/** Unstages what the Staged scope lists. A conflict stays one: reset, its markers would pass for an ordinary change. */
export async function unstageAll(repository: Repository): Promise<void> {
  const [{ entries }, command] = await Promise.all([repository.status(), unstaging(repository)]);
  if (entries.some(({ kind }) => kind === "conflicted")) await inBatches(repository, command, entries.filter(isStaged));
  else await repository.git([...command, "--", "."]);
}

/** The conflicted files in which git's markers still stand. */
async function unresolved(repository: Repository, entries: readonly StatusEntry[]): Promise<StatusEntry[]> {
  const marked: StatusEntry[] = [];
  for (const entry of entries.filter(({ kind }) => kind === "conflicted")) {
    const found = await repository.attempt(["grep", "-q", "-E", "^<{7,} ", "--", entry.path]);
    if (found.kind === "ok") marked.push(entry);
  }
  return marked;
}

/**
 * Stages all but the unresolved conflicts, and then fails for those: staged, their markers would get committed. It fails
 * as well for what git has left.
 */
export async function stageAll(repository: Repository, scope: ChangeScope, lastTurnFiles: readonly string[]) {
  const everything = scope.kind !== "last-turn";
  // Git refuses to add a path whose deletion is staged already.
  const entries = (await entriesIn(repository, everything ? { kind: "unstaged" } : scope, lastTurnFiles)).filter(
    isUnstaged,
  );
  const left = await unresolved(repository, entries);
  if (everything && left.length === 0) await repository.git(["add", "-A"]);
  else
    await inBatches(
      repository,
      ["add"],
      entries.filter((entry) => !left.includes(entry)),
    );
  if (left[0]) throw new UserError({ key: "failure.conflictMarkers", values: { path: left[0].path } });
  requireStageable(entries);
}

/** What git would delete, without a word, to put a file back: a folder of its name, or a file named as its folder. */
async function inTheWayOf(repository: Repository, path: string): Promise<string[]> {
  const { files } = repository;
  for (const { index } of path.matchAll(/\//g)) {
    const above = path.slice(0, index);
    const full = repository.inside(above);
    if (!(await files.isFolder(full))) return (await files.exists(full)) ? [above] : [];
  }
  const full = repository.inside(path);
  if (!(await files.isFolder(full))) return [];
  if (await holdsRepository(files, full)) return [`${path}/`];
  const held = await repository.git(["ls-files", "-z", "--cached", "--others", "--", path]);
  return held.split("\0").filter((other) => other.startsWith(`${path}/`));
}

async function requireFreePlaces(repository: Repository, entries: readonly StatusEntry[]): Promise<void> {
  const { files } = repository;
  const shownAsNew = new Set(entries.filter((entry) => entry.kind === "untracked").map((entry) => entry.path));
  const reverted = new Set(entries.filter((entry) => !isNestedRepository(entry)).map((entry) => entry.path));
  for (const entry of entries) {
    if (entry.kind !== "tracked" || !/[DT]/.test(entry.index + entry.worktree)) continue;
    const other = (await inTheWayOf(repository, entry.path)).find((path) => !reverted.has(path));
    if (other) throw new UserError({ key: "failure.revertDeletes", values: { path: entry.path, other } });
    const full = repository.inside(entry.path);
    // Git has stopped tracking it, and no diff has shown what the file holds now.
    if (
      entry.index === "D" &&
      !shownAsNew.has(entry.path) &&
      (await files.exists(full)) &&
      !(await files.isFolder(full))
    ) {
      throw new UserError({ key: "failure.revertOverwrites", values: { path: entry.path } });
    }
  }
}

/** A submodule only leaves the index: git would delete its folder with all the work in it. */
async function removeAdded(repository: Repository, entries: readonly StatusEntry[]): Promise<void> {
  const isFolder = await Promise.all(entries.map(({ path }) => repository.files.isFolder(repository.inside(path))));
  const folders = entries.filter((_entry, index) => isFolder[index]);
  const files = entries.filter((_entry, index) => !isFolder[index]);
  await inBatches(repository, FORGET, folders);
  await inBatches(repository, ["rm", "-f", "-q"], files);
}

/** Of all the entries that are being reverted. */
async function revertTracked(repository: Repository, scope: ChangeScope, entries: readonly StatusEntry[]) {
  if (scope.kind === "staged") throw new Error("Unstage staged changes instead of reverting them.");
  await requireFreePlaces(repository, entries);
  const tracked = entries.filter((entry) => entry.kind === "tracked");
  const toHead = scope.kind !== "unstaged";
  const committed = await repository.hasCommit();
  const added = new Set(
    tracked.filter((entry) => isAnnounced(entry) || (toHead && (!committed || entry.index === "A"))),
  );
  await removeAdded(repository, [...added]);
  const changed = tracked.filter((entry) => !added.has(entry));
  await inBatches(repository, toHead ? [...RESTORE, "--source=HEAD", "--staged", "--worktree"] : RESTORE, changed);
}

/** Says why reverting would leave the entry as it is; nothing for one that can be reverted. */
async function obstacleTo(repository: Repository, entry: StatusEntry): Promise<Sentence | undefined> {
  const { path } = entry;
  if (entry.kind === "tracked" && entry.submodule && /^[.M]+$/.test(entry.index + entry.worktree)) {
    return { key: "failure.submodule", values: { path } };
  }
  if (path.includes("\uFFFD") && !(await repository.files.exists(repository.inside(path)))) {
    return { key: "failure.nameNotText", values: { path } };
  }
  return undefined;
}

async function revertHunk(repository: Repository, scope: ChangeScope, entry: StatusEntry, id: string): Promise<void> {
  const { path } = entry;
  if (scope.kind === "unstaged" || !isStaged(entry)) {
    await applyHunk(repository, { path, id, staged: false }, ["-R"]);
    if (isAnnounced(entry)) await repository.git([...FORGET, "--", path]);
    return;
  }
  if (isUnstaged(entry)) throw new UserError({ key: "failure.partlyStaged", values: { path } });
  // Git compares the file with the index by size and time, which a staged hunk or a mere touch leaves out of date.
  await repository.attempt(["update-index", "-q", "--refresh"]);
  await applyHunk(repository, { path, id, staged: true }, ["-R", "--index"]);
}

/** Git lists a repository inside the repository as one untracked folder. It has a history of its own to lose. */
function isNestedRepository(entry: StatusEntry): boolean {
  return entry.path.endsWith("/");
}

export async function revert(repository: Repository, scope: ChangeScope, path: string, id: string | null) {
  const entry = await changeOf(repository, path, scope);
  if (entry.kind === "conflicted") throw new UserError({ key: "failure.revertConflict", values: { path } });
  if (isNestedRepository(entry)) throw new UserError({ key: "failure.ownRepository", values: { path } });
  const obstacle = await obstacleTo(repository, entry);
  if (obstacle) throw new UserError(obstacle);
  if (entry.kind === "untracked") return repository.files.remove(repository.inside(path));
  return id === null ? revertTracked(repository, scope, [entry]) : revertHunk(repository, scope, entry, id);
}

/** Reverts all that can be, and then fails with the reason for the first entry that could not. */
export async function revertAll(
  repository: Repository,
  scope: ChangeScope,
  lastTurnFiles: readonly string[],
  paths: readonly string[] | null,
) {
  // A file that has come or changed since the user was asked would go unseen.
  const shown = paths && new Set(paths);
  const listed = (await entriesIn(repository, scope, lastTurnFiles)).filter(({ path }) => shown?.has(path) ?? true);
  const obstacles = await Promise.all(listed.map((entry) => obstacleTo(repository, entry)));
  const entries = listed.filter((_entry, index) => obstacles[index] === undefined);
  await revertTracked(repository, scope, entries);
  await removeUntracked(repository, entries);
  const obstacle = obstacles.find(Boolean);
  if (obstacle) throw new UserError(obstacle);
}

async function removeUntracked(repository: Repository, entries: readonly StatusEntry[]): Promise<void> {
  const untracked = new Set(entries.filter((entry) => entry.kind === "untracked").map((entry) => entry.path));
  if (untracked.size === 0) return;
  // Asked again: what was just restored may have made one of them tracked, or ignored.
  for (const entry of (await repository.status()).entries) {
    if (entry.kind !== "untracked" || !untracked.has(entry.path) || isNestedRepository(entry)) continue;
    await repository.files.remove(repository.inside(entry.path));
  }
}
