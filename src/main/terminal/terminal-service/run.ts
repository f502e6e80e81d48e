// Types one command into a shell tab as a user would, and reads off the screen when it is over and what it printed.
import { type RowMark, type TerminalScreen, withoutBlankEnd } from "../terminal-screen";
import type { ShellTab } from "./shell-tab";

const SETTLE_MS = 150;
const ECHO_CHARS = 16;
const RESULT_CHARS = 20_000;
const RESULT_LINES = 200;
/** It names the folder, and PowerShell gives no other sign that it takes a command. */
const POWERSHELL_PROMPT = /^PS .*>$/;

export type TerminalRunEnd =
  | { readonly kind: "prompt" }
  | { readonly kind: "exited"; readonly code: number }
  | { readonly kind: "timeout"; readonly seconds: number }
  | { readonly kind: "stopped" };

export interface TerminalRunResult {
  /** The tab's name. */
  readonly tab: string;
  readonly end: TerminalRunEnd;
  readonly output: string;
}

interface RunOptions {
  readonly timeoutMs: number;
  readonly signal: AbortSignal | undefined;
  readonly onOutput: ((output: string) => void) | undefined;
}

export function clip(lines: readonly string[]): string {
  return lines.slice(-RESULT_LINES).join("\n").slice(-RESULT_CHARS);
}

/** Takes the upper lines of a prompt of several lines off the end. */
function dropPrompt(lines: readonly string[], promptLines: readonly string[]): readonly string[] {
  let count = 0;
  while (count < Math.min(lines.length, promptLines.length) && lines.at(-1 - count) === promptLines.at(-1 - count)) {
    count++;
  }
  return lines.slice(0, lines.length - count);
}

/** Where a command stands on the screen. Made just before it is typed. */
class CommandOnScreen {
  private readonly start: RowMark;
  private readonly textAtStart: string;
  private readonly echo: string;

  constructor(
    private readonly screen: TerminalScreen,
    command: string,
  ) {
    this.start = screen.markCursorRow();
    this.textAtStart = screen.row(screen.cursorRow()).trimEnd();
    this.echo = command.slice(0, ECHO_CHARS);
  }

  /** The row on which the shell echoed the command, and the prompt before it. */
  findEcho(): { readonly row: number; readonly prompt: string } | null {
    const start = this.start.row();
    if (start === null) return null;
    for (let row = start; row <= this.screen.cursorRow(); row++) {
      const text = this.screen.row(row);
      // The prompt may itself hold a short command ("ls" in "~/tools $"), and a long prompt wraps the echo.
      const from = text.startsWith(this.textAtStart) ? this.textAtStart.length : 0;
      const at = (text + this.screen.row(row + 1)).indexOf(this.echo, from);
      if (at !== -1 && at <= text.length) return { row, prompt: text.slice(0, at).trimEnd() };
    }
    return null;
  }

  promptIsBack(): boolean {
    const cursor = this.screen.cursorRow();
    // A command that cleared the screen or filled the scrollback has taken its own echo away.
    const echo = this.start.row() === null ? { row: -1, prompt: this.textAtStart } : this.findEcho();
    if (echo === null || cursor <= echo.row || echo.prompt === "") return false;
    const text = this.screen.row(cursor).trimEnd();
    return text === echo.prompt || [text, echo.prompt].every((prompt) => POWERSHELL_PROMPT.test(prompt));
  }

  /** The shell has yet to take the line. */
  isBeingTyped(): boolean {
    return this.findEcho()?.row === this.screen.cursorRow();
  }

  /** The lines after the command, up to the cursor's row. */
  output({ withCursorRow }: { withCursorRow: boolean }): string[] {
    const end = this.screen.cursorRow() + (withCursorRow ? 1 : 0);
    const first = this.findEcho()?.row ?? this.start.row();
    return first === null ? this.screen.lines(0, end) : this.screen.lines(first, end).slice(1);
  }

  dispose(): void {
    this.start.dispose();
  }
}

/** The screen with all output so far on it. */
async function settle(tab: ShellTab): Promise<void> {
  await tab.screen.settled();
  if (tab.closed) throw new Error(`The terminal tab ${tab.view.name} was closed.`);
}

function waitForEnd(tab: ShellTab, command: CommandOnScreen, options: RunOptions): Promise<TerminalRunEnd> {
  return new Promise((resolve) => {
    let quiet: NodeJS.Timeout | undefined;
    const finish = (end: TerminalRunEnd) => {
      clearTimeout(quiet);
      clearTimeout(timeout);
      tab.listeners.delete(onChunk);
      options.signal?.removeEventListener("abort", onStop);
      resolve(end);
    };
    const look = async () => {
      if (!tab.listeners.has(onChunk)) return;
      options.onOutput?.(clip(command.output({ withCursorRow: true })));
      if (tab.view.status.kind === "exited") finish(tab.view.status);
      else if (command.promptIsBack()) finish({ kind: "prompt" });
      // A prompt may name the folder or the time, and a program's question is no prompt.
      else if (!command.isBeingTyped() && (await tab.takesCommand())) finish({ kind: "prompt" });
    };
    const onChunk = () => {
      clearTimeout(quiet);
      if (tab.closed) onStop();
      else quiet = setTimeout(() => void tab.screen.settled().then(look), SETTLE_MS);
    };
    const onStop = () => finish({ kind: "stopped" });
    const seconds = Math.round(options.timeoutMs / 1_000);
    const timeout = setTimeout(() => finish({ kind: "timeout", seconds }), options.timeoutMs);
    tab.listeners.add(onChunk);
    options.signal?.addEventListener("abort", onStop);
  });
}

export async function runCommand(tab: ShellTab, commandLine: string, options: RunOptions): Promise<TerminalRunResult> {
  const text = commandLine.trim();
  if (/[\r\n]/.test(text)) throw new Error("terminal_run takes one command line; join commands with && or ; instead.");
  // Typed, they are keys: one erases the line, another completes a word, and what runs is not what was approved.
  if (/\p{Cc}/u.test(text)) throw new Error("terminal_run cannot type tabs or other control characters.");
  await tab.whenQuiet();
  await settle(tab);
  if (options.signal?.aborted) throw new Error("The run was stopped before the command was typed.");
  const { name, status } = tab.view;
  if (status.kind === "exited") return { tab: name, end: status, output: "" };
  if (tab.screen.isAlternate()) {
    throw new Error(`A full-screen program runs in ${name} and would take the command for keys. Use another tab.`);
  }
  if (tab.hasOpenLine) {
    throw new Error(`The user has begun a line in ${name}, which the command would become a part of. Use another tab.`);
  }

  const fresh = !tab.typed;
  const command = new CommandOnScreen(tab.screen, text);
  try {
    tab.write(`${text}\r`);
    const end = await waitForEnd(tab, command, options);
    await settle(tab);
    const echo = command.findEcho();
    if (fresh && echo) tab.promptLines ??= tab.screen.lines(0, echo.row);
    const lines = command.output({ withCursorRow: end.kind !== "prompt" });
    const own = end.kind === "prompt" ? dropPrompt(lines, tab.promptLines ?? []) : lines;
    return { tab: name, end, output: clip(withoutBlankEnd(own)) };
  } finally {
    command.dispose();
  }
}
