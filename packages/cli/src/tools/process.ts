// Runs a command of the model in a shell, and ends it with everything it started.
import { once } from "node:events";
import { basename } from "node:path";
import { Readable } from "node:stream";
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { errorMessage, MAX_TIMER_MS, type Program, startProgram, within } from "@tolvan-ai/base";
import { exists } from "./files";

const QUIET_MS = 500;
const MAX_QUIET_WAITS = 4;
const LATEST_START_MS = 5_000;

// Node gives a child sockets, which Linux cannot open again as /dev/stdout or /dev/stderr, as many scripts do. This
// puts one real pipe in between, which also keeps the order of output and errors. Descriptor 3 closes with the start of
// every "cat".
const THROUGH_PIPE = `exec > >(trap '' TERM; exec cat 3>&-) 2>&1 3>&-; "$0" "$@"; exit $?`;
const THROUGH_PIPES = `exec < <(exec cat 3>&-) > >(exec cat 3>&-) 2> >(exec cat >&2 3>&-) 3>&-; "$0" "$@"; exit $?`;

interface ExecOptions {
  onData(chunk: Buffer): void;
  readonly signal: AbortSignal;
  /** In seconds. */
  readonly timeout?: number | undefined;
  /** Added to the environment. */
  readonly env: Readonly<Record<string, string>>;
  /** Gets the means to end what the command started with "&" and left running, and maybe to tell whether it still runs. */
  readonly onLeftBehind?: ((end: () => Promise<void>, runs?: () => boolean) => void) | undefined;
}

export interface BashOperations {
  /** Fails with "timeout:<seconds>" or "aborted". */
  exec(command: string, folder: string, options: ExecOptions): Promise<{ exitCode: number | null }>;
}

/** Passes output on. The function it gives waits for the last of it: a server left running holds the pipes for ever. */
function forwardOutput(
  child: Program["child"],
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
  const starting = child.stdio[3];
  const started = starting instanceof Readable && once(starting.resume(), "close").catch(() => {});
  return async () => {
    // On a busy machine the "cat" in between may start only after the command has ended.
    await within(LATEST_START_MS, Promise.race([started, closed]));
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
}

/** Runs a command in a shell. `args` end with the command. */
export async function runShell(
  shell: string,
  args: readonly string[],
  folder: string,
  { onData, onErrorData, onLeftBehind, input, signal, timeout, env }: ShellOptions,
): Promise<{ exitCode: number | null }> {
  if (!(await exists(folder))) throw new Error("The working folder no longer exists.");
  if (signal.aborted) throw new Error("aborted");
  const needsPipe = process.platform === "linux" && basename(shell) === "bash";
  const words = needsPipe ? ["-c", onErrorData ? THROUGH_PIPES : THROUGH_PIPE, shell, ...args] : args;
  const { child, ...group } = startProgram(shell, words, {
    cwd: folder,
    env: { ...process.env, ...env },
    stdio: [input === undefined ? "ignore" : "pipe", "pipe", "pipe", ...(needsPipe ? ["pipe" as const] : [])],
  });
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
  if (typeof end === "string") await group.end();
  await lastOutput();
  if (typeof end === "string") throw new Error(end);
  if (group.hasMembers()) onLeftBehind?.(group.end, group.hasMembers);
  return end;
}

/** The model's words for a failure of `exec`. */
export function execFailureText(error: unknown): string {
  const message = errorMessage(error);
  return message === "aborted"
    ? "Command aborted"
    : message.replace(/^timeout:(.*)$/, "Command timed out after $1 seconds");
}
