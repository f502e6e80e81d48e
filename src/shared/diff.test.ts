/*
 * Checks how a patch becomes numbered lines, and that the counts cover lines the kept list drops.
 */
import { expect, test } from "vitest";
import { countUnifiedDiff, parseUnifiedDiff } from "./diff";

test("lines are numbered in the file they belong to, with a gap between hunks", () => {
  const patch = [
    "--- a",
    "+++ b",
    "@@ -10,2 +12,2 @@ name",
    "-old",
    "+new\r",
    " same",
    "\\ No newline",
    "@@ -30 +33 @@",
    "-x",
    "",
  ];

  expect(parseUnifiedDiff(patch.join("\n")).lines).toEqual([
    { kind: "del", number: 10, text: "old" },
    { kind: "add", number: 12, text: "new\r" },
    { kind: "ctx", number: 13, text: "same" },
    { kind: "gap" },
    { kind: "del", number: 30, text: "x" },
  ]);
  expect(parseUnifiedDiff("+no\n-hunk")).toEqual({ lines: [], hidden: 0 });
});

test("changed lines that look like file headers count once a hunk began", () => {
  // Before the first hunk header these prefixes are skipped; after it, "--- a comment" is the
  // removed line "-- a comment".
  const patch = "--- a.sql\n+++ a.sql\n@@ -1 +1 @@\n--- a comment\n+++counter;\n";

  expect(countUnifiedDiff(patch)).toMatchObject({ added: 1, removed: 1 });
});

test("a long patch keeps 400 lines, its end among them, and counts them all", () => {
  // 449 lines, a gap and the last line make 451 entries. The 51 over 400 are cut at index 300, all
  // of them added lines, so hidden is 51.
  const { added, diff } = countUnifiedDiff(`@@ -0,0 +1,449 @@\n${"+line\n".repeat(449)}@@ -1 +500 @@\n+last`);

  expect([added, diff.lines.length, diff.hidden]).toEqual([450, 400, 51]);
  expect(diff.lines.at(-1)).toMatchObject({ number: 500, text: "last" });
});
