// Starts a program: never through a shell, and with no descriptor but those it is given.
import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { resolve } from "node:path";
import { coveringDescriptors, type Stdio } from "./descriptors";
import { findProgram } from "./find";
import { adoptGroup, NO_GROUP, type ProcessGroup } from "./groups";
import { whileStarting } from "./orphans";

export interface StartOptions {
  readonly cwd?: string | undefined;
  /** The whole environment; ours when left out. */
  readonly env?: NodeJS.ProcessEnv | undefined;
  /** For Windows' command interpreter: the arguments are quoted already. */
  readonly verbatim?: boolean;
}

export interface Program extends ProcessGroup {
  /** Emits "error" when the program cannot start, which must be listened for. */
  readonly child: ChildProcess;
}

export interface PipedProgram extends Program {
  readonly child: ChildProcessWithoutNullStreams;
}

interface Command {
  readonly file: string;
  readonly args: readonly string[];
  /** For Windows: the arguments are quoted already. */
  readonly verbatim: boolean;
}

export function commandInterpreter(): string {
  return process.env["ComSpec"] ?? "cmd.exe";
}

/** The line on which Windows' command interpreter runs a batch file, with nothing in it read as a command. */
function batchLine(file: string, args: readonly string[]): string {
  if (args.some((arg) => /[\r\n]/.test(arg))) throw new Error(`${file} cannot be given a line break.`);
  const quoted = args.map((arg) => `"${arg.replace(/(?<!\\)(\\+)(?="|$)/g, "$1$1").replaceAll('"', '""')}"`);
  return `"${[file, ...quoted].map((word) => word.replace(/[()[\]%!^"`<>&|;, *?]/g, "^$&")).join(" ")}"`;
}

/** Windows would look for a bare name in the working folder first, where a project could keep such a program. */
export function commandFor(name: string, args: readonly string[], options: StartOptions): Command {
  const { cwd = ".", env, verbatim = false } = options;
  if (process.platform !== "win32") return { file: name, args, verbatim };
  const file = findProgram(/[\\/]/.test(name) ? resolve(cwd, name) : name, { env: { ...process.env, ...env } });
  if (!file) throw Object.assign(new Error(`The program ${name} was not found.`), { code: "ENOENT" });
  if (!/\.(cmd|bat)$/i.test(file)) return { file, args, verbatim };
  return { file: commandInterpreter(), args: ["/d", "/s", "/c", batchLine(file, args)], verbatim: true };
}

/**
 * Starts a program in a process group of its own, which ends when this process quits or is killed. Without `stdio` it
 * has three pipes. Throws for what the system refuses at once, such as a NUL in an argument.
 */
export function startProgram(file: string, args: readonly string[], options?: StartOptions): PipedProgram;
export function startProgram(file: string, args: readonly string[], options: StartOptions & { stdio: Stdio }): Program;
export function startProgram(
  file: string,
  args: readonly string[],
  options: StartOptions & { stdio?: Stdio } = {},
): Program {
  const { cwd, env, stdio = ["pipe", "pipe", "pipe"] } = options;
  const command = commandFor(file, args, options);
  return whileStarting((variables) => {
    const child = spawn(command.file, command.args, {
      cwd,
      env: { ...(env ?? process.env), ...variables },
      stdio: coveringDescriptors(stdio),
      // On Windows it is the programs that are not detached that end with this process.
      detached: process.platform !== "win32",
      // This would hide the first window of a program that has windows, too; those are given no output.
      windowsHide: stdio[1] === "pipe",
      windowsVerbatimArguments: command.verbatim,
    });
    const group = child.pid === undefined ? NO_GROUP : adoptGroup(child.pid, (exited) => child.once("exit", exited));
    return { child, ...group };
  });
}

interface IndependentOptions extends StartOptions {
  readonly stderr?: Stdio[number];
}

/** Starts a program that is meant to outlive this process, such as the user's editor. Nothing here ever ends it. */
export function startIndependentProgram(
  file: string,
  args: readonly string[],
  options: IndependentOptions = {},
): ChildProcess {
  const { cwd, env, stderr = "ignore" } = options;
  const command = commandFor(file, args, options);
  const child = spawn(command.file, command.args, {
    cwd,
    env,
    stdio: coveringDescriptors(["ignore", "ignore", stderr]),
    detached: true,
    windowsHide: command.verbatim,
    windowsVerbatimArguments: command.verbatim,
  });
  child.unref();
  return child;
}
