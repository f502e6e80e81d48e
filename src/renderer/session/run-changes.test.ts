import { expect, test } from "vitest";
import { itemList } from "../../shared/session";
import { editItem, readItem, toolItem, userItem } from "../../testing/items";
import { runChanges } from "./run-changes";

test("counts what was finished since the last message, however long ago that was", () => {
  const before = [editItem("old", 9, 9), userItem("Go"), editItem("a", 9, 9, { status: "failed" })];
  const reads = Array.from({ length: 300 }, () => readItem("a"));
  const written = toolItem({ kind: "write", path: "b" });
  expect(runChanges(itemList([...before, ...reads]))).toBeNull();
  expect(runChanges(itemList([...before, written]))).toEqual({ files: 1, lines: null });
  expect(runChanges(itemList([...before, editItem("a", 2, 0), ...reads, written, editItem("a", 1, 4)]))).toEqual({
    files: 2,
    lines: { added: 3, removed: 4 },
  });
});
