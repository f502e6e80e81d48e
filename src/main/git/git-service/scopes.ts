// How a status entry looks from each scope of the changes pane.
import type { ChangeScope, FileStatus, StagedState, WorkingScope } from "../../../shared/changes";
import { unreachable } from "../../../shared/unreachable";
import type { StatusEntry } from "../git-output";

export function isStaged(entry: StatusEntry): boolean {
  return entry.kind === "tracked" && entry.index !== ".";
}

export function isUnstaged(entry: StatusEntry): boolean {
  return entry.kind !== "tracked" || entry.worktree !== ".";
}

/** Whether the file is new and only announced to git, by `git add -N`: the index holds nothing of it. */
export function isAnnounced(entry: StatusEntry): boolean {
  return entry.kind === "tracked" && entry.worktree === "A";
}

export function inScope(entry: StatusEntry, scope: ChangeScope, lastTurn: ReadonlySet<string>): boolean {
  switch (scope.kind) {
    case "uncommitted":
      return true;
    case "last-turn":
      return lastTurn.has(entry.path);
    case "unstaged":
      return isUnstaged(entry);
    case "staged":
      return isStaged(entry);
    case "branch":
    case "commit":
      return false;
    default:
      return unreachable(scope);
  }
}

/** Which of one path's entries a scope shows. A file that is asked for by name counts as one of the last turn. */
export function entryInScope(entries: readonly StatusEntry[], scope: ChangeScope): StatusEntry | undefined {
  return entries.find((entry) => inScope(entry, scope, new Set([entry.path])));
}

export function statusInScope(entry: StatusEntry, scope: ChangeScope): FileStatus {
  if (entry.kind !== "tracked") return entry.kind;
  const letters = (scope.kind === "unstaged" ? "" : entry.index) + (scope.kind === "staged" ? "" : entry.worktree);
  if (letters.includes("A")) return "added";
  return letters.includes("D") ? "deleted" : "modified";
}

export function stagedState(entry: StatusEntry | undefined): StagedState {
  if (!entry || !isStaged(entry)) return "none";
  return isUnstaged(entry) ? "partly" : "all";
}

/** The arguments with which `git diff` shows the scope. */
export async function comparisonOf(scope: WorkingScope, base: () => Promise<string>): Promise<string[]> {
  if (scope.kind === "unstaged") return [];
  return scope.kind === "staged" ? ["--cached", await base()] : [await base()];
}
