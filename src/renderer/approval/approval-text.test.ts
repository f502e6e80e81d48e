/*
 * Checks how approvals are worded. The headings run through approvalTitle and then the English
 * translation, so key and inserted code are tested together as they are read. The excerpts are fed
 * texts whose filler would hide what stands at the end.
 */
import { expect, test } from "vitest";
import type { Approval, ApprovalCause, ApprovalSubject } from "../../shared/session";
import { translate } from "../../shared/strings";
import { approvalTitle, excerptOf } from "./approval-text";

const EDIT = { kind: "edit", path: "a.ts", diff: null } as const;

/**
 * The default cause "mode" has no case of its own in approvalTitle, so the subject decides the
 * heading.
 */
function call(toolName: string, subject: ApprovalSubject, cause: ApprovalCause = { kind: "mode" }): Approval {
  return { kind: "tool-call", toolName, subject, cause, remember: null };
}

// The long path has 30 times 8 characters plus 4, so 244. That is over the limit of 160, and only
// "b.ts" is left in the heading.
test.each<[string, Approval]>([
  ["Write a.ts?", call("write", EDIT)],
  ["Edit a.ts?", call("edit", EDIT)],
  ["Edit b.ts?", call("edit", { ...EDIT, path: `${"modules/".repeat(30)}b.ts` })],
  ["deploy wants to run", call("deploy", { kind: "tool", input: "{}" })],
  ["A hook asks before edit a.ts", call("edit", EDIT, { kind: "hook", reason: null })],
  ["Plan mode: run this command once?", call("bash", { kind: "command", command: "ls" }, { kind: "plan-mode" })],
  ["Auto-approve could not review this call", call("edit", EDIT, { kind: "auto-unavailable" })],
  ["The sandbox blocked writing /etc/x", { kind: "sandbox", action: { kind: "write", path: "/etc/x", reason: "" } }],
])("the heading %j", (expected, approval) => {
  const [key, code] = approvalTitle(approval);
  expect(translate("en", key, { code })).toBe(expected);
});

// The first text has exactly seven lines and still shows whole. In the second the blank lines fall
// away, both remaining lines fit into the start, and the end is empty.
test.each([
  ["a\nb\nc\nd\ne\nf\nrm -r ~", null],
  [`README.md${"\n".repeat(900)}/../.env`, ["README.md\n/../.env", ""]],
  [`README.md${"\n\n\n.".repeat(900)}/../.env${" \n".repeat(900)}`, ["README.md\n.\n.", ".\n.\n./../.env"]],
  [`ls${" ; ls".repeat(900)}; rm -r ~`, [expect.stringMatching(/^ls ; ls/), expect.stringMatching(/; rm -r ~$/)]],
])("the end of a long text shows, whatever stands before it (%#)", (text, expected) => {
  const excerpt = excerptOf(text);
  expect(excerpt && [excerpt.start, excerpt.end]).toEqual(expected);
});
