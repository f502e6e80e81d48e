// How comments hold on to the lines of a diff, and what can be done with its hunks.
import { type ChangedFile, type ChangeScope, type Hunk, type HunkLine, inWorkingTree } from "../../../shared/changes";
import type { ReviewComment } from "../../../shared/session";

const MAX_QUOTED_LINES = 200;
const MAX_QUOTED_LENGTH = 2000;

export type HunkAction = "stage" | "unstage" | "revert";
export type LineComment = Extract<ReviewComment, { kind: "diff" }>;

export interface Anchor {
  readonly side: "old" | "new";
  readonly number: number;
}

/** Lines of one side: a range never mixes removed lines with current ones. */
export interface Span {
  readonly side: Anchor["side"];
  readonly start: number;
  readonly end: number;
}

/** Such a file's hunks are a blend of what is staged and what is not, which git cannot apply to either. */
export function mixesStages(scope: ChangeScope, file: ChangedFile): boolean {
  return file.staged === "partly" && (scope.kind === "uncommitted" || scope.kind === "last-turn");
}

export function hunkActions(scope: ChangeScope, file: ChangedFile): readonly HunkAction[] {
  if (!inWorkingTree(scope) || file.status === "conflicted" || mixesStages(scope, file)) return [];
  if (scope.kind === "staged") return ["unstage"];
  return [scope.kind !== "unstaged" && file.staged === "all" ? "unstage" : "stage", "revert"];
}

export function anchorOf(line: HunkLine): Anchor | null {
  const side = line.kind === "del" ? "old" : "new";
  const number = line[side];
  return number === null ? null : { side, number };
}

export function holds({ side, start, end }: Span, line: HunkLine): boolean {
  const anchor = anchorOf(line);
  return anchor?.side === side && start <= anchor.number && anchor.number <= end;
}

/** A comment stands under the last line of its range. */
export function endsAt(span: Span, line: HunkLine): boolean {
  return line[span.side] === span.end && holds(span, line);
}

export function picked(span: Span | null, { side, number }: Anchor, extend: boolean): Span {
  if (!extend || span?.side !== side) return { side, start: number, end: number };
  return { side, start: Math.min(span.start, number), end: Math.max(span.end, number) };
}

export function quotedCode(hunks: readonly Hunk[], span: Span): string[] {
  return hunks
    .flatMap(({ lines }) => lines.filter((line) => holds(span, line)))
    .slice(0, MAX_QUOTED_LINES)
    .map(({ text }) => text.slice(0, MAX_QUOTED_LENGTH));
}
