// Runs a command of the model in a shell, and ends it with everything it started.
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { basename, join } from "node:path";
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { errorMessage } from "@tolvan-ai/ai";
import { exists } from "./files";
import { endWithThisProcess } from "./orphans";

const TERM_GRACE_MS = 2000;
const SILENT_GRACE_MS = 300;
const POLL_MS = 20;
const QUIET_MS = 500;
const MAX_QUIET_WAITS = 4;
const MAX_TIMER_MS = 2 ** 31 - 1;

// Node gives a child sockets, which Linux cannot open again as /dev/stdout or /dev/stderr, as many scripts do. This
// puts one real pipe in between, which also keeps the order of output and errors.
const THROUGH_PIPE = `exec > >(trap '' TERM; exec cat) 2>&1; "$0" "$@"; exit $?`;
const THROUGH_PIPES = `exec < <(exec cat) > >(exec cat) 2> >(exec cat >&2); "$0" "$@"; exit $?`;

export interface ExecOptions {
  onData(chunk: Buffer): void;
  readonly signal: AbortSignal;
  /** In seconds. */
  readonly timeout?: number | undefined;
  /** Added to the environment. */
  readonly env: Readonly<Record<string, string>>;
}

export interface BashOperations {
  /** Fails with "timeout:<seconds>" or "aborted". */
  exec(command: string, folder: string, options: ExecOptions): Promise<{ exitCode: number | null }>;
}

/** False when the group has no process left. */
function signalGroup(leader: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(-leader, signal);
  } catch {
    return false;
  }
}

async function endGroup(leader: number, isSilent: () => boolean): Promise<void> {
  if (process.platform === "win32") {
    const taskkill = join(process.env["SystemRoot"] ?? "C:\\Windows", "System32", "taskkill.exe");
    await new Promise((done) => execFile(taskkill, ["/pid", String(leader), "/t", "/f"], { windowsHide: true }, done));
    return;
  }
  signalGroup(leader, "SIGTERM");
  // The dead count as members until the system collects them, which in a container may be never.
  for (let waited = 0; waited < (isSilent() ? SILENT_GRACE_MS : TERM_GRACE_MS); waited += POLL_MS) {
    await sleep(POLL_MS);
    if (!signalGroup(leader, 0)) return;
  }
  signalGroup(leader, "SIGKILL");
}

/** Passes output on. The function it gives waits for the last of it: a server left running holds the pipes for ever. */
function forwardOutput(
  child: ChildProcess,
  onData: (chunk: Buffer) => void,
  onErrorData = onData,
): () => Promise<void> {
  const streams = [child.stdout, child.stderr].filter((stream) => stream !== null);
  let heard = false;
  function listen(this: unknown, chunk: Buffer) {
    heard = true;
    (this === child.stderr ? onErrorData : onData)(chunk);
  }
  for (const stream of streams) stream.on("data", listen);
  const closed = new Promise<true>((resolve) => child.once("close", () => resolve(true)));
  return async () => {
    for (let waits = 0; waits < MAX_QUIET_WAITS; waits++) {
      heard = false;
      if (await Promise.race([closed, sleep(QUIET_MS, false)])) return;
      // On a busy event loop the timer fires before what is waiting in the pipes is read.
      await setImmediate();
      if (!heard) break;
    }
    // They stay open and flowing, or that server would die at its next line of output.
    for (const stream of streams) {
      stream.off("data", listen).resume();
      if ("unref" in stream && typeof stream.unref === "function") stream.unref();
    }
  };
}

interface ShellOptions extends ExecOptions {
  readonly input?: string;
  /** Keeps the error output apart from the rest. */
  onErrorData?(chunk: Buffer): void;
  /** Gets the means to end what the command started with "&" and left writing to its output. */
  readonly onLeftBehind?: ((end: () => Promise<void>) => void) | undefined;
}

/** `args` end with the command. */
export async function runShell(
  shell: string,
  args: readonly string[],
  folder: string,
  { onData, onErrorData, onLeftBehind, input, signal, timeout, env }: ShellOptions,
): Promise<{ exitCode: number | null }> {
  if (!(await exists(folder))) throw new Error("The working folder no longer exists.");
  if (signal.aborted) throw new Error("aborted");
  const needsPipe = process.platform === "linux" && basename(shell) === "bash";
  const child = spawn(shell, needsPipe ? ["-c", onErrorData ? THROUGH_PIPES : THROUGH_PIPE, shell, ...args] : args, {
    cwd: folder,
    env: { ...process.env, ...env },
    stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
    detached: process.platform !== "win32",
    windowsHide: true,
  });
  if (child.pid !== undefined) child.once("close", endWithThisProcess(-child.pid));
  // A command need not read its input.
  child.stdin?.on("error", () => {}).end(input);
  const lastOutput = forwardOutput(child, onData, onErrorData);
  let timer: NodeJS.Timeout | undefined;
  let abort = () => {};
  const end = await new Promise<{ exitCode: number | null } | string>((resolve) => {
    child.once("exit", (exitCode) => resolve({ exitCode }));
    child.on("error", (error) => resolve(`The shell could not start: ${errorMessage(error)}`));
    abort = () => resolve("aborted");
    signal.addEventListener("abort", abort);
    if (timeout) timer = setTimeout(resolve, Math.min(timeout * 1000, MAX_TIMER_MS), `timeout:${timeout}`);
  });
  clearTimeout(timer);
  signal.removeEventListener("abort", abort);
  const isSilent = () => child.stdout?.closed ?? true;
  const endAll = async () => (child.pid === undefined ? undefined : endGroup(child.pid, isSilent));
  if (typeof end === "string") await endAll();
  await lastOutput();
  if (typeof end === "string") throw new Error(end);
  // Once the output is closed, and on Windows once the shell has ended, its id may be a stranger's.
  if (!isSilent() && process.platform !== "win32") onLeftBehind?.(async () => (isSilent() ? undefined : endAll()));
  return end;
}

/** The model's words for a failure of `exec`. */
export function execFailureText(error: unknown): string {
  const message = errorMessage(error);
  return message === "aborted"
    ? "Command aborted"
    : message.replace(/^timeout:(.*)$/, "Command timed out after $1 seconds");
}
