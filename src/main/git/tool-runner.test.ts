/*
 * Starts real processes through `runTool` and `runToolThrough` and checks the result that each way
 * of ending leads to. Most tests put a short shell script in the place of `gh`; git itself runs
 * where a real program or a missing one is the point. Results are compared directly, or through
 * `printed` where the readable text matters.
 */
import { describe, expect, test } from "vitest";
import { tempFolder } from "../../testing/folders";
import { standInProgram, stubEnv } from "../../testing/git";
import { printed, runTool, runToolThrough, type ToolRequest } from "./tool-runner";

function run(script: string, request: Partial<ToolRequest> = {}) {
  return runTool("gh", { cwd: standInProgram("gh", script), args: [], ...request });
}

describe("runTool", () => {
  test("passes arguments past any shell, feeds the input and decodes the output whole", async () => {
    // These are a million bytes in characters of two and three bytes, so pieces of the output can
    // end inside a character. Decoding each piece by itself would garble the text.
    const input = "é漢".repeat(200_000);
    const result = await run('printf "%s|%s|" "$1" "$GH_PROMPT_DISABLED"; cat', { args: ["$(x) *"], input });
    expect(result).toEqual({ kind: "ok", stdout: `$(x) *|1|${input}`, stderr: "" });
  });

  test("reports a failure with what was printed, though the input was never read", async () => {
    // The progress " 5%" is overwritten after the carriage return and the colour codes go, which
    // leaves "why", placed before the "out" of standard output.
    const why = "printf ' 5%%\\r \\033[31mwhy\\033[0m \\r\\n' >&2";
    const result = await run(`echo out; ${why}; exit 3`, { input: "x".repeat(2_000_000) });
    expect(result).toMatchObject({ kind: "failed", code: 3 });
    expect(printed(result)).toBe("why\nout");
    // A linter that prints a line of a built file.
    const longLine = "x".repeat(1_000_000);
    expect(printed({ kind: "ok", stdout: longLine, stderr: "" })).toBe(longLine);
  });

  test("gives gh the user's proxy, and a faulty one does not stop git's work on this computer", async () => {
    const request = { cwd: standInProgram("gh", 'echo "$HTTPS_PROXY"'), args: ["--version"] };
    expect(printed(await runToolThrough(() => "proxy.invalid:8080")("gh", request))).toBe("http://proxy.invalid:8080");
    // The address is looked at when a run needs it, so making this runner does not throw. `gh`
    // gets a failed result that names the setting; git without "push" skips the proxy.
    const faulty = runToolThrough(() => "not an address");
    expect(printed(await faulty("gh", request))).toContain("httpProxy");
    expect(await faulty("git", request)).toMatchObject({ kind: "ok" });
  });

  test("tells a missing program from a missing folder", async () => {
    const cwd = tempFolder();
    // Git is still on the PATH here, so the folder is all that is missing.
    expect(printed(await runTool("git", { cwd: `${cwd}/gone`, args: [] }))).toContain("does not exist");
    stubEnv("PATH", cwd);
    expect(await runTool("git", { cwd, args: [] })).toEqual({ kind: "missing" });
  });

  test("counts a time-out as a failure even when the program then exits with 0", async () => {
    // The script answers the signal with exit code 0, which must not pass for success.
    const result = await run("trap 'exit 0' TERM; while :; do sleep 0.05; done", { timeoutMs: 200 });
    expect(result).toMatchObject({ kind: "failed", code: null });
  });

  test("does not wait for a process that was left holding the output", async () => {
    // The background `sleep` inherits standard output and keeps it open after the shell has ended.
    const result = await run("sleep 600 & echo $!");
    // Without a number, the signal would go to the whole run of the tests.
    expect(result).toMatchObject({ kind: "ok", stdout: expect.stringMatching(/^\d+\n$/) });
    process.kill(Number(printed(result)));
  });

  test("fails for an output without end, before it fills the memory", async () => {
    // `exec` puts `cat` in the place of the shell, so stopping the program stops the writer
    // itself.
    const result = await run("exec cat /dev/zero");
    expect(result).toEqual({ kind: "failed", code: null, stdout: "", stderr: "The output is too long to be read." });
  });
});
