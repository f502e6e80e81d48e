/*
 * Checks which indentation unit is picked for a path and its text.
 */
import { Text } from "@codemirror/state";
import { expect, test } from "vitest";
import { indentUnitOf } from "./indentation";

// Aligned continuation lines and comment stars must not pass for indentation; empty texts still
// get a unit.
test.each([
  ["sub/Makefile", "FILES = a \\\n    b", "\t"],
  ["new.go", "", "\t"],
  ["a.c", "/*\n * One\n * Two\n */\nint f() {\n\treturn 1;\n}", "\t"],
  ["a.py", "def f(a,\n      b):\n    if a:\n\n        b\nclass C:\n    pass", "    "],
  ["a.ts", "a {\n  b {\n    c\n\td", "  "],
  ["a.txt", "", "  "],
])("%s is indented as it asks", (path, text, unit) => {
  expect(indentUnitOf(path, Text.of(text.split("\n")))).toBe(unit);
});
