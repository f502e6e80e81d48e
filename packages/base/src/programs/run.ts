// Runs a program to its end, within a time and an amount of output.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { Socket } from "node:net";
import { basename } from "node:path";
import { coveringDescriptors } from "./descriptors";
import { commandFor, commandInterpreter, type Program, type StartOptions, startProgram } from "./start";

const DEFAULT_TIMEOUT_MS = 60_000;
const DEFAULT_MAX_BYTES = 16 * 1024 ** 2;
const SYNC_TIMEOUT_MS = 5000;
/** How long the outputs may stay open after the exit: a program can leave a process behind that holds them. */
const CLOSE_GRACE_MS = 250;

export interface RunOptions extends StartOptions {
  readonly input?: string | Uint8Array | undefined;
  /** A minute when left out. */
  readonly timeoutMs?: number | undefined;
  /** For both outputs together; 16 MB when left out. */
  readonly maxBytes?: number | undefined;
  /** How long it has to end by itself at a limit or an abort; two seconds when left out. */
  readonly graceMs?: number;
  readonly signal?: AbortSignal | undefined;
}

type Ending =
  /** `code` is null when someone else's signal ended it. */
  | { readonly kind: "exited"; readonly code: number | null }
  | { readonly kind: "timed-out" | "too-long" | "aborted" | "missing" }
  | { readonly kind: "not-started"; readonly message: string };

/** The outputs hold what came until the end, whichever end it was. */
export type RunResult = Ending & { readonly stdout: Buffer; readonly stderr: Buffer };

function startFailure(error: unknown, cwd: string | undefined): Ending {
  const isMissing = error instanceof Error && "code" in error && (error.code === "ENOENT" || error.code === "ENOTDIR");
  if (!isMissing) return { kind: "not-started", message: error instanceof Error ? error.message : String(error) };
  // The system reports a missing folder as it does a missing program.
  if (cwd === undefined || existsSync(cwd)) return { kind: "missing" };
  return { kind: "not-started", message: `The folder ${cwd} does not exist.` };
}

async function outcome({ child, end }: Program, options: RunOptions): Promise<RunResult> {
  const { cwd, input, signal, timeoutMs = DEFAULT_TIMEOUT_MS, maxBytes = DEFAULT_MAX_BYTES } = options;
  const stdout: Buffer[] = [];
  const stderr: Buffer[] = [];
  let bytes = 0;
  let timer: NodeJS.Timeout | undefined;
  let abort = () => {};
  const ending = await new Promise<Ending>((resolve) => {
    const gather = (chunks: Buffer[]) => (chunk: Buffer) => {
      chunks.push(chunk.subarray(0, Math.max(0, maxBytes - bytes)));
      bytes += chunk.length;
      if (bytes > maxBytes) resolve({ kind: "too-long" });
    };
    child.on("error", (error) => resolve(startFailure(error, cwd)));
    child.on("close", (code) => resolve({ kind: "exited", code }));
    child.on("exit", (code) => {
      clearTimeout(timer);
      // The immediate comes after one more round of reading, which a busy event loop may not have had yet.
      timer = setTimeout(() => setImmediate(resolve, { kind: "exited", code }), CLOSE_GRACE_MS);
    });
    child.stdout?.on("data", gather(stdout));
    child.stderr?.on("data", gather(stderr));
    // A program may exit without reading its input.
    child.stdin?.on("error", () => {}).end(input);
    timer = setTimeout(resolve, timeoutMs, { kind: "timed-out" });
    abort = () => resolve({ kind: "aborted" });
    signal?.addEventListener("abort", abort);
  });
  clearTimeout(timer);
  signal?.removeEventListener("abort", abort);
  // What was left behind may print on: closing the pipes would kill it.
  for (const pipe of [child.stdout, child.stderr]) {
    if (pipe instanceof Socket && !pipe.destroyed) pipe.removeAllListeners("data").resume().unref();
  }
  if (ending.kind !== "exited") await end(options.graceMs);
  return { ...ending, stdout: Buffer.concat(stdout), stderr: Buffer.concat(stderr) };
}

/** Runs a program to its end; at a limit or an abort its whole group is ended. Never fails: all is in the result. */
export async function runProgram(file: string, args: readonly string[], options: RunOptions = {}): Promise<RunResult> {
  const { input, signal } = options;
  const nothing = { stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) };
  if (signal?.aborted) return { kind: "aborted", ...nothing };
  try {
    const stdio = [input === undefined ? "ignore" : "pipe", "pipe", "pipe"] as const;
    return await outcome(startProgram(file, args, { ...options, stdio }), options);
  } catch (error) {
    return { ...startFailure(error, options.cwd), ...nothing };
  }
}

/** Runs a line that the user wrote for the system's own shell. */
export function runCommandLine(line: string, options?: RunOptions): Promise<RunResult> {
  if (process.platform !== "win32") return runProgram("/bin/sh", ["-c", line], options);
  return runProgram(commandInterpreter(), ["/d", "/s", "/c", `"${line}"`], { ...options, verbatim: true });
}

function failureText(name: string, run: RunResult): string {
  switch (run.kind) {
    case "exited": {
      const ending = run.code === null ? "was ended by a signal" : `exited with code ${run.code}`;
      return run.stderr.toString().trim() || `${name} ${ending}.`;
    }
    case "timed-out":
      return `${name} did not finish in time.`;
    case "too-long":
      return `${name} printed more than can be read.`;
    case "aborted":
      return `${name} was stopped.`;
    case "missing":
      return `${name} is not installed.`;
    case "not-started":
      return `${name} could not start: ${run.message}`;
  }
}

/** What a program printed, if it succeeded. Otherwise fails with its own words, or a sentence that says what happened. */
export async function programOutput(file: string, args: readonly string[], options?: RunOptions): Promise<string> {
  const run = await runProgram(file, args, options);
  if (run.kind === "exited" && run.code === 0) return run.stdout.toString();
  throw new Error(failureText(basename(file), run));
}

/** What a program printed, or undefined if it failed. This blocks: only for reading or writing a setting of the system. */
export function runProgramSync(file: string, args: readonly string[]): string | undefined {
  const command = commandFor(file, args, {});
  const { status, stdout } = spawnSync(command.file, command.args, {
    stdio: coveringDescriptors(["ignore", "pipe", "ignore"]),
    encoding: "utf8",
    timeout: SYNC_TIMEOUT_MS,
    killSignal: "SIGKILL",
    windowsHide: true,
    windowsVerbatimArguments: command.verbatim,
  });
  return status === 0 ? stdout : undefined;
}
