// Which of the programs that sessions rely on this computer has. It only looks, and never fails for one of them.
import { runProgram } from "@tolvan-ai/base";
import { packagedRipgrep } from "@tolvan-ai/cli";
import type { ToolCheck, ToolState } from "../../shared/support";
import { TOOL_ENV } from "../git/tool-runner";
import { findShells } from "../terminal/terminal-shells";

const PROBE_TIMEOUT_MS = 5000;
const MISSING: ToolState = { kind: "missing" };

/** All are asked at once, so that those that hang share one wait. */
export async function checkTools(shellPath: string | undefined, timeoutMs = PROBE_TIMEOUT_MS): Promise<ToolCheck[]> {
  async function probe(program: string, flag: string, managed = false): Promise<ToolState> {
    const run = await runProgram(program, [flag], { timeoutMs, graceMs: 0, env: { ...process.env, ...TOOL_ENV.gh } });
    if (run.kind === "missing" || run.kind === "not-started") return MISSING;
    if (run.kind === "timed-out") return { kind: "silent" };
    // What a gh with a broken configuration prints is no version; some pdftotext tell theirs and exit with an error.
    const complains = program === "gh" && !(run.kind === "exited" && run.code === 0);
    const [line = ""] = complains ? [] : `${run.stdout}${run.stderr}`.trim().split("\n");
    return { kind: "found", detail: line.trim() || program, managed };
  }

  const [shell] = findShells(process.platform, shellPath);
  const [git, ripgrep, pdftotext, gh] = await Promise.all([
    probe("git", "--version"),
    packagedRipgrep().then((file) => (file ? probe(file, "--version", true) : MISSING)),
    probe("pdftotext", "-v"),
    probe("gh", "--version"),
  ]);
  const shellState: ToolState = shell ? { kind: "found", detail: shell.file, managed: false } : MISSING;
  return [
    { tool: "shell", name: shell?.name ?? null, optional: false, state: shellState },
    { tool: "git", name: null, optional: false, state: git },
    { tool: "ripgrep", name: null, optional: false, state: ripgrep },
    { tool: "fd", name: null, optional: false, state: { kind: "unneeded" } },
    { tool: "pdftotext", name: null, optional: true, state: pdftotext },
    { tool: "gh", name: null, optional: true, state: gh },
  ];
}
