/*
 * Builds small session trees in memory and checks the rows that readTree makes of them, along with
 * the one-line form of tool calls and the text that is copied from an entry. The entries made by
 * branchOf are addressed by ids such as "e0" and "e1", which lets a test move the leaf back and
 * start a second branch.
 */
import { SessionManager } from "@tolvan-ai/cli";
import { expect, test } from "vitest";
import { answered, asked, branchOf, call, entryContent, returned } from "../../testing/entries";
import { callText, entryCopyText, readTree } from "./session-tree";

const settings = { filter: "default", skipSummaryQuestion: false } as const;

test("every branch is listed depth first, each entry in one line", () => {
  const manager = SessionManager.inMemory(
    "/app",
    undefined,
    branchOf(
      asked(`<file name="b.png"></file>  Look\n\tat   ${"x".repeat(400)}`),
      answered([call("c", "read", { path: "/app/a.ts", offset: 3 })], { stopReason: "toolUse" }),
    ),
  );
  // Going back to "e0" makes the next reply a sibling of "e1". It is appended before the tool
  // results but listed after them, as the branch of "e1" comes first.
  manager.moveLeaf("e0");
  manager.append(entryContent(answered("Part", { stopReason: "length", errorMessage: "e  ".repeat(60) })));
  manager.moveLeaf("e1");
  manager.append(entryContent(returned("c")));
  // No call has this id, so the row falls back to the tool's name.
  manager.append(entryContent(returned("unknown", "", { toolName: "grep" })));
  const leafId = manager.appendLabelChange("e1", "here");

  // "Look at " takes 8 of the 300 characters, leaving 292; the attached file's name would follow
  // and is cut off. The leaf is the label, whereas the current entry is the one before it.
  expect(readTree(manager, settings)).toMatchObject({
    leafId,
    currentId: manager.getBranch().at(-2)?.id,
    entries: [
      { kind: "user", parentId: null, text: `Look at ${"x".repeat(292)}`, label: null, labelAt: null },
      { kind: "assistant", text: null, ending: null, error: null, label: "here", labelAt: expect.any(Number) },
      { kind: "tool", call: "read: a.ts:3" },
      { kind: "tool", call: "grep" },
      { kind: "label", value: "here" },
      { kind: "assistant", parentId: "e0", text: "Part", ending: "failed", error: "e ".repeat(40) },
    ],
  });
});

test("a history thousands of entries deep is read", () => {
  // Each entry is the child of the one before, so a recursive walk would need 20,000 nested calls.
  const chain = branchOf(...Array.from({ length: 20_000 }, () => asked("Again")));

  expect(readTree(SessionManager.inMemory("/app", undefined, chain), settings).entries).toHaveLength(20_000);
});

// Exactly 50 characters stay whole. The second command has 60 once its white space is collapsed
// and is cut to 50, with the ellipsis on top. In the JSON, `{"text":"` takes 9 of the 40.
test.each([
  ["bash", { command: "x".repeat(50) }, `bash: ${"x".repeat(50)}`],
  ["bash", { command: `a\n ${"x".repeat(58)}` }, `bash: a ${"x".repeat(48)}…`],
  ["grep", { pattern: "a+" }, "grep: /a+/ in ."],
  ["find", { pattern: "*.ts", path: "/etc" }, "find: *.ts in /etc"],
  ["other", { text: "y".repeat(40) }, `other: {"text":"${"y".repeat(31)}…`],
  ["other", undefined, "other: "],
])("a call of %s with %j", (name, args, text) => {
  expect(callText(name, args, "/app")).toBe(text);
});

test("copying gives the text as stored, a failed reply's error, or nothing", () => {
  const entries = branchOf(
    asked(" two\nlines "),
    answered([], { errorMessage: "Refused" }),
    answered([call("c", "ls")]),
    asked(" "),
    { type: "model_change", provider: "p", modelId: "m" },
  );

  // The reply with only a tool call and the blank question have nothing to copy, just like the
  // model change.
  expect(entries.map(entryCopyText)).toEqual([" two\nlines ", "Refused", null, null, null]);
});
