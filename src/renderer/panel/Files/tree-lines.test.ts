import { expect, test } from "vitest";
import type { FolderEntry } from "../../../shared/files";
import { treeLines } from "./tree-lines";

function folder(path: string, outside = false): FolderEntry {
  return { name: path.split("/").at(-1) ?? "", path, kind: "folder", status: null, ignored: false, outside };
}

test("shows what open folders hold and what they leave out, but never what lies behind a link to the outside", () => {
  const listings = new Map([
    ["", { entries: [folder("away", true), folder("closed"), folder("open"), folder("unread")], more: 0 }],
    ["away", { entries: [folder("away/a")], more: 0 }],
    ["closed", { entries: [folder("closed/a")], more: 0 }],
    ["open", { entries: [folder("open/a")], more: 345 }],
  ]);
  const lines = treeLines(listings, new Set(["away", "open", "unread"]));
  expect(lines.map((line) => `${line.depth} ${line.kind === "more" ? line.count : line.entry.path}`)).toEqual([
    "0 away",
    "0 closed",
    "0 open",
    "1 open/a",
    "1 345",
    "0 unread",
  ]);
});
