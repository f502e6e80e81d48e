/*
 * Checks the English wording of steps and groups, the merging of edits into rows, and the cleaning
 * of printed-over output. Items come from the testing helpers, go through the real functions with
 * the real English strings, and are compared as plain text. The tables give the expected sentence
 * first, which also names the test. Changing an English string can therefore fail these tests
 * without any change in logic.
 */
import { expect, test } from "vitest";
import { type Translate, translate } from "../../../shared/strings";
import type { CommandOutcome, ToolItem } from "../../../shared/transcript";
import { editItem, readItem, thinkingItem, toolItem } from "../../../testing/items";
import { groupLine, groupRows } from "./group";
import { shownOutput, stepText } from "./step-text";
import { toolLabel } from "./tool-label";

const t: Translate = (key, values) => translate("en", key, values);

/**
 * The command starts with a blank line and has a CRLF inside, so each case also checks that only
 * "make" is shown.
 */
function command(outcome: CommandOutcome | null, other: Partial<ToolItem>): ToolItem {
  return toolItem({ kind: "command", shell: "bash", command: "\nmake\r\nmore", outcome }, other);
}

test.each<[string, ToolItem]>([
  ["Read main.py:10-29", toolItem({ kind: "read", path: "src/main.py", lines: "10-29" }, { durationMs: 999 })],
  ["Read a Not found. 1s", readItem("a", { status: "failed", output: "\nNot found.\nTry b.", durationMs: 1000 })],
  ["Command make 0.1s", command({ kind: "exit", code: 0 }, { durationMs: 80 })],
  ["Command make", command(null, { status: "running", durationMs: 5000 })],
  ["Command make exit 2", command({ kind: "exit", code: 2 }, { status: "failed", output: "No.", durationMs: 80 })],
  ["Command make timed out after 120s", command({ kind: "timed-out", seconds: 120 }, { durationMs: 120_000 })],
  ["Fetch a.org/https://b", toolItem({ kind: "fetch", url: "https://a.org/https://b" })],
  ["Read terminal list the tabs", toolItem({ kind: "terminal-read", tab: null, lines: 40 })],
  ["Design listed the designs", toolItem({ kind: "design", action: "read", name: "", resource: null })],
  [
    "Design cart No slides.",
    toolItem(
      { kind: "design", action: "write", name: "cart", resource: null },
      { status: "failed", output: "No slides." },
    ),
  ],
])("a step reads %s", (expected, tool) => {
  // Joins the parts in a fixed order and leaves out empty ones; `warning` is not part of the
  // sentence.
  const { label, tags, arg, error, facts } = stepText(tool, t);
  expect([label, ...tags, arg, error, ...facts.map(({ text }) => text)].filter(Boolean).join(" ")).toBe(expected);
});

// "constructor" is a property that every plain object inherits; a lookup in an object literal
// would find it, while the map does not, and the name comes back as it is.
test("a tool without a label is called by its name, whatever that is", () => {
  const names = ["mcp__files__list", "browser_press_key", "constructor"];
  expect(names.map((name) => toolLabel(name, t))).toEqual(["MCP", "Browser", "constructor"]);
});

/**
 * A function, so that each use makes an item of its own: searches are counted by id, and one
 * shared item would count once.
 */
const search = () => toolItem({ kind: "search", pattern: "x" });

// The cases cover a file read twice, an edit and a failed write of the same file, calls that
// overlap, and calls that start 9 seconds apart without a duration, which show no time. The last
// two differ only in `verbose`, which brings out the 0.8s.
test.each<[string, ToolItem[], boolean?]>([
  ["Read 2 files, searched 2 times", [readItem("a"), search(), readItem("a"), readItem("b"), search()]],
  ["Edited 1 file, 1 failed", [editItem("a", 1, 1), toolItem({ kind: "write", path: "a" }, { status: "failed" })]],
  ["Read 2 files · 2s", [readItem("a", { durationMs: 1500 }), readItem("b", { startedAt: 100, durationMs: 10 })]],
  ["Read 2 files", [readItem("a"), readItem("b", { startedAt: 9000 })]],
  ["Read 1 file", [readItem("a", { durationMs: 800 })]],
  ["Read 1 file · 0.8s", [readItem("a", { durationMs: 800 })], true],
])("a group reads %s", (expected, tools, verbose = false) => {
  expect(groupLine(tools, verbose, t)).toBe(expected);
});

// Eight steps become six rows: three edits of a merge, then b, a, the thought, a, and the running
// edit each stand alone.
test("only finished edits of one file that follow each other share a row", () => {
  const edit = (path: string, other: Partial<ToolItem> = {}) => editItem(path, 1, 0, other);
  const steps = [edit("a"), edit("a"), edit("a"), edit("b"), edit("a"), thinkingItem("hm"), edit("a")];
  const rows = groupRows([...steps, edit("a", { status: "running" })]);
  expect(rows.map((row) => (row.kind === "edits" ? row.tools.length : 1))).toEqual([3, 1, 1, 1, 1, 1]);
});

// The first output has CRLF endings and a trailing carriage return, which must not blank their
// lines. The second has backspaces after the last text, which erase nothing, and one at the start
// of a line, which has nowhere to go.
test("of a line that was printed over, the last state shows", () => {
  expect(shownOutput("get\r\n10%\r50%\r100%\r\n\n1/2\r2/2\r")).toBe("get\n100%\n\n2/2");
  expect(shownOutput("unpack 10%\b\b\b99%\b\b\b\n\b|\b/\bdone")).toBe("unpack 99%\ndone");
});
