// Commands on channels of their own, and stopping them.
import { setTimeout as sleep } from "node:timers/promises";
import { errorMessage, unlessAborted } from "@tolvan-ai/base";
import type { ClientChannel } from "ssh2";
import { type CommandEnd, Disconnected, type RunOptions } from "../machine";
import type { Link, SshConnection } from "../ssh-connection";
import { type CommandProcess, commandLine, stopScript, throughInput, wrapCommand, wrapperOutput } from "./scripts";

/** Some servers take no more than 9,000 bytes. */
const MAX_LINE_BYTES = 8_000;
/** Longer than a command has between TERM and KILL. Past it the link is silent, and Stop must not hang on that. */
const STOP_WAIT_MS = 3_000;
/** Later than this, another process may have the number. */
const OWED_STOP_MS = 10 * 60_000;
const LAST_OUTPUT_MS = 500;

/** Settles when all that the server had to send at the time of the call has arrived, however slow the link. */
function roundTrip(link: Link): Promise<unknown> {
  return link.withSftp((sftp) => new Promise((resolve) => sftp.realpath(".", resolve)));
}

/** Settles with how the channel's command ended; the listeners are in place when this returns. */
function commandEnd(link: Link, channel: ClientChannel): Promise<CommandEnd> {
  return new Promise((resolve) => {
    let end: CommandEnd = { kind: "disconnected", reason: "The channel closed." };
    let closed = false;
    const finish = () => {
      closed = true;
      link.lost.removeEventListener("abort", finish);
      // Also after an exit: the end of the output may be missing.
      resolve(link.lost.aborted ? { kind: "disconnected", reason: errorMessage(link.lost.reason) } : end);
    };
    // What the command left running with "&" holds the channel open. It stays so, or that would die at its next line.
    async function finishWithoutClose(): Promise<void> {
      for (let round = 0; round < 2 && !closed; round++) {
        await sleep(LAST_OUTPUT_MS, undefined, { ref: false });
        if (!closed) await roundTrip(link).catch(() => {});
      }
      finish();
    }
    link.lost.addEventListener("abort", finish);
    channel.once("close", finish).once("exit", (code: number | null, signal?: string) => {
      end =
        code === null ? { kind: "signal", signal: signal?.replace(/^SIG/, "") || "unknown" } : { kind: "exit", code };
      void finishWithoutClose();
    });
  });
}

export class Commands {
  /** Stops that a lost connection swallowed, each with the time at which it was asked for. */
  private readonly owed = new Map<CommandProcess, number>();

  constructor(private readonly connection: SshConnection) {}

  async run(command: string, options: RunOptions): Promise<CommandEnd> {
    const { signal = new AbortController().signal, onData } = options;
    if (signal.aborted) return { kind: "aborted" };
    const script = wrapCommand(command, options.cwd, options.env);
    const link = await unlessAborted(this.connection.link(), signal);
    if (!link) return { kind: "aborted" };
    for (const [process, since] of this.owed) this.stop(link, process, since);

    let listening = true;
    const running = this.start(link, script, {
      ...options,
      signal,
      onData: (chunk, stream) => listening && onData?.(chunk, stream),
    }).catch((error: unknown) => {
      if (!signal.aborted) throw error;
    });
    const end = await unlessAborted(running, signal, STOP_WAIT_MS);
    listening = false;
    return end && !signal.aborted ? end : { kind: "aborted" };
  }

  private async start(link: Link, script: string, { stdin, signal, onData }: RunOptions & { signal: AbortSignal }) {
    const short = commandLine(script);
    const { line, input } =
      Buffer.byteLength(short) > MAX_LINE_BYTES ? throughInput(script) : { line: short, input: "" };
    const stopProcess = (process: CommandProcess) => this.stop(link, process, Date.now());
    async function ended(channel: ClientChannel): Promise<CommandEnd> {
      let process: CommandProcess | undefined;
      // Closing the channel would end no command, so one that is stopped early is awaited until it tells its id.
      const stop = () => process && stopProcess(process);
      const output = wrapperOutput(
        (started) => {
          process = started;
          if (signal.aborted) stop();
        },
        (chunk, stream) => onData?.(chunk, stream),
      );
      signal.addEventListener("abort", stop);
      channel.stderr.on("data", output.stderr);
      channel.on("data", output.stdout);
      const ending = commandEnd(link, channel);
      channel.end(Buffer.concat([Buffer.from(input), Buffer.from(stdin ?? "")]));
      const end = await ending;
      signal.removeEventListener("abort", stop);
      output.end();
      return end;
    }
    const { end } = await link.exec(line, { signal }, (channel) => ({ end: ended(channel) }));
    return end;
  }

  private stop(link: Link, process: CommandProcess, since: number): void {
    this.owed.delete(process);
    if (Date.now() - since > OWED_STOP_MS) return;
    link.execUrgently(commandLine(stopScript(process))).catch((error: unknown) => {
      if (error instanceof Disconnected) this.owed.set(process, since);
      else console.error(`Failed to stop the remote process ${process.pid}`, error);
    });
  }
}
