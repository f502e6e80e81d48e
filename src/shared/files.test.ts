/*
 * Checks how text, steps and transcript items lead to a file, and which session a found file opens
 * in. A link is read more freely than inline code, which has to look like a path. The later cases
 * build small transcripts and session lists by hand, where the order of items and the modified
 * numbers decide the result.
 */
import { describe, expect, test } from "vitest";
import { fileReference, insideFolder, paletteSession, stepFile } from "./files";
import { itemList, latestEdit } from "./session";
import type { TranscriptItem } from "./transcript";

describe("naming files", () => {
  // A column after the line is dropped, and a backward range such as L25-L19 shrinks to its start.
  // "100%.md" is no valid percent escape, so it has to come back as written. As code, a bare
  // "a.md" is no reference, while "src/a.md:12" is.
  test.each([
    ["./src/a.md:19-25", "link", { path: "src/a.md", lines: { start: 19, end: 25 } }],
    ["src/a.md:19:5", "link", { path: "src/a.md", lines: { start: 19, end: 19 } }],
    ["a.md:19", "link", { path: "a.md", lines: { start: 19, end: 19 } }],
    ["a%20b.md#L25-L19", "link", { path: "a b.md", lines: { start: 25, end: 25 } }],
    ["100%.md", "link", { path: "100%.md", lines: null }],
    ["https://example.com/a.md", "link", null],
    ["#top", "link", null],
    ["src/a.md:12", "code", { path: "src/a.md", lines: { start: 12, end: 12 } }],
    ["a.md", "code", null],
    ["node/1.2.3", "code", null],
    ["cat src/a.md", "code", null],
    ["src/**/*.ts", "code", null],
    ["$HOME/.a/b.json", "code", null],
    ["routes/$id.tsx", "code", { path: "routes/$id.tsx", lines: null }],
  ] as const)("reads %j as a %s", (text, source, target) => {
    expect(fileReference(text, source)).toEqual(target);
  });

  test("takes only relative paths for the session's own", () => {
    // "..a" is an ordinary name that merely starts with two dots. Backslash and drive paths are
    // refused as well.
    const paths = ["", ".", "..", "..\\a", "/a", "\\a", "C:/a", "..a", "a/b"];
    expect(paths.filter(insideFolder)).toEqual(["..a", "a/b"]);
  });

  test("opens a step's file where it was read or first changed", () => {
    // The context line at 4 is not a change, so the edit has to open at 5, the removed line.
    const lines = [
      { kind: "ctx", number: 4, text: "" },
      { kind: "del", number: 5, text: "" },
    ] as const;
    const change = { added: 0, removed: 1, diff: { lines, hidden: 0 } };
    expect(stepFile({ kind: "edit", path: "a", change })?.lines).toEqual({ start: 5, end: 5 });
    expect(stepFile({ kind: "read", path: "a", lines: "2-9" })?.lines).toEqual({ start: 2, end: 9 });
    expect(stepFile({ kind: "read", path: "/etc/a", lines: null })).toBeNull();
  });

  test("finds an edit only in the latest turn, and only while it stands", () => {
    const turn = (id: string, undone: boolean): TranscriptItem => {
      const files = [{ path: "a", kind: "modified", additions: 1, deletions: 0, undoable: true }] as const;
      return { kind: "turn_files", id, turnId: id, files, undone };
    };
    // An edit whose turn has no turn_files item yet, so the step itself is the only trace of it.
    const step: TranscriptItem = {
      ...{ kind: "tool", id: "step", step: { kind: "edit", path: "a", change: null }, status: "done" },
      ...{ output: "", cut: null, images: [], approval: null, startedAt: 0, durationMs: 1 },
    };
    const user: TranscriptItem = { kind: "user", id: "u", text: "", images: [], files: [], skill: null, at: 0 };
    expect(latestEdit(itemList([user, step]), "a")).toBe("step");
    // The undone turn also cancels the step before it, though the step still reads as done.
    expect(latestEdit(itemList([user, step, turn("undone", true)]), "a")).toBeNull();
    expect(latestEdit(itemList([user, turn("kept", false), turn("undone", true)]), "a")).toBe("kept");
    // The user message starts a new turn, so the earlier edit no longer counts even though it was
    // kept.
    expect(latestEdit(itemList([turn("earlier", false), user]), "a")).toBeNull();
  });
});

test("a found file opens in the session on screen where that is the project's, else in its newest", () => {
  const session = (id: string, modified: number, other = {}) => ({
    ...{ id, modified, workspaceId: "w", archivedAt: null },
    ...other,
  });
  // The archived session has the highest modified number, so picking by that alone would fail the
  // "elsewhere" case.
  const sessions = [session("old", 1), session("new", 2), session("archived", 8, { archivedAt: 1 })];

  expect(paletteSession(sessions, "w", "old")).toBe("old");
  expect(paletteSession(sessions, "w", "elsewhere")).toBe("new");
  // "old" is on screen but belongs to project "w", and "other" has no session to fall back on.
  expect(paletteSession(sessions, "other", "old")).toBeNull();
});
