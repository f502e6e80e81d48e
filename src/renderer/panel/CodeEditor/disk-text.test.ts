/*
 * Checks that text survives the way from disk into the editor's document and back, and that an
 * update replaces only the lines that differ.
 */
import { ChangeSet, Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { changeTo, diskText } from "./disk-text";

// Mixed breaks split at the line feed alone; a lone carriage return never splits.
test.each([
  ["a\nb\n", 3],
  ["a\r\nb\r\n", 3],
  ["a\r\nb\nc", 3],
  ["a\rb\r\nc", 2],
  ["", 1],
])("%j is saved with the bytes that it was read with", (text, lines) => {
  const { doc, lineBreak } = diskText(text);
  expect([doc.sliceString(0, undefined, lineBreak), doc.lines]).toEqual([text, lines]);
});

test("any text turns into any other, and the lines around the change stay untouched", () => {
  const texts = ["", "a", "a\n", "a\na", "a\na\na", "a\nb\na", "\na", "b\na\n\n"].map((text) =>
    Text.of(text.split("\n")),
  );
  for (const from of texts) {
    for (const to of texts) expect(ChangeSet.of(changeTo(from, to), from.length).apply(from).toString()).toBe(`${to}`);
  }
  // Only "b", at 2 to 3, is replaced.
  expect(changeTo(Text.of(["a", "b", "c"]), Text.of(["a", "x", "y", "c"]))).toMatchObject({ from: 2, to: 3 });
});
