// A command at work, which can pass from the call that waits for it to the background.
import { CommandOutput, type OutputView, Tail } from "./output";

// 65,536 characters of any script, which is what the desktop shows.
export const KEPT_BYTES = 4 * 65_536;

export type Run = (onData: (chunk: Buffer) => void, signal: AbortSignal) => Promise<{ exitCode: number | null }>;

export class RunningCommand {
  readonly startedAt = Date.now();
  readonly stop = new AbortController();
  /** Fails when the command could not run to its end. */
  readonly ended: ReturnType<Run>;
  /** The end of all its output. */
  readonly kept = new Tail(KEPT_BYTES);
  onData = (_chunk: Buffer): void => {};
  private unread: CommandOutput;

  constructor(
    readonly command: string,
    readonly shell: "bash" | "powershell",
    run: Run,
  ) {
    this.unread = new CommandOutput(shell);
    this.ended = run((chunk) => {
      this.unread.push(chunk);
      this.kept.push(chunk);
      this.onData(chunk);
    }, this.stop.signal).finally(() => this.unread.close());
  }

  /** What the agent has not read yet. */
  viewUnread(): OutputView {
    return this.unread.view();
  }

  takeUnread(): OutputView {
    const { unread } = this;
    this.unread = new CommandOutput(this.shell);
    unread.close();
    return unread.report();
  }
}
