/*
 * Runs the real grammars over short snippets: the joined tokens must give back the source, blank
 * lines and indentation included.
 */
import { expect, test } from "vitest";
import { tokenize } from "./tokenize";

test.each([
  ["jsx", "const a = <b />;\n\n  f(1)"],
  ["pwsh", "$a = 'b'"],
  ["bash", "echo 'a' # b"],
])("%s is coloured in both schemes, and its tokens make up its lines", (language, code) => {
  const lines = tokenize({ code, language }) ?? [];
  expect(lines.map((line) => line.map((token) => token.content).join(""))).toEqual(code.split("\n"));
  // Plain text would have one colour at most.
  expect(new Set(lines.flat().map((token) => token.light)).size).toBeGreaterThan(1);
  expect(lines.flat().some((token) => token.dark !== token.light)).toBe(true);
});

// A plain object would answer for "constructor" by inheritance; the alias `Map` does not.
test.each(["kotlin", "constructor"])("%s has no grammar", (language) => {
  expect(tokenize({ code: "a", language })).toBeNull();
});
