/*
 * Checks the rules that tie comments to diff lines, the actions a hunk offers, and the part shown
 * of a very long line. Small builders make the lines, with null for the number on a side where a
 * line does not exist. The functions under test take plain values, so nothing is rendered and no
 * git is run.
 */
import { expect, test } from "vitest";
import type { ChangedFile, ChangeScope, HunkLine } from "../../../shared/changes";
import { endsAt, hunkActions, picked, quotedCode } from "./lines";
import { longLines, shownPart } from "./long-lines";

const FILE: ChangedFile = { path: "a", status: "modified", staged: "none", additions: 1, deletions: 1, binary: false };

// Partly staged files lose their actions only where a hunk may blend both stages; under the staged
// or unstaged scope each hunk belongs to one. An empty string stands for no actions.
test.each<[ChangeScope, Partial<ChangedFile>, string]>([
  [{ kind: "uncommitted" }, {}, "stage revert"],
  [{ kind: "last-turn" }, { staged: "all" }, "unstage revert"],
  [{ kind: "uncommitted" }, { staged: "partly" }, ""],
  [{ kind: "unstaged" }, { staged: "partly" }, "stage revert"],
  [{ kind: "staged" }, { staged: "partly" }, "unstage"],
  [{ kind: "unstaged" }, { status: "conflicted" }, ""],
  [{ kind: "branch" }, {}, ""],
  [{ kind: "commit", sha: "abcdef0" }, {}, ""],
])("under %j a hunk of a file that is %j offers: %s", (scope, file, actions) => {
  expect(hunkActions(scope, { ...FILE, ...file }).join(" ")).toBe(actions);
});

const removed = (old: number, text = `old ${old}`): HunkLine => ({ kind: "del", old, new: null, text });
const added = (line: number): HunkLine => ({ kind: "add", old: null, new: line, text: `new ${line}` });
/**
 * Has a number on both sides, yet anchors to the new one.
 */
const kept = (old: number, line: number): HunkLine => ({ kind: "ctx", old, new: line, text: `kept ${line}` });
const hunk = (...lines: HunkLine[]) => ({ id: "", header: "", lines });

test("a comment quotes the shown lines of its own side, within what the request accepts", () => {
  // Both ranges run across the two hunks. The old one, 2 to 9, leaves out the kept line although
  // its old number is 8, because kept lines count as new.
  const hunks = [hunk(kept(1, 1), removed(2), added(2)), hunk(kept(8, 8), removed(9), added(9))];
  expect(quotedCode(hunks, { side: "new", start: 2, end: 8 })).toEqual(["new 2", "kept 8"]);
  expect(quotedCode(hunks, { side: "old", start: 2, end: 9 })).toEqual(["old 2", "old 9"]);

  const long = hunk(...Array.from({ length: 300 }, (_, index) => removed(index + 1, "x".repeat(5000))));
  const code = quotedCode([long], { side: "old", start: 1, end: 300 });
  expect([code.length, code[0]?.length]).toEqual([200, 2000]);
});

test("a comment on a removed line does not move under a kept line that had its number", () => {
  const span = { side: "old", start: 4, end: 4 } as const;
  // All but the added line have 4 as their old number, so comparing numbers alone would put the
  // comment under the kept line too.
  expect([removed(4), kept(4, 4), added(4)].map((line) => endsAt(span, line))).toEqual([true, false, false]);
});

test("of a long line the part shows in which it changed", () => {
  const code = (change: string) => "x".repeat(5_000) + change + "x".repeat(5_000);
  const [old, other] = [removed(1, code("old")), removed(2, "short")];
  const [now, last] = [
    { ...added(1), text: code("now") },
    { ...added(2), text: "x".repeat(4_500) },
  ];
  const alone = { ...kept(3, 3), text: code("") };
  // The first pair differs at 5,000, so both begin 100 earlier. The short line gets no entry, and
  // its partner differs at once, which gives 0. A line without a partner also begins at 0.
  expect([...longLines([old, other, now, last, alone])]).toEqual([
    [old, 4_900],
    [now, 4_900],
    [last, 0],
    [alone, 0],
  ]);
});

test.each([
  [150_000, 70_000],
  [150_000, 0],
  [250_000, 249_400],
])("of %i characters more show around character %i at each request, until all do", (length, first) => {
  const text = "x".repeat(length);
  // In the last row 249,400 is the latest start that still leaves 600 characters.
  expect(shownPart(text, first, 0)).toEqual({ start: first, end: first + 600 });
  const once = shownPart(text, first, 1);
  // Around 70,000 the part runs from 20,000 to 120,600. Near an end of the text it shifts inwards
  // and keeps its length.
  expect([once.end - once.start, once.start <= first, once.end >= first + 600]).toEqual([100_600, true, true]);
  expect(shownPart(text, first, 3)).toEqual({ start: 0, end: length });
});

test("Shift grows a range in both directions, but never across the two sides", () => {
  const span = { side: "new", start: 4, end: 6 } as const;
  expect(picked(span, { side: "new", number: 2 }, true)).toEqual({ side: "new", start: 2, end: 6 });
  expect(picked(span, { side: "new", number: 9 }, true)).toEqual({ side: "new", start: 4, end: 9 });
  expect(picked(span, { side: "new", number: 9 }, false)).toEqual({ side: "new", start: 9, end: 9 });
  // A pick on the other side starts afresh, even with Shift.
  expect(picked(span, { side: "old", number: 5 }, true)).toEqual({ side: "old", start: 5, end: 5 });
});
