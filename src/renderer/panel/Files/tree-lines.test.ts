/*
 * Runs treeLines on small hand-made listings and compares every row it returns, in order, as a
 * short string. The first test covers depth and the count of left-out entries, the second the
 * place of each row and its mark for unsaved edits.
 */
import { expect, test } from "vitest";
import type { FolderEntry } from "../../../shared/files";
import { treeLines } from "./tree-lines";

/**
 * The name is the last part of the path, so in these trees an entry's place equals its path.
 */
function folder(path: string, outside = false): FolderEntry {
  return { name: path.split("/").at(-1) ?? "", path, kind: "folder", status: null, ignored: false, outside };
}

function file(path: string): FolderEntry {
  return { ...folder(path), kind: "file" };
}

test("shows what open folders hold and what they leave out, but never what lies behind a link to the outside", () => {
  // "away" is expanded and has a listing, yet its outside flag keeps it shut; "closed" has a
  // listing but is not expanded; "unread" is expanded but has no listing, so nothing follows it.
  const listings = new Map([
    ["", { entries: [folder("away", true), folder("closed"), folder("open"), folder("unread")], more: 0 }],
    ["away", { entries: [folder("away/a")], more: 0 }],
    ["closed", { entries: [folder("closed/a")], more: 0 }],
    ["open", { entries: [folder("open/a")], more: 345 }],
  ]);
  const lines = treeLines({ listings, expanded: new Set(["away", "open", "unread"]), edited: [] });
  expect(lines.map((line) => `${line.depth} ${line.kind === "more" ? line.count : line.entry.path}`)).toEqual([
    "0 away",
    "0 closed",
    "0 open",
    "1 open/a",
    "1 345",
    "0 unread",
  ]);
});

test("marks unsaved edits where they show, and keeps a row for those whose file is gone", () => {
  const listings = new Map([
    ["", { entries: [folder("closed"), folder("open"), file("open.txt")], more: 0 }],
    ["open", { entries: [folder("open/deep"), file("open/a"), file("open/b")], more: 9 }],
  ]);
  // "closed/deep/a" marks its closed ancestor, and "lost/a" matches no top entry, so it gets a row
  // after them.
  const edited = ["closed/deep/a", "open/a", "open/gone", "lost/a"];
  const lines = treeLines({ listings, expanded: new Set(["open"]), edited });
  expect(lines.map((line) => (line.kind === "more" ? "…" : `${line.place}${line.unsaved ? " *" : ""}`))).toEqual([
    "closed *",
    "open",
    "open/deep",
    "open/a *",
    "open/b",
    "open/gone *",
    "…",
    "open.txt",
    "lost/a *",
  ]);
});
