/*
 * Feeds hand-written git output to the parsers and compares the records that come back, without
 * running git.
 */
import { describe, expect, test } from "vitest";
import { addedHunk, hunkId, parsePatch, parseStatus, showHunks } from "./git-output";

describe("git's output", () => {
  test("does not take the origin of a rename for an entry", () => {
    // The string is split after "\0" because a digit right behind it would make an octal escape.
    // "? old" is the rename's origin, though it reads like an untracked record.
    const output = "# branch.ab +3 -1\0" + "2 R. N... 100644 100644 100644 a b R100 new name\0? old\0? other\0";
    expect(parseStatus(output)).toMatchObject({
      branch: { ahead: 3 },
      entries: [
        { kind: "tracked", path: "new name", index: "R", worktree: "." },
        { kind: "untracked", path: "other" },
      ],
    });
  });

  test("numbers a hunk's lines without their carriage returns and git's note about the last line", () => {
    // Within a hunk, "--- b" is a deleted line with the text "-- b", not a file header.
    const patch = "diff --git a/f b/f\n--- a/f\n+++ b/f\n@@ -7,2 +9,2 @@ main\n a\r\n--- b\n\\ No newline\n+c\r\n";
    expect(showHunks(parsePatch(patch).hunks, 10).hunks[0]?.lines).toEqual([
      { kind: "ctx", old: 7, new: 9, text: "a" },
      { kind: "del", old: 8, new: null, text: "-- b" },
      { kind: "add", old: null, new: 10, text: "c" },
    ]);
  });

  // With a limit of 2,000, 800 lines after 1,500 would make 2,300 and are hidden, but the 300 that
  // follow still fit. The first hunk is shown even at 5,000.
  test.each([
    [[1_500, 800, 300], [1_500, 300], 800],
    [[5_000, 1], [5_000], 1],
  ])("shows of hunks of %j lines those of %j", (sizes, shown, hidden) => {
    const raw = sizes.map((size) => ({ header: "@@ -1 +1 @@", lines: Array<string>(size).fill("+x") }));
    const result = showHunks(raw, 2_000);
    expect([result.hunks.map((hunk) => hunk.lines.length), result.hidden]).toEqual([shown, hidden]);
  });

  test("names a hunk by its position and exact lines", () => {
    const id = (header: string, line: string) => hunkId({ header, lines: [line] });
    expect(id("@@ -1 +1 @@ one", "+a")).toBe(id("@@ -1 +1 @@ two", "+a"));
    // Another position and an added carriage return each give a different name.
    expect(new Set([id("@@ -1 +1 @@", "+a"), id("@@ -2 +2 @@", "+a"), id("@@ -1 +1 @@", "+a\r")]).size).toBe(3);
  });

  test("counts a new file's lines with or without a final line break", () => {
    expect(["", "\n", "a\nb", "a\nb\n"].map((text) => addedHunk(text).lines.length)).toEqual([0, 1, 2, 2]);
  });
});
