// Commands on channels of their own, and stopping them.
import { randomUUID } from "node:crypto";
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { errorMessage, unlessAborted } from "@tolvan-ai/base";
import type { ClientChannel } from "ssh2";
import { type CommandEnd, Disconnected, type RunOptions } from "../machine";
import { afterAwake, type Link, type SshConnection } from "../ssh-connection";
import {
  type CommandProcess,
  commandLine,
  hangUpLine,
  lateStopScript,
  stopScript,
  throughInput,
  wrapCommand,
  wrapperOutput,
} from "./scripts";

/** Some servers take no more than 9,000 bytes. */
const MAX_LINE_BYTES = 8_000;
/** Longer than a command has between TERM and KILL. Past it the link is silent, and Stop must not hang on that. */
const STOP_WAIT_MS = 3_000;
const LAST_OUTPUT_MS = 500;
/** Past them it is a program that was left running and goes on printing. */
const MAX_LAST_ROUNDS = 10;

/** Settles when all that the server had to send at the time of the call has arrived, however slow the link. */
function roundTrip(link: Link): Promise<unknown> {
  return link.withSftp((sftp) => new Promise((resolve) => sftp.realpath(".", resolve)));
}

/** Settles with how the channel's command ended; the listeners are in place when this returns. */
function commandEnd(link: Link, channel: ClientChannel): Promise<CommandEnd> {
  return new Promise((resolve) => {
    let end: CommandEnd = { kind: "disconnected", reason: "The channel closed." };
    let closed = false;
    let heard = false;
    const hear = () => {
      heard = true;
    };
    const finish = () => {
      closed = true;
      link.lost.removeEventListener("abort", finish);
      // Also after an exit: the end of the output may be missing.
      resolve(link.lost.aborted ? { kind: "disconnected", reason: errorMessage(link.lost.reason) } : end);
    };
    // What the command left running with "&" holds the channel open. It stays so, or that would die at its next line.
    async function finishWithoutClose(): Promise<void> {
      // The exit may come long before the last output, which the server holds back while keys are exchanged.
      for (let round = 0, silent = 0; silent < 2 && round < MAX_LAST_ROUNDS && !closed; round++) {
        heard = false;
        await sleep(LAST_OUTPUT_MS, undefined, { ref: false });
        if (!closed) await roundTrip(link).catch(() => {});
        if (!heard) silent++;
      }
      finish();
    }
    channel.on("data", hear).stderr.on("data", hear);
    link.lost.addEventListener("abort", finish);
    channel.once("close", finish).once("exit", (code: number | null, signal?: string) => {
      end =
        code === null ? { kind: "signal", signal: signal?.replace(/^SIG/, "") || "unknown" } : { kind: "exit", code };
      void finishWithoutClose();
    });
  });
}

export class Commands {
  /** What a lost connection has cut off, or whose stop it swallowed. Nobody could see or stop it any more. */
  private readonly owed = new Set<CommandProcess>();
  private readonly hangUps: string[] = [];

  constructor(private readonly connection: SshConnection) {}

  async run(command: string, options: RunOptions): Promise<CommandEnd> {
    const { signal: asked = new AbortController().signal, timeoutMs, onData } = options;
    if (asked.aborted) return { kind: "aborted" };
    const link = await unlessAborted(this.connection.link(), asked);
    if (!link) return { kind: "aborted" };
    for (const process of this.owed) this.stop(link, process, lateStopScript(process));

    const late = new AbortController();
    const callOff = timeoutMs === undefined ? () => {} : afterAwake(timeoutMs, () => late.abort());
    const signal = AbortSignal.any([asked, late.signal]);
    let listening = true;
    const running = this.start(link, command, {
      ...options,
      signal,
      onData: (chunk, stream) => listening && onData?.(chunk, stream),
    }).catch((error: unknown) => {
      if (!signal.aborted) throw error;
    });
    const end = await unlessAborted(running, signal, STOP_WAIT_MS).finally(callOff);
    listening = false;
    return end && !signal.aborted ? end : { kind: "aborted" };
  }

  private async start(link: Link, command: string, options: RunOptions & { signal: AbortSignal }) {
    const { cwd, env, stdin, signal, onData, onLeftBehind } = options;
    const { owed } = this;
    const tag = randomUUID();
    const script = wrapCommand(command, cwd, { ...env, TOLVAN_PROGRAM: tag }, onLeftBehind !== undefined);
    const short = commandLine(script);
    const { line, input } =
      Buffer.byteLength(short) > MAX_LINE_BYTES ? throughInput(script) : { line: short, input: "" };
    const stopProcess = (process: CommandProcess, script = stopScript) => this.stop(link, process, script(process));
    const handOver = (process: CommandProcess) => onLeftBehind?.(this.hangUp.bind(this, link, process));
    async function ended(channel: ClientChannel): Promise<CommandEnd> {
      let process: CommandProcess | undefined;
      // Closing the channel would end no command, so one that is stopped early is awaited until it tells its id.
      const stop = () => process && stopProcess(process);
      const output = wrapperOutput(
        (started) => {
          process = { ...started, tag };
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
      if (process && link.lost.aborted) owed.add(process);
      // Some servers close what has been quiet for long, and leave the command running.
      else if (process && end.kind === "disconnected") stopProcess(process, lateStopScript);
      else if (process?.watcher) handOver(process);
      output.end();
      return end;
    }
    const { end } = await link.exec(line, { signal }, (channel) => ({ end: ended(channel) }));
    return end;
  }

  /** A session that ends asks for all its commands at once; the first to go on sends them as one. */
  private async hangUp(link: Link, process: CommandProcess): Promise<void> {
    // Its watcher sees to it then.
    if (link.lost.aborted) return;
    this.hangUps.push(hangUpLine(process));
    await setImmediate();
    const script = this.hangUps.splice(0).join("\n");
    if (!script) return;
    const signal = AbortSignal.timeout(STOP_WAIT_MS);
    await unlessAborted(this.start(link, script, { cwd: "/", signal }), signal).catch((error: unknown) => {
      if (!(error instanceof Disconnected)) console.error("Failed to end what remote commands left running", error);
    });
  }

  private stop(link: Link, process: CommandProcess, script: string): void {
    this.owed.delete(process);
    link.execUrgently(commandLine(script)).catch((error: unknown) => {
      if (error instanceof Disconnected) this.owed.add(process);
      else console.error(`Failed to stop the remote process ${process.pid}`, error);
    });
  }
}
