import { expect, test, vi } from "vitest";
import { boundedMatcher, TOO_SLOW } from "./patterns";

test("an endless match is cut off, and its pattern is not tried again", () => {
  const match = vi.fn((text: string) => /^(a+)+$/.test(text));
  const matches = boundedMatcher(match);
  expect([matches("aaa"), matches("ab"), matches(`${"a".repeat(60)}b`)]).toEqual([true, false, TOO_SLOW]);
  match.mockClear();
  expect(matches("aaa")).toBe(TOO_SLOW);
  expect(match).not.toHaveBeenCalled();
});

test("slow matches add up, though each one ends in time", () => {
  const matches = boundedMatcher((text: string) => /^(a+)+$/.test(text));
  expect(Array.from({ length: 200 }, () => matches(`${"a".repeat(24)}b`)).at(-1)).toBe(TOO_SLOW);
});
