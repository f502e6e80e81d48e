// Programs on pseudo-terminals of this computer.

import { existsSync, readSync, writeSync } from "node:fs";
import { createRequire } from "node:module";
import { Socket } from "node:net";
import type * as NodePty from "@lydell/node-pty";
import { adoptGroup, errorCode, keepFromPrograms, programOutput, UserError, withoutDescriptors } from "@tolvan-ai/base";
import type { ShellEntry } from "../terminal-shells";

/** A pseudo-terminal gives a flood in pieces of 4 KB; what follows a piece within this time travels as one. */
const GATHER_MS = 8;
/** When a terminal that took no more is offered the rest. */
const FULL_MS = 10;
/** In reads of 4 KB: more than a system holds for a terminal. */
const MOST_UNREAD = 50;
/** How long a program has to end on the hang-up signal before it is killed outright. */
const HANG_UP_GRACE_MS = 2_000;
/** Of the terminal in which the app was started. On a Mac, zsh would go on with that one's session. */
const OTHER_TERMINALS = ["TERM_PROGRAM", "TERM_PROGRAM_VERSION", "TERM_SESSION_ID"];

export interface TerminalProcess {
  onData(listener: (data: string) => void): void;
  onExit(listener: (exit: { readonly exitCode: number }) => void): void;
  write(data: string): void;
  resize(cols: number, rows: number): void;
  kill(): void;
  /** Holds the output back, where the spawner can, while the screen catches up. */
  pause?(): void;
  resume?(): void;
  /** Whether a program that the shell started has the keyboard or is suspended, where the spawner can tell. */
  runsProgram?(): Promise<boolean>;
}

export interface SpawnOptions {
  readonly cwd: string;
  readonly cols: number;
  readonly rows: number;
  readonly env: NodeJS.ProcessEnv;
}

export type TerminalSpawner = (shell: ShellEntry, options: SpawnOptions) => TerminalProcess;

export function spawnPty(shell: ShellEntry, options: SpawnOptions): TerminalProcess {
  const folder = options.cwd;
  if (!existsSync(folder)) throw new UserError({ key: "recovery.folderGone", values: { folder } });
  // Loaded with the first tab; tabs open without waiting, so this cannot be an `import()`.
  const { spawn }: typeof NodePty = createRequire(import.meta.url)("@lydell/node-pty");
  const env = Object.fromEntries(Object.entries(options.env).filter(([name]) => !OTHER_TERMINALS.includes(name)));
  const pty = spawn(...withoutDescriptors(shell.file, shell.args, env), { ...options, env, name: "xterm-256color" });
  if ("fd" in pty && typeof pty.fd === "number") keepFromPrograms(pty.fd);
  const group = adoptGroup(pty.pid, (exited) => pty.onExit(exited));
  const listeners: ((data: string) => void)[] = [];
  const output = gatherer((data) => {
    for (const listener of listeners) listener(data);
  });
  pty.onData(output.add);
  onUnreadOutput(pty, output.add);
  pty.onExit(output.flush);
  return {
    onData: (listener) => void listeners.push(listener),
    // A program that a signal ended has exit code 0 here; shells call that 128 plus the signal.
    onExit: (listener) =>
      void pty.onExit(({ exitCode, signal }) => listener({ exitCode: signal ? 128 + signal : exitCode })),
    write: writerTo(pty),
    resize: (cols, rows) => pty.resize(cols, rows),
    pause: () => pty.pause(),
    resume: () => pty.resume(),
    runsProgram: () => runsProgram(pty.pid),
    kill() {
      pty.kill();
      if (process.platform !== "win32") setTimeout(() => void group.end(0), HANG_UP_GRACE_MS).unref();
    },
  };
}

async function runsProgram(shell: number): Promise<boolean> {
  if (process.platform === "win32") return false;
  const columns = ["pid=", "pgid=", "tty=", "stat="].flatMap((column) => ["-o", column]);
  const rows = (await programOutput("ps", ["-A", ...columns])).split("\n").map((row) => row.trim().split(/\s+/));
  const terminal = rows.find(([id]) => id === String(shell))?.[2];
  // In a process's state "+" stands for the keyboard, and "T" for one that was suspended.
  return rows.some(
    ([, group, place, state = ""]) => place === terminal && group !== String(shell) && /^T|\+/.test(state),
  );
}

/**
 * Types text without waiting for the program to read it. Node itself would try again and again until the terminal has
 * taken all: a long paste would stop this process, and for good where the program waits until its output is read.
 */
function writerTo(pty: NodePty.IPty): (text: string) => void {
  const plainly = (text: string) => pty.write(text);
  if (process.platform === "win32" || !("fd" in pty && "_socket" in pty)) return plainly;
  const { fd, _socket: socket } = pty;
  if (typeof fd !== "number" || !(socket instanceof Socket)) return plainly;
  let waiting: Buffer = Buffer.alloc(0);
  let retry: NodeJS.Timeout | undefined;
  const send = () => {
    retry = undefined;
    try {
      // Once the socket is destroyed, the number may be another file's.
      while (waiting.length > 0 && !socket.destroyed) waiting = waiting.subarray(writeSync(fd, waiting));
    } catch (error) {
      if (errorCode(error) === "EAGAIN") retry = setTimeout(send, FULL_MS).unref();
      // The terminal has closed, which its exit will tell.
      else waiting = Buffer.alloc(0);
    }
  };
  return (text) => {
    waiting = Buffer.concat([waiting, Buffer.from(text)]);
    if (!retry) send();
  };
}

/** Passes the first text on at once, so that typing feels direct, and what follows closely in batches. */
function gatherer(deliver: (text: string) => void): { add(text: string): void; flush(): void } {
  let held = "";
  let timer: NodeJS.Timeout | undefined;
  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (held === "") return;
    const text = held;
    held = "";
    timer = setTimeout(flush, GATHER_MS).unref();
    deliver(text);
  }
  function add(text: string): void {
    held += text;
    if (!timer) flush();
  }
  return { add, flush };
}

/**
 * When a program prints much and exits, its last kilobytes are often the very lines that say why it stopped. Node may take
 * the hang-up for their end, and the library waits only 200 ms for a screen that is behind. They are read before the
 * terminal closes.
 */
function onUnreadOutput(pty: NodePty.IPty, listener: (text: string) => void): void {
  if (!("fd" in pty && "_socket" in pty)) return;
  const { fd, _socket: socket } = pty;
  if (typeof fd !== "number" || !(socket instanceof Socket)) return;
  const { destroy } = socket;
  socket.destroy = (error) => {
    if (!socket.destroyed) {
      socket.read(); // what it holds itself goes to its own listeners
      listener(readRest(fd));
    }
    return destroy.call(socket, error);
  };
}

function readRest(fd: number): string {
  const rest: Buffer[] = [];
  const space = Buffer.allocUnsafe(4_096);
  try {
    // A program in the background may print on without end.
    for (let length = 1; length > 0 && rest.length < MOST_UNREAD; ) {
      length = readSync(fd, space);
      rest.push(Buffer.from(space.subarray(0, length)));
    }
  } catch {
    // A pseudo-terminal reports its true end as an error.
  }
  return Buffer.concat(rest).toString();
}
