/*
 * Pins down how a tool call becomes a transcript step, how its result changes that step, and how
 * much of the output is kept. The cases go through the folder's index, as other code does. The
 * first group builds steps from a name and arguments alone, and the second passes such a step on
 * to endStep with details or output. The last group covers the output limits and the names of
 * output files. Steps are plain values built anew for each case, so the order of the tests does
 * not matter.
 */
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { describe, expect, test } from "vitest";
import { callTarget, endStep, firstLine, isOutputFile, outputCut, startStep, tail } from ".";

/**
 * Made absolute for the platform the tests run on, so that the paths joined to it below share its
 * root.
 */
const cwd = resolve("/projects/app");
const start = (name: string, args: unknown) => startStep(name, args, cwd);

// Several rows sit on a boundary. "app-two" begins with the working directory's text but lies
// outside it, so its path stays whole, while "..notes" begins with two dots and still lies inside.
// Others pass null, wrong types or missing fields, which must give a plain step and not throw.
describe("a call's step", () => {
  test.each([
    [
      "read",
      { path: join(cwd, "src/a.ts"), offset: 10, limit: 20 },
      { kind: "read", path: "src/a.ts", lines: "10-29" },
    ],
    ["read", { path: "src\\a.ts" }, { path: "src/a.ts", lines: null }],
    ["read", { path: "/skills/review/Skill.MD" }, { kind: "skill", name: "review" }],
    ["write", { path: `${cwd}-two/a.ts` }, { path: `${cwd}-two/a.ts` }],
    ["write", { path: join(cwd, "..notes") }, { path: "..notes" }],
    ["edit", null, { path: "", change: null }],
    ["ls", {}, { path: "." }],
    ["ls", { path: cwd }, { path: "." }],
    ["powershell", { command: "dir", run_in_background: true }, { shell: "powershell", background: true }],
    ["lsp", { operation: "hover", filePath: join(cwd, "a.ts") }, { kind: "code", subject: "a.ts" }],
    ["terminal_read", { lines: "5" }, { tab: null, lines: 40 }],
    ["design_write", { name: "home", resource: "x" }, { action: "write", resource: null }],
    ["browser_open", { url: "https://example.com/a" }, { action: "open", target: "example.com/a" }],
    ["browser_navigate", { action: "sideways" }, { action: "reload" }],
    ["browser_select", { ref: "e1", values: ["a", 2, "b"] }, { text: "a, b" }],
    ["browser_wait", { seconds: 1.5 }, { text: "1.5s" }],
    ["browser_resize", { width: 400 }, { action: "resize-back", text: null }],
    ["mcp__a__b__c", { n: 1, s: "x" }, { kind: "mcp", server: "a", tool: "b__c", input: 'n=1 s="x"' }],
    ["mcp____x", { command: " ", url: "\n first\nsecond" }, { kind: "other", summary: "first" }],
    ["todo_write", { todos: "many" }, { pending: 0, tasks: [] }],
    [
      "todo_write",
      { todos: [{ content: "A", status: "completed" }, { content: "B", status: "in_progress" }, 7] },
      { done: 1, inProgress: 1, pending: 1, tasks: [{ text: "A" }, { text: "B" }, { text: "", status: "pending" }] },
    ],
  ])("%s %j", (name, args, step) => {
    expect(start(name, args)).toMatchObject(step);
  });

  test("only the boolean true makes a background command", () => {
    // The property has to be absent; a value of false would fail here too.
    expect(start("bash", { command: "make", run_in_background: "true" })).not.toHaveProperty("background");
  });

  test("a call that is still being written names its target in one short line", () => {
    // "content" is not among the summary arguments, so there is nothing to show yet.
    expect(callTarget({ content: "x" }, cwd)).toBe("");
    expect(callTarget({ file_path: join(cwd, "a.ts") }, cwd)).toBe("a.ts");
    expect(firstLine("x".repeat(201))).toBe(`${"x".repeat(200)}…`);
  });
});

