// Terminal tabs on a machine. A tab opens at once, whether or not the connection is up.
import { sentencesOf } from "@tolvan-ai/base";
import { inWords, type Translate } from "../../shared/strings";
import type { TerminalProcess, TerminalSpawner } from "../terminal/terminal-service";
import type { Machine, MachineTerminal } from "./machine";

/** Stands in front of a terminal that is still opening, and keeps what is typed meanwhile. */
function deferredPty(opening: Promise<MachineTerminal>, t: Translate): TerminalProcess {
  const dataListeners: ((data: string) => void)[] = [];
  const exitListeners: ((exit: { exitCode: number }) => void)[] = [];
  let terminal: MachineTerminal | undefined;
  // Gathers every write made before the shell is there: "l", then "s\r", goes out as one write of
  // "ls\r".
  let typed = "";
  // Only the latest size counts: 80 by 24 and then 120 by 40 before the opening lead to a single
  // resize to 120 by 40.
  let size: [cols: number, rows: number] | undefined;
  let killed = false;

  function print(data: string): void {
    for (const listener of dataListeners) listener(data);
  }

  function exit(end: { exitCode: number }): void {
    for (const listener of exitListeners) listener(end);
  }

  function opened(open: MachineTerminal): void {
    // The tab was closed while the shell was still opening, so nobody else holds this shell and it
    // has to be ended here.
    if (killed) {
      open.kill();
      return;
    }
    terminal = open;
    // Listeners come first, so that the answer to the typed text is heard; the size goes ahead of
    // that text, so that its commands start at the right width.
    open.onData(print);
    open.onExit(exit);
    if (size) open.resize(...size);
    if (typed !== "") open.write(typed);
    typed = "";
  }

  // A failed opening looks like a shell that printed its error and ended with code 1. The text
  // must precede the exit.
  opening.then(opened, (error: unknown) => {
    if (killed) return;
    print(`${inWords(sentencesOf(error), t)}\r\n`);
    exit({ exitCode: 1 });
  });

  return {
    onData: (listener) => void dataListeners.push(listener),
    onExit: (listener) => void exitListeners.push(listener),
    write(data) {
      if (terminal) terminal.write(data);
      else typed += data;
    },
    resize(cols, rows) {
      size = [cols, rows];
      terminal?.resize(cols, rows);
    },
    pause: () => terminal?.pause(),
    resume: () => terminal?.resume(),
    runsProgram: async () => terminal?.runsProgram() ?? false,
    kill() {
      killed = true;
      terminal?.kill();
    },
  };
}

/** The variables of this computer never reach the machine. */
export function remoteSpawn(machine: Machine, t: Translate): TerminalSpawner {
  return ({ args }, { cwd, cols, rows }) => {
    if (args.length > 0) throw new Error("A terminal tab of a remote session runs its shell only.");
    const farewell = (reason: unknown) => inWords(sentencesOf(reason), t);
    // The promise is passed on without waiting, which lets the tab exist before the machine
    // answers.
    return deferredPty(machine.shell({ cwd, cols, rows, env: { COLORTERM: "truecolor" }, farewell }), t);
  };
}
