// How git and `gh` run. A run never fails as a call: whatever happens is in its result.
import { constants, isUtf8 } from "node:buffer";
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { Socket } from "node:net";
import { errorMessage } from "../../shared/error-message";
import { isMissing } from "../base/file-errors";
import { findProgram } from "../base/find-program";

const DEFAULT_TIMEOUT_MS = 60_000;
/** How long a program has to end on the termination signal before it is killed outright. */
const TERMINATE_GRACE_MS = 3_000;
/** How long the outputs may stay open after the exit: a hook can leave a process behind that holds them. */
const CLOSE_GRACE_MS = 250;

const TOOL_ENV = {
  // No question for credentials, no wildcards in paths, and no lock on the index just to refresh it.
  git: { GIT_TERMINAL_PROMPT: "0", GIT_LITERAL_PATHSPECS: "1", GIT_OPTIONAL_LOCKS: "0" },
  gh: { GH_PROMPT_DISABLED: "1", GH_NO_UPDATE_NOTIFIER: "1", NO_COLOR: "1" },
};

export interface ToolRequest {
  readonly cwd: string;
  readonly args: readonly string[];
  readonly input?: string;
  readonly timeoutMs?: number;
}

export type ToolRunResult =
  /** `lossy`: the output was not valid UTF-8, so `stdout` has replacement characters for some of its bytes. */
  | { readonly kind: "ok"; readonly stdout: string; readonly stderr: string; readonly lossy?: true }
  /** `code` is null after a signal or a time-out, and for a program that could not start. */
  | { readonly kind: "failed"; readonly code: number | null; readonly stdout: string; readonly stderr: string }
  | { readonly kind: "missing" };

export type ToolRunner = (tool: keyof typeof TOOL_ENV, request: ToolRequest) => Promise<ToolRunResult>;

export const runTool: ToolRunner = (tool, request) => runProgram(tool, request, { ...process.env, ...TOOL_ENV[tool] });

/** What a run said, standard error first. */
export function printed(run: ToolRunResult): string {
  if (run.kind === "missing") return "";
  return [run.stderr.trim(), run.stdout.trim()].filter((text) => text !== "").join("\n");
}

/** The run of git with these arguments, if it succeeded; otherwise git's own words as an error. */
export function succeeded(run: ToolRunResult, args: readonly string[]): Extract<ToolRunResult, { kind: "ok" }> {
  if (run.kind === "ok") return run;
  const command = args.find((arg) => /^\w[\w-]*$/.test(arg));
  throw new Error(run.kind === "missing" ? "Git is not installed." : printed(run) || `git ${command} failed.`);
}

function failure(stderr: string): ToolRunResult {
  return { kind: "failed", code: null, stdout: "", stderr };
}

/** Windows would look in the working folder first, where a project could keep a program of that name. */
function locate(program: string): string | null {
  if (process.platform !== "win32") return program;
  return findProgram(program, { PATH: process.env["PATH"], PATHEXT: ".com;.exe" }, process.platform);
}

export async function runProgram(
  program: string,
  request: ToolRequest,
  env: NodeJS.ProcessEnv,
): Promise<ToolRunResult> {
  const file = locate(program);
  if (file === null) return { kind: "missing" };
  try {
    return await outcome(spawn(file, request.args, { cwd: request.cwd, env, windowsHide: true }), request);
  } catch (error) {
    if (!isMissing(error)) return failure(errorMessage(error));
    // The system reports a missing folder as it does a missing program.
    return existsSync(request.cwd) ? { kind: "missing" } : failure(`The folder ${request.cwd} does not exist.`);
  }
}

function resultOf(code: number | null, output: Buffer, errors: Buffer): ToolRunResult {
  const texts = { stdout: output.toString(), stderr: errors.toString() };
  if (code !== 0) return { kind: "failed", code, ...texts };
  return isUtf8(output) ? { kind: "ok", ...texts } : { kind: "ok", ...texts, lossy: true };
}

/** Rejects when the program cannot start, or prints more than a text can hold. */
async function outcome(child: ChildProcessWithoutNullStreams, request: ToolRequest): Promise<ToolRunResult> {
  const output: Buffer[] = [];
  const errors: Buffer[] = [];
  const timers: NodeJS.Timeout[] = [];
  const { timeoutMs = DEFAULT_TIMEOUT_MS, input = "" } = request;
  let bytes = 0;
  try {
    const code = await new Promise<number | null>((resolve, reject) => {
      const gather = (chunks: Buffer[]) => (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes <= constants.MAX_STRING_LENGTH) return void chunks.push(chunk);
        child.kill();
        reject(new Error("The output is too long to be read."));
      };
      child.on("error", reject).on("close", resolve);
      // The immediate comes after one more round of reading, which a busy event loop may not have had yet.
      child.on("exit", (code) => timers.push(setTimeout(() => setImmediate(resolve, code), CLOSE_GRACE_MS)));
      child.stdout.on("data", gather(output));
      child.stderr.on("data", gather(errors));
      // A program may exit without reading its input.
      child.stdin.on("error", () => {}).end(input);
      timers.push(setTimeout(() => child.kill(), timeoutMs));
      timers.push(setTimeout(() => child.kill("SIGKILL"), timeoutMs + TERMINATE_GRACE_MS));
    });
    return resultOf(child.killed ? null : code, Buffer.concat(output), Buffer.concat(errors));
  } finally {
    for (const timer of timers) clearTimeout(timer);
    // What was left behind may print on: closing the pipes would kill it.
    for (const pipe of [child.stdout, child.stderr]) {
      if (pipe instanceof Socket && !pipe.destroyed) pipe.removeAllListeners("data").resume().unref();
    }
  }
}
