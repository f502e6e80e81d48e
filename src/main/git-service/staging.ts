// Staging, unstaging and reverting: a hunk, a file or a whole scope.
import type { ChangeScope } from "../../shared/changes";
import { hunkId, hunkPatch, parsePatch, type StatusEntry } from "../git-output";
import { DIFF, type Repository, succeeded } from "./repository";
import { entryInScope, inScope, isStaged, isUnstaged } from "./scopes";

/** Keeps a command line short enough for every system. */
const PATH_BATCH = 100;
const STALE = "The file changed since the diff was shown; it is shown again now.";
/** Before the first commit. Without "-f" git refuses a file that was edited after it was staged; the disk is not touched. */
const FORGET = ["rm", "-r", "--cached", "-f", "-q", "--"];

/**
 * Runs git once per slice of 100 paths, one call after the other: 250 entries make calls with 100,
 * 100 and 50. An empty list runs nothing, so callers needn't check for one. If a call throws, the
 * slices before it stay done.
 */
async function inBatches(repository: Repository, args: readonly string[], entries: readonly StatusEntry[]) {
  for (let start = 0; start < entries.length; start += PATH_BATCH) {
    await repository.git([...args, "--", ...entries.slice(start, start + PATH_BATCH).map((entry) => entry.path)]);
  }
}

/**
 * Falls back to the first entry that git lists for the path when none is in the scope. A caller
 * may thus get an entry from outside it, and has to check where that matters, as `stage` does with
 * `isUnstaged`.
 */
async function changeOf(repository: Repository, path: string, scope: ChangeScope): Promise<StatusEntry> {
  const entries = await repository.entriesOf(path);
  const entry = entryInScope(entries, scope) ?? entries[0];
  if (!entry) throw new Error(`${path} has no changes.`);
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
  // Without arguments the diff compares the disk with the index; for a staged hunk it compares the
  // index with the base.
  const comparison = hunk.staged ? ["--cached", await repository.base()] : [];
  const diff = succeeded(await repository.attempt([...DIFF, ...comparison, "--", hunk.path]), "diff");
  // The id is a hash of position and lines, so a hunk that was edited or moved since it was shown
  // matches nothing, and nothing is applied.
  const found = parsePatch(diff.stdout).hunks.find((candidate) => hunkId(candidate) === hunk.id);
  if (!found) throw new Error(STALE);
  // Replacement characters in the patch would no longer match the file's bytes. Only the hunk at
  // hand counts: bad bytes elsewhere in the file don't stop it.
  if (diff.lossy && found.lines.some((line) => line.includes("\uFFFD"))) {
    throw new Error(`This part of ${hunk.path} is not valid UTF-8; use the whole file instead.`);
  }
  // Undoing starts from the new side. A header of "-10,3 +14,4" becomes "-14,3 +14,4" with "-R",
  // and "-10,3 +10,4" without.
  const patch = hunkPatch(found, options.includes("-R") ? "new" : "old");
  await repository.git(["apply", "--whitespace=nowarn", ...options, "-"], patch);
}

export async function stage(repository: Repository, path: string, id: string | null): Promise<void> {
  const entry = await changeOf(repository, path, { kind: "unstaged" });
  // An untracked or conflicted file ignores the id and is added whole.
  if (id !== null && entry.kind === "tracked") await applyHunk(repository, { path, id, staged: false }, ["--cached"]);
  else if (isUnstaged(entry)) await repository.git(["add", "--", path]);
}

export async function unstage(repository: Repository, path: string, id: string | null): Promise<void> {
  // Called only for its error: a path without changes is refused before git changes the index.
  await changeOf(repository, path, { kind: "staged" });
  if (id === null) await unstagePath(repository, path);
  else await applyHunk(repository, { path, id, staged: true }, ["--cached", "-R"]);
}

export async function unstagePath(repository: Repository, path: string): Promise<void> {
  // `restore --staged` reads from HEAD, which does not exist before the first commit; there the
  // path is dropped from the index instead.
  await repository.git([...((await repository.hasCommit()) ? ["restore", "--staged", "--"] : FORGET), path]);
}

export async function stageAll(repository: Repository, scope: ChangeScope, lastTurnFiles: readonly string[]) {
  if (scope.kind !== "last-turn") return void (await repository.git(["add", "-A"]));
  // Git refuses to add a path whose deletion is staged already.
  await inBatches(repository, ["add"], (await entriesIn(repository, scope, lastTurnFiles)).filter(isUnstaged));
}

async function revertTracked(repository: Repository, scope: ChangeScope, entries: readonly StatusEntry[]) {
  if (scope.kind === "staged") throw new Error("Unstage staged changes instead of reverting them.");
  // A plain `restore` takes the content from the index, so what is staged survives.
  if (scope.kind === "unstaged") return inBatches(repository, ["restore"], entries);
  const committed = await repository.hasCommit();
  // HEAD has no version of an added file to restore, and before the first commit that holds for
  // every file. These are deleted from the index and the disk.
  const isAdded = (entry: StatusEntry) => !committed || (entry.kind === "tracked" && entry.index === "A");
  await inBatches(repository, ["rm", "-f", "-q"], entries.filter(isAdded));
  const changed = entries.filter((entry) => !isAdded(entry));
  await inBatches(repository, ["restore", "--source=HEAD", "--staged", "--worktree"], changed);
}

/** Git lists a repository inside the repository as one untracked folder. It has a history of its own to lose. */
function isNestedRepository(entry: StatusEntry): boolean {
  return entry.path.endsWith("/");
}

export async function revert(repository: Repository, scope: ChangeScope, path: string, id: string | null) {
  const entry = await changeOf(repository, path, scope);
  if (entry.kind === "conflicted") throw new Error(`${path} has conflicts; resolve them before reverting it.`);
  if (isNestedRepository(entry))
    throw new Error(`${path} is a repository of its own; delete it yourself if you mean to.`);
  // Git holds no earlier content of an untracked file, so reverting deletes it, even when an id
  // was given.
  if (entry.kind === "untracked") return repository.files.remove(repository.inside(path));
  if (id === null) return revertTracked(repository, scope, [entry]);
  // With nothing staged, the diff against the index is the whole change, so undoing it on the disk
  // is enough.
  if (scope.kind === "unstaged" || !isStaged(entry)) return applyHunk(repository, { path, id, staged: false }, ["-R"]);
  // Everything is staged and the disk equals the index, so "--index" undoes the hunk in both at
  // once.
  if (!isUnstaged(entry)) return applyHunk(repository, { path, id, staged: true }, ["-R", "--index"]);
  throw new Error(`${path} is partly staged: revert its hunks under Unstaged, or the whole file.`);
}

export async function revertAll(repository: Repository, scope: ChangeScope, lastTurnFiles: readonly string[]) {
  const entries = await entriesIn(repository, scope, lastTurnFiles);
  const tracked = entries.filter((entry) => entry.kind === "tracked");
  // Comes before any deletion: in the staged scope this throws, and the untracked files stay.
  // Conflicted entries are in neither list and are left as they are.
  await revertTracked(repository, scope, tracked);
  const untracked = new Set(entries.filter((entry) => entry.kind === "untracked").map((entry) => entry.path));
  if (untracked.size === 0) return;
  // Asked again: what was just restored may have made one of them tracked, or ignored.
  for (const entry of (await repository.status()).entries) {
    // Deletes only what was untracked before and still is. A nested repository is passed over
    // here, where `revert` throws.
    if (entry.kind !== "untracked" || !untracked.has(entry.path) || isNestedRepository(entry)) continue;
    await repository.files.remove(repository.inside(entry.path));
  }
}
