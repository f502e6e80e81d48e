/*
 * Checks the rows of a session's tree as they are drawn, filtered, searched and folded, and the
 * jumps between them. Small trees are written as strings of one-letter ids, run through
 * `treeRows`, and compared as prefix plus id, so one list proves order, nesting and connectors
 * together.
 */
import { expect, test } from "vitest";
import type { SessionTree, TreeEntry, TreeEntryContent } from "./entries";
import { branchStart, labelTime, nearestRow, type TreeViewSettings, treeRows } from "./rows";

/** "A AB BC": each word is an entry's parent and its id. Entries are user messages unless `contents` says otherwise. */
function treeOf(links: string, leafId: string | null, contents: Record<string, TreeEntryContent> = {}): SessionTree {
  const entries = links.split(" ").map((link): TreeEntry => {
    // The last letter is the id and what stands before it the parent: "AB" is B under A, and "A"
    // alone has no parent.
    const id = link.slice(-1);
    const content = contents[id] ?? { kind: "user", text: `said ${id}` };
    return { ...content, id, parentId: link.slice(0, -1) || null, label: null, labelAt: null };
  });
  return { entries, leafId, currentId: leafId, filter: "default", skipSummaryQuestion: false };
}

function rowsOf(tree: SessionTree, view: Partial<TreeViewSettings> = {}) {
  return treeRows(tree, { filter: "default", search: "", folded: new Set(), ...view });
}

function drawn(tree: SessionTree, view: Partial<TreeViewSettings> = {}): string[] {
  return rowsOf(tree, view).map((row) => row.prefix + row.entry.id);
}

const FORKED = treeOf("A AD AB BE EF", "F");
const NESTED = treeOf("A AB BJ JE JF BD AG", "F");

// Siblings on the way to the leaf come first, so B precedes D although D is listed earlier. In the
// last case "?" is no entry, which makes S a second root; roots get no connectors, and X steps in
// by blanks instead.
test.each([
  ["the active branch comes first", FORKED, "", ["A", "├⊟ B", "│     E", "│     F", "└─ D"]],
  ["a folded branch", FORKED, "B", ["A", "├⊞ B", "└─ D"]],
  ["a folded root", FORKED, "A", ["⊞ A"]],
  ["nested branches", NESTED, "", ["A", "├⊟ B", "│  ├⊟ J", "│  │  ├─ F", "│  │  └─ E", "│  └─ D", "└─ G"]],
  ["several roots", treeOf("R RX XY ?S SZ SW", null), "", ["R", "   X", "   Y", "S", "├─ Z", "└─ W"]],
])("%s", (_, tree, folded, expected) => {
  // A set made from a string holds its letters: "" folds nothing, "B" folds that entry.
  expect(drawn(tree, { folded: new Set(folded) })).toEqual(expected);
});

test("filters and the search hang rows from their nearest shown ancestor", () => {
  const silent = { kind: "assistant", text: null, ending: null, error: null } as const;
  const tree = treeOf("M MA AC CT TB TU UL", "L", {
    M: { kind: "model", model: "large" },
    C: silent,
    T: { kind: "tool", call: "read: a.ts" },
    U: { kind: "usage" },
    L: silent,
  });
  // C and L are both silent replies, but L is where the session stands and so keeps its row. U is
  // never one, so L hangs from T.
  expect(drawn(tree)).toEqual(["A", "T", "├─ L", "└─ B"]);
  expect(drawn(tree, { filter: "all" })).toEqual(["M", "A", "T", "├─ L", "└─ B"]);
  expect(drawn(tree, { filter: "no-tools" })).toEqual(["A", "├─ L", "└─ B"]);
  expect(drawn(tree, { filter: "user" })).toEqual(["A", "B"]);
  expect(drawn(tree, { filter: "labeled" })).toEqual([]);
  // Each word is looked for by itself, in any order and case, and the entry's kind is part of the
  // text.
  expect(drawn(tree, { search: " A.TS  tool" })).toEqual(["T"]);
  // B matches too, but lies below T, whose fold counts even while T itself is no row.
  expect(drawn(tree, { search: "said", folded: new Set("T") })).toEqual(["A"]);
  expect(nearestRow(tree, rowsOf(tree, { filter: "user" }), "L")).toBe(0);
  // M has no ancestor among the rows, so the last row is taken.
  expect(nearestRow(tree, rowsOf(tree, { filter: "user" }), "M")).toBe(1);
});

test("moving from branch to branch", () => {
  const from = (ids: string, direction: "up" | "down") =>
    [...ids].map((id) => branchStart(rowsOf(NESTED), id, direction)).join("");
  // From A the jump stops at B, which has G beside it. From F there is nowhere further down, so it
  // stays.
  expect(from("ABJF", "down")).toBe("BJFF");
  expect(from("FJDBA", "up")).toBe("JBBAA");
  expect(branchStart(rowsOf(FORKED), "B", "down")).toBe("F");
});

test("a very long history overflows no stack", () => {
  const entries = Array.from(
    { length: 50_000 },
    (_, n): TreeEntry => ({ kind: "user", text: "", id: `${n}`, parentId: `${n - 1}`, label: null, labelAt: null }),
  );
  // Entry 0 names the parent "-1", which does not exist, and so becomes the root of a single
  // chain.
  expect(rowsOf({ ...FORKED, entries, leafId: "49999" }).filter((row) => row.onPath)).toHaveLength(50_000);
});

// Months count from 0 here, so 5 is June. The last case has today's day and month but another
// year, and must still show its date.
test.each([
  [new Date(2025, 5, 1, 9, 7), "09:07"],
  [new Date(2025, 2, 5, 9, 7), "3/5 09:07"],
  [new Date(2024, 5, 1, 19, 7), "24/6/1 19:07"],
])("a label's time", (at, text) => {
  expect(labelTime(at.getTime(), new Date(2025, 5, 1, 23).getTime())).toBe(text);
});
