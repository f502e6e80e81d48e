/*
 * Checks which steps count as changes and how their lines add up, with the last message close by
 * or hundreds of items back.
 */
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
  const edits = [...before, editItem("a", 2, 0), ...reads, editItem("b", 0, 1), editItem("a", 1, 3)];
  // The edit before the message and the failed one are left out: 2 + 0 + 1 added, 0 + 1 + 3
  // removed.
  expect(runChanges(itemList(edits))).toEqual({ files: 2, lines: { added: 3, removed: 4 } });
  expect(runChanges(itemList([...edits, written]))).toEqual({ files: 2, lines: { added: 3, removed: 4 } });
});
