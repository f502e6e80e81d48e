// Which files the pane lists, and what a click on one of them compares.
import { type ChangedFile, type ChangeScope, type GitRead, inWorkingTree } from "../../../shared/changes";
import type { ComparisonSource } from "../../../shared/session";
import type { TurnFilesItem } from "../../../shared/transcript";

export interface LastRead {
  readonly read: GitRead;
  /** The very record that it answered for. */
  readonly scope: ChangeScope;
}

export interface Listing {
  readonly files: readonly ChangedFile[];
  /** Changed, but beyond what one read lists. */
  readonly more: number;
  /** The read of this scope has not answered yet. */
  readonly waiting: boolean;
  readonly source: ComparisonSource;
  /** The files can be staged and reverted. */
  readonly working: boolean;
}

export function listingOf(scope: ChangeScope, turn: TurnFilesItem | undefined, last: LastRead | null): Listing {
  if (scope.kind === "last-turn" && turn) {
    const files = turn.files.map(({ path, kind, additions, deletions }) => ({
      path,
      status: kind,
      additions,
      deletions,
      staged: null,
      binary: false,
    }));
    return { files, more: 0, waiting: false, source: { kind: "turn", turnId: turn.turnId }, working: false };
  }
  const read = last?.scope === scope ? last.read : null;
  const source: ComparisonSource = last?.read.kind === "turns" ? { kind: "session" } : { kind: "git", scope };
  return {
    files: read && "files" in read ? read.files : [],
    more: read?.kind === "repo" ? read.more : 0,
    waiting: read === null,
    source,
    working: source.kind === "git" && inWorkingTree(scope),
  };
}

export function countOf(read: GitRead): number | null {
  if (read.kind === "repo") return read.files.length + read.more;
  return read.kind === "turns" ? read.files.length : null;
}