// The outputs fix which line counts. A timeout wins over an exit code, the last of several exit
// lines wins over earlier ones, and a line that merely contains the words after "log.txt:4: " is
// ignored.
describe("the step once its call returned", () => {
  test.each([
    ["ok", null],
    ["boom\nCommand exited with code 2", { kind: "exit", code: 2 }],
    ["Command exited with code 1\nCommand timed out after 30 seconds", { kind: "timed-out", seconds: 30 }],
    ["log.txt:4: Command exited with code 1", null],
    ["Command exited with code 1\nCommand exited with code 3", { kind: "exit", code: 3 }],
  ])("a command that printed %j", (output, outcome) => {
    // There are no details here, so the outcome can come from the output alone.
    expect(endStep(start("bash", {}), undefined, output)).toMatchObject({ outcome });
  });

  test.each([
    ["edit", {}, { patch: "@@ -1 +1,2 @@\n-a\n+b\n+c" }, { change: { added: 2, removed: 1 } }],
    ["read", { path: "a.ts" }, { pathFromSession: "other/a.ts" }, { path: "other/a.ts" }],
    ["bash", { command: "make" }, { id: "cmd-1" }, { background: true }],
    ["terminal_run", { tab: "one" }, { tab: "two" }, { tab: "two" }],
    ["browser_click", { ref: "e1" }, { target: "button Save" }, { target: "button Save" }],
    ["browser_click", { ref: "e1" }, { url: "https://a.b" }, { target: "e1" }],
    ["browser_open", { url: "a.b" }, { url: "https://a.b/home" }, { target: "a.b/home" }],
    ["browser_open", { server: "web" }, { command: "npm start", port: "5173" }, { command: "npm start", port: 5173 }],
    ["browser_open", { server: "web" }, { port: "" }, { port: null }],
  ])("%s %j with %j", (name, args, details, step) => {
    // The output is empty, so what changes in the step comes from the details.
    expect(endStep(start(name, args), details, "")).toMatchObject(step);
  });
});

describe("output", () => {
  test("a row keeps the end and says what it leaves out", () => {
    // One character over the limit of 8000. The "a" in front is the one that must go.
    const text = `a${"b".repeat(8000)}`;
    // With an empty text and no file path, the tool's own cut is all that can make a result. When
    // the counts hide nothing, outputCut gives null and the optional chaining turns that into
    // undefined.
    const cutBy = (counts: object) => outputCut({ truncation: { truncated: true, ...counts } }, "")?.tool;

    expect(tail(text)).toBe(text.slice(1));
    expect(outputCut(undefined, text)).toEqual({ tool: null, characters: 1, full: false });
    // The tail is exactly 8000 characters long and an empty path counts as no file, so nothing is
    // left out.
    expect(outputCut({ fullOutputPath: "" }, tail(text))).toBeNull();
    expect(cutBy({})).toBeUndefined();
    // Lines are reported before bytes: 9 - 4 = 5 hidden lines win although the byte counts would
    // show a cut as well.
    expect(cutBy({ totalLines: 9, outputLines: 4, totalBytes: 90 })).toEqual({ unit: "lines", hidden: 5, total: 9 });
    expect(cutBy({ totalBytes: 90, outputBytes: 50 })).toEqual({ unit: "bytes", hidden: 40, total: 90 });
  });

  test.each([
    ["tolvan-web-fetch-0123456789abcdef.txt", true],
    ["tolvan-bash-0123456789abcdeF.log", false],
    ["tolvan-bash-0123456789abcde.log", false],
    ["tolvan-bash-0123456789abcdef.log.exe", false],
    ["other/tolvan-bash-0123456789abcdef.log", false],
  ])("%s in the temporary folder may be opened: %s", (name, opens) => {
    // The refused names each break one rule: a capital hex digit, 15 digits in place of 16, a
    // further extension, and a folder below the temporary one.
    expect(isOutputFile(join(tmpdir(), name))).toBe(opens);
  });
});
