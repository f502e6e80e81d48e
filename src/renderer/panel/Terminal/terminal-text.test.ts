/*
 * Tests the text helpers of the terminal view as pure functions, and the output queue against a
 * fake emulator that finishes parsing on a timer. The queue test runs on fake timers, so the whole
 * flood is written before parsing can go on.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { OutputQueue } from "./output-queue";
import { clipboardKey, HIDE_CURSOR, inputPieces, outputStep, selectionText } from "./terminal-text";

test.each([
  ["c", {}, false, null],
  ["c", {}, true, "copy"],
  ["C", { shiftKey: true }, false, "copy"],
  ["V", { shiftKey: true }, false, "paste"],
  ["v", { altKey: true }, false, null],
  ["c", { ctrlKey: false }, true, null],
])("Ctrl and %s with %o, selection %s, means %s", (key, held, selected, meant) => {
  // The row's held keys are spread last, so they override the defaults; the last row turns Ctrl
  // off this way.
  const event = { type: "keydown", key, ctrlKey: true, shiftKey: false, altKey: false, metaKey: false, ...held };
  expect(clipboardKey(event, selected)).toBe(meant);
});

test("a selection keeps its inner indents only", () => {
  expect(selectionText("  $ ls  \r\n   a.txt \t\n \n")).toBe("$ ls\n   a.txt");
});

test("a paste too long for one request is cut between characters", () => {
  const most = "x".repeat(999_999);
  // The emoji takes two units, the first at index 999,999, so the first piece ends before it. The
  // second holds those two and 999,998 letters, which leaves one.
  expect(inputPieces(`${most}👩${most}`)).toEqual([most, `👩${most.slice(1)}`, "x"]);
});

test("a step's view gets what was added, and starts again when the front was cut", () => {
  expect(outputStep("a\n", "a\nb\n")).toBe("b\n");
  expect(outputStep("a\nb\n", "b\nc\n")).toBe(`\x1bc${HIDE_CURSOR}b\nc\n`);
});

test.each([
  ["much output arrives whole", 100_000, true],
  ["a flood that outruns the emulator loses its middle, never its end", 500_000, false],
])("%s", (_what, count, whole) => {
  let shown = "";
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const queue = new OutputQueue({
    write(text, parsed) {
      shown += text;
      setTimeout(parsed);
    },
  });
  const lines = Array.from({ length: count }, (_, index) => `${index}\n`);
  for (const line of lines) queue.write(line);
  vi.runAllTimers();
  expect(shown === lines.join("")).toBe(whole);
  expect(shown.endsWith(lines.slice(-5_000).join(""))).toBe(true);
});
