// Another computer, as everything that works there sees it: commands, terminals and files. All paths are POSIX paths.
import { UserError } from "@tolvan-ai/base";
import type { EntryKind } from "../../shared/servers";
import type { TerminalProcess } from "../terminal/terminal-service";

export const MAX_PATH_LENGTH = 4_096;
const COLLECT_TIMEOUT_MS = 60_000;
const MAX_COLLECTED_BYTES = 128 * 1024 * 1024;

export interface MachineFacts {
  /** As `uname -s` names it, in lower case. */
  readonly os: string;
  /** The program of the account's login shell. */
  readonly shell: string;
  readonly pathStyle: "posix";
  readonly home: string;
}

/** The names are fixed by the calling code; the values may hold anything. */
export type Variables = Readonly<Record<string, string>>;

export interface RunOptions {
  readonly cwd: string;
  readonly env?: Variables;
  readonly stdin?: string | Uint8Array | undefined;
  readonly onData?: (chunk: Buffer, stream: "stdout" | "stderr") => void;
  /** Ends the command with all that it started. */
  readonly signal?: AbortSignal | undefined;
  /** Aborts it likewise. Counts once the connection is up, since the user may be typing a passphrase until then. */
  readonly timeoutMs?: number | undefined;
  /**
   * Gets the means to hang up on what the command has left running, as closing a terminal would: "nohup" outlives it.
   * With this the command outlives a lost connection, and the machine hangs up by itself when none follows for hours.
   * `runs` says what was last known, and has the machine asked again.
   */
  readonly onLeftBehind?: ((hangUp: () => Promise<void>, runs: () => boolean) => void) | undefined;
}

export type CommandEnd =
  | { readonly kind: "exit"; readonly code: number }
  | { readonly kind: "signal"; readonly signal: string }
  | { readonly kind: "aborted" }
  /** `leftRunning` is the process group of a command that outlives the connection. */
  | { readonly kind: "disconnected"; readonly reason: string; readonly leftRunning?: number };

export interface MachineStat {
  readonly kind: EntryKind;
  readonly size: number;
  readonly mtimeMs: number;
  readonly mode: number;
}

export interface MachineEntry extends MachineStat {
  readonly name: string;
}

export interface ShellOptions {
  readonly cwd: string;
  readonly cols: number;
  readonly rows: number;
  readonly env?: Variables;
  /** What the terminal prints when the connection is lost, by the reason. English unless given. */
  readonly farewell?: (reason: unknown) => string;
}

export type MachineTerminal = Required<TerminalProcess>;

/** Every operation connects on demand, and fails with `Disconnected` when that fails or the connection drops. */
export interface Machine {
  readonly kind: "ssh";
  /** For what may wait for the next connection, but must not make it. */
  isConnected(): boolean;
  facts(): Promise<MachineFacts>;
  /** Runs a line of POSIX `sh`. Fails only when it could not be started. */
  run(command: string, options: RunOptions): Promise<CommandEnd>;
  shell(options: ShellOptions): Promise<MachineTerminal>;
  readFile(path: string, maxBytes: number): Promise<Buffer>;
  /** Replaces the file whole; the mode is for a new one. A link at the path is replaced too, not followed. */
  writeFile(path: string, data: string | Uint8Array, mode?: number): Promise<void>;
  /** Of the path itself, also when it is a link. Undefined when nothing is there. */
  stat(path: string): Promise<MachineStat | undefined>;
  list(path: string): Promise<MachineEntry[]>;
  /** With its missing parents. */
  mkdir(path: string): Promise<void>;
  remove(path: string, recursive: boolean): Promise<void>;
  rename(from: string, to: string): Promise<void>;
  realPath(path: string): Promise<string>;
  home(): Promise<string>;
  hasCommand(name: string): Promise<boolean>;
  close(): void;
}

export class Disconnected extends UserError {}

/** The server took a command and never began it. */
export class NotRun extends UserError {}

export class NotFound extends UserError {
  constructor(path: string) {
    super({ key: "failure.noFolder", values: { folder: path } });
  }
}

export class FileTooLarge extends Error {
  constructor(
    path: string,
    readonly size: number,
  ) {
    super(`${path} is ${size} bytes, more than can be read here.`);
  }
}

/** The work's value, or undefined when it finds nothing at its path. */
export async function unlessMissing<Value>(work: Promise<Value>): Promise<Value | undefined> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof NotFound) return undefined;
    throw error;
  }
}

/** Where a path leads and what lies there, every link followed. Undefined also for a link to nothing. */
export async function follow(machine: Machine, path: string): Promise<(MachineStat & { path: string }) | undefined> {
  const found = await machine.stat(path);
  if (found?.kind !== "symlink") return found && { ...found, path };
  const target = await unlessMissing(machine.realPath(path));
  if (target === undefined) return undefined;
  // Only once: a server could name another link every time.
  const reached = await machine.stat(target);
  return reached && { ...reached, path: target };
}

export function connectionLost(name: string): Error {
  return new UserError({ key: "ssh.lost", values: { name } });
}

/** Runs work for the model or for git, who are told of a lost connection in one sentence, whatever its reason. */
export async function remoteCall<Value>(name: string, work: () => Promise<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    throw error instanceof Disconnected ? connectionLost(name) : error;
  }
}

/** The text as one word of POSIX `sh`. */
export function shellQuote(text: string): string {
  if (text.includes("\0")) throw new Error("A command or a path cannot hold a NUL character.");
  return `'${text.replaceAll("'", "'\\''")}'`;
}

/**
 * Runs a command and collects its output; one that runs or prints without end is aborted. A connection that drops meanwhile
 * fails it with `Disconnected`.
 */
export async function runCollected(machine: Machine, command: string, options: Omit<RunOptions, "onData" | "signal">) {
  const chunks: Record<"stdout" | "stderr", Buffer[]> = { stdout: [], stderr: [] };
  const full = new AbortController();
  let bytes = 0;
  const end = await machine.run(command, {
    ...options,
    signal: full.signal,
    timeoutMs: options.timeoutMs ?? COLLECT_TIMEOUT_MS,
    onData(chunk, stream) {
      bytes += chunk.length;
      if (bytes > MAX_COLLECTED_BYTES) full.abort();
      else chunks[stream].push(chunk);
    },
  });
  if (end.kind === "disconnected") throw new Disconnected(end.reason);
  if (full.signal.aborted)
    return { end, stdout: Buffer.alloc(0), stderr: Buffer.from("The output is too long to be read.") };
  if (end.kind === "aborted") chunks.stderr.push(Buffer.from("\nThe command did not end in time."));
  return { end, stdout: Buffer.concat(chunks.stdout), stderr: Buffer.concat(chunks.stderr) };
}

export function succeeded(end: CommandEnd): boolean {
  return end.kind === "exit" && end.code === 0;
}

export function describeEnd(end: CommandEnd): string {
  return end.kind === "exit" ? `exit code ${end.code}` : end.kind;
}

/** The output of a command that must succeed. */
export async function runChecked(machine: Machine, command: string, cwd: string): Promise<string> {
  const { end, stdout, stderr } = await runCollected(machine, command, { cwd });
  if (succeeded(end)) return stdout.toString();
  throw new Error(stderr.toString().trim() || `The command failed (${describeEnd(end)}).`);
}
