// One shell tab: its process, its screen and the output kept for windows that open it later.
import { isReport } from "../../../shared/terminal-emulator";
import type { ShellTabView, TerminalOutputEvent } from "../../../shared/terminals";
import { TerminalScreen } from "../terminal-screen";
import { startedOutput } from "../terminal-shells";
import { OutputFeed } from "./output-feed";
import type { TerminalProcess } from "./pty";

export const COLS = 100;
export const ROWS = 30;
const STOP_GRACE_MS = 3_000;
const READY_QUIET_MS = 300;
const READY_MAX_MS = 15_000;
/** The process waits while more characters than this are not on the screen yet. */
const MAX_UNPARSED_CHARS = 1_048_576;
/** What a terminal says by itself within a second. All its colours take 7 KB; a file that is shown may ask for megabytes. */
const MAX_REPORTED_CHARS = 16_384;
/** How bash, PowerShell, cmd and zsh ask for the rest of a line: after an open quote, say, or a last "&&". */
const CONTINUATION_PROMPT =
  /^(?:>>?|More\?|(?:\w+ )*(?:[bd]?quote|cmd(?:and|or|subst)|pipe|heredocd?|subsh|cursh|for|while|if|then|else|case)>)$/;

interface ShellTabOptions {
  readonly exitNote: (code: number) => string;
  readonly onOutput: (event: TerminalOutputEvent) => void;
  readonly onExit: () => void;
}

export class ShellTab {
  readonly screen = new TerminalScreen(COLS, ROWS);
  /** Called after every chunk of output, and when the tab closes. */
  readonly listeners = new Set<() => void>();
  typed = false;
  closed = false;
  /** The upper lines of a prompt of several lines, learnt when the agent types the tab's first command. */
  promptLines: readonly string[] | null = null;
  private lastKeys = "\r";
  /** What stood at the cursor before the first key. A user's own prompt may look like one for the rest of a line. */
  private firstPrompt: string | undefined;
  private readonly feed: OutputFeed;
  private silent = true;
  private printed = false;
  private unparsed = 0;
  private reported = { second: 0, chars: 0 };
  private stopTimer: NodeJS.Timeout | undefined;
  private readonly exitWaiters: ((code: number | null) => void)[] = [];

  constructor(
    public view: ShellTabView,
    private readonly pty: TerminalProcess,
    private readonly options: ShellTabOptions,
  ) {
    this.feed = new OutputFeed(this.screen, {
      onOutput: (event) => {
        if (!this.closed) options.onOutput(event);
      },
      answer: (data) => {
        if (this.running) this.report(data);
      },
    });
    pty.onData((data) => this.received(data));
    pty.onExit(({ exitCode }) => this.exited(exitCode));
  }

  get output(): string {
    return this.feed.start();
  }

  /** Keys were typed since the last Ctrl-C, or the last Enter that ended a command. The screen must have settled. */
  get hasOpenLine(): boolean {
    if (this.firstPrompt === undefined || this.lastKeys.endsWith("\x03")) return false;
    const { prompt } = this;
    return !/(?<!\\)[\r\n]$/.test(this.lastKeys) || (prompt !== this.firstPrompt && CONTINUATION_PROMPT.test(prompt));
  }

  private get prompt(): string {
    return this.screen.row(this.screen.cursorRow()).trimEnd();
  }

  private get running(): boolean {
    return this.view.status.kind === "running" && !this.closed;
  }

  write(data: string): void {
    if (!this.running) return;
    this.typed = true;
    this.feed.typed();
    if (isReport(data)) {
      this.report(data);
      return;
    }
    this.firstPrompt ??= this.prompt;
    this.lastKeys = (this.lastKeys + data).slice(-2);
    this.pty.write(data);
  }

  resize(cols: number, rows: number): void {
    if (!this.running) return;
    this.pty.resize(cols, rows);
    this.screen.resize(cols, rows);
  }

  /** A full-screen program's picture stays: the program would not know that it has to draw it again. */
  clear(): void {
    if (this.running && this.screen.holdsPicture()) return;
    this.screen.clear();
    this.feed.cleared();
  }

