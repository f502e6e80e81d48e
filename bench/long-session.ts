// The branch of a long day's work, for the benchmarks that read one.
import type { SessionEntry, SessionMessage } from "@tolvan-ai/cli";
import { answered, asked, branchOf, call, returned } from "../src/testing/entries";

const lines = (count: number, mark = "") => `${mark}const value = compute(first, second);\n`.repeat(count);

/** Eight entries: a question, a read, an edit, a command and the answer. */
function turn(index: number): SessionMessage[] {
  const path = `/home/user/project/src/module-${index}.ts`;
  const step = (name: string, args: Record<string, unknown>, output: string, details?: unknown) => [
    answered([{ type: "thinking", thinking: lines(3) }, call(`${name}${index}`, name, args)], { durationMs: 900 }),
    returned(`${name}${index}`, output, { details, durationMs: 12 }),
  ];
  const patch = `@@ -1,9 +1,9 @@\n${lines(3, " ")}${lines(3, "-")}${lines(3, "+")}${lines(3, " ")}`;
  return [
    asked(lines(2), index),
    ...step("read", { path }, lines(40)),
    ...step("edit", { path, edits: [{ oldText: lines(3), newText: lines(3) }] }, "Edited.", { patch }),
    ...step("bash", { command: "npm test" }, lines(15)),
    answered(lines(8), { durationMs: 900 }),
  ];
}

export function longBranch(entries: number): SessionEntry[] {
  return branchOf(...Array.from({ length: Math.ceil(entries / 8) }, (_, index) => turn(index)).flat());
}