  /** Ctrl-C, and a kill for a process that does not heed it. */
  stop(): void {
    if (!this.running) return;
    this.pty.write("\x03");
    this.stopTimer ??= setTimeout(() => this.pty.kill(), STOP_GRACE_MS);
  }

  /** An editor or another full-screen program. */
  get runsEditor(): boolean {
    return this.running && this.screen.isAlternate();
  }

  /** Whether closing the tab would end more than an idle shell. */
  async runsProgram(): Promise<boolean> {
    await this.screen.settled();
    if (!this.running) return false;
    return this.runsEditor || ((await this.pty.runsProgram?.().catch(() => false)) ?? false);
  }

  /** Whether the shell takes the next command, whatever its prompt may be. The screen must have settled. */
  async takesCommand(): Promise<boolean> {
    return this.screen.takesLine() && !this.hasOpenLine && !(await this.runsProgram());
  }

  /** The exit code, or null when the tab is closed first. */
  whenExited(): Promise<number | null> {
    const { status } = this.view;
    if (status.kind === "exited") return Promise.resolve(status.code);
    return new Promise((resolve) => this.exitWaiters.push(resolve));
  }

  /** Resolves when the shell has printed something and then kept still, which is when it is ready for typing. */
  whenQuiet(): Promise<void> {
    return new Promise((resolve) => {
      let quiet: NodeJS.Timeout | undefined;
      const finish = () => {
        clearTimeout(quiet);
        clearTimeout(longest);
        this.listeners.delete(restart);
        resolve();
      };
      const restart = () => {
        clearTimeout(quiet);
        quiet = setTimeout(finish, this.running ? READY_QUIET_MS : 0);
      };
      const longest = setTimeout(finish, READY_MAX_MS);
      this.listeners.add(restart);
      if (!this.silent || !this.running) restart();
    });
  }

  /** The last lines that are not blank, without the note about the exit. */
  async lastLines(count: number): Promise<string[]> {
    await this.screen.settled();
    if (this.closed) return [];
    const lines = this.screen.tail(Number.POSITIVE_INFINITY);
    if (!this.running) lines.pop();
    return lines
      .map((line) => line.trim())
      .filter((line) => line !== "")
      .slice(-count);
  }

  close(): void {
    const { running } = this;
    this.closed = true;
    if (running) this.pty.kill();
    this.ended(null);
    this.notify();
    this.feed.dispose();
    this.screen.dispose();
  }

  private report(data: string): void {
    const second = Math.floor(performance.now() / 1_000);
    const before = second === this.reported.second ? this.reported.chars : 0;
    this.reported = { second, chars: before + data.length };
    if (this.reported.chars <= MAX_REPORTED_CHARS) this.pty.write(data);
  }

  private received(chunk: string): void {
    if (this.closed) return;
    const { data, printed } = this.printed ? { data: chunk, printed: true } : startedOutput(chunk);
    this.printed = printed;
    if (data === "") return;
    this.silent = false;
    this.show(data);
    this.notify();
  }

  private show(data: string): void {
    this.screen.write(data, (piece) => {
      if (!this.closed) this.feed.add(piece);
    });
    this.unparsed += data.length;
    if (this.running && this.unparsed > MAX_UNPARSED_CHARS) this.pty.pause?.();
    void this.screen.settled().then(() => {
      const paused = this.unparsed > MAX_UNPARSED_CHARS;
      this.unparsed -= data.length;
      if (paused && this.unparsed <= MAX_UNPARSED_CHARS) this.pty.resume?.();
    });
  }

  private exited(code: number): void {
    if (this.closed) return;
    this.view = { ...this.view, status: { kind: "exited", code } };
    // Without a cursor, which would ask for more typing.
    this.received(`\r\n\x1b[2m${this.options.exitNote(code)}\x1b[0m\r\n\x1b[?25l`);
    this.ended(code);
    this.options.onExit();
  }

  private ended(code: number | null): void {
    clearTimeout(this.stopTimer);
    for (const resolve of this.exitWaiters.splice(0)) resolve(code);
  }

  private notify(): void {
    for (const listener of [...this.listeners]) listener();
  }
}
