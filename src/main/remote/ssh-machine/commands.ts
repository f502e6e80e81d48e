// Commands on channels of their own, and stopping them.
import { randomUUID } from "node:crypto";
import { setImmediate, setTimeout as sleep } from "node:timers/promises";
import { errorMessage, UserError, unlessAborted, within } from "@tolvan-ai/base";
import type { ClientChannel } from "ssh2";
import { type CommandEnd, Disconnected, NotRun, type RunOptions } from "../machine";
import { afterAwake, type Link, type SshConnection } from "../ssh-connection";
import {
  type CommandProcess,
  callOffScript,
  hangUpLine,
  lateStopScript,
  lineAndInput,
  livingLine,
  stopScript,
  stopTaggedScript,
  type WatchedProcess,
  wrapCommand,
  wrapperOutput,
} from "./scripts";

/** Longer than a command has between TERM and KILL. Past it the link is silent, and Stop must not hang on that. */
const STOP_WAIT_MS = 3_000;
const LAST_OUTPUT_MS = 500;
/** Past them it is a program that was left running and goes on printing. */
const MAX_LAST_ROUNDS = 10;
/** So long a link may bring nothing before we give up on the rest of an output. */
const MAX_SILENT_ROUNDS = 60;

/** Settles with how the channel's command ended; the listeners are in place when this returns. */
function commandEnd(link: Link, channel: ClientChannel, isWhole: () => boolean): Promise<CommandEnd> {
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
      // The exit may come long before the last output, on a slow link or while keys are exchanged.
      const isLate = () => end.kind === "exit" && !isWhole();
      let [rounds, silent] = [0, 0];
      while (!closed && rounds < MAX_LAST_ROUNDS && silent < (isLate() ? MAX_SILENT_ROUNDS : 2)) {
        heard = false;
        await sleep(LAST_OUTPUT_MS, undefined, { ref: false });
        silent = heard ? 0 : silent + 1;
        if (!isLate()) rounds++;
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

/** Fails where the exit code tells nothing of the command. `talk` is what was said if that never began. */
function requireRun(name: string, end: CommandEnd, talk: string | undefined, isWhole: boolean): void {
  if (end.kind !== "exit") return;
  if (talk !== undefined) throw new NotRun({ key: "ssh.notRun", values: { name } }, talk);
  if (end.code === 0 && !isWhole) throw new UserError({ key: "ssh.outputLost", values: { name } });
}

function isWatched(process: CommandProcess): process is WatchedProcess {
  return process.watcher !== undefined;
}

export class Commands {
  /** What the agent has started and may have left running. A lost connection leaves it alone. */
  private readonly watched = new Set<WatchedProcess>();
  private looking: Promise<void> | undefined;
  /** The link on which a command has begun. */
  private proven: Link | undefined;
  private resumed: Link | undefined;
  /** Scripts that a lost connection has kept from the server. */
  private readonly owed: string[] = [];
  private readonly hangUps: string[] = [];

  constructor(private readonly connection: SshConnection) {}

  async run(command: string, options: RunOptions): Promise<CommandEnd> {
    const { signal: asked = new AbortController().signal, timeoutMs, onData } = options;
    if (asked.aborted) return { kind: "aborted" };
    const link = await unlessAborted(this.connection.link(), asked);
    if (!link) return { kind: "aborted" };
    this.resume(link);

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

  /** As closing a terminal would. */
  async hangUpAll(): Promise<void> {
    await Promise.all(Array.from(this.watched, (process) => this.hangUp(process)));
  }

  private async start(link: Link, command: string, options: RunOptions & { signal: AbortSignal }) {
    const { cwd, env, stdin, signal, onData, onLeftBehind } = options;
    const tag = randomUUID();
    const script = wrapCommand(command, cwd, { ...env, TOLVAN_PROGRAM: tag }, onLeftBehind !== undefined);
    const { line, input: first } = lineAndInput(script);
    const input = Buffer.concat([Buffer.from(first), Buffer.from(stdin ?? "")]);
    // A shell that a start-up file puts in our place would take the input for commands.
    if (input.length > 0 && this.proven !== link) await this.run(":", { cwd: "/", signal });
    let process: CommandProcess | undefined;
    const ended = async (channel: ClientChannel): Promise<CommandEnd> => {
      // Closing the channel would end no command, so one that is stopped early is awaited until it tells its id.
      const stop = () => {
        if (process) void this.send(link, stopScript(process), lateStopScript(process));
      };
      const output = wrapperOutput(
        tag,
        (started) => {
          process = started;
          this.proven = link;
          if (isWatched(process)) this.watched.add(process);
          if (signal.aborted) stop();
        },
        (chunk, stream) => onData?.(chunk, stream),
      );
      signal.addEventListener("abort", stop);
      channel.stderr.on("data", output.stderr);
      channel.on("data", output.stdout);
      const ending = commandEnd(link, channel, output.isWhole);
      channel.end(input);
      const end = await ending;
      signal.removeEventListener("abort", stop);
      requireRun(link.name(), end, output.close(), output.isWhole());
      return process ? this.afterEnd(link, process, end, options) : end;
    };
    // It may have begun all the same, and whoever is told of the failure will run it again.
    const endUnknown = () => {
      if (!process) void this.send(link, stopTaggedScript(tag));
    };
    try {
      const { end } = await link.exec(line, { signal }, (channel) => ({ end: ended(channel) }));
      if ((await end).kind === "disconnected") endUnknown();
      return end;
    } catch (error) {
      if (error !== signal.reason) endUnknown();
      throw error;
    }
  }

  private afterEnd(link: Link, process: CommandProcess, end: CommandEnd, options: RunOptions): CommandEnd {
    const isCutOff = end.kind === "disconnected";
    if (isWatched(process) && (!isCutOff || (link.lost.aborted && !options.signal?.aborted))) {
      options.onLeftBehind?.(
        () => this.hangUp(process),
        () => this.mayRun(process),
      );
      return isCutOff ? { ...end, leftRunning: process.pid } : end;
    }
    // Nobody could see or stop it any more. Some servers also close what has been quiet for long, and leave it running.
    if (isCutOff) void this.send(link, lateStopScript(process));
    return end;
  }

  private mayRun(process: WatchedProcess): boolean {
    if (!this.watched.has(process)) return false;
    if (this.connection.state.kind === "connected") {
      this.looking ??= this.forgetEnded().finally(() => {
        this.looking = undefined;
      });
    }
    return true;
  }

  private async forgetEnded(): Promise<void> {
    const asked = [...this.watched];
    let living = "";
    const onData = (chunk: Buffer) => {
      living += chunk;
    };
    const looked = this.run(asked.map(livingLine).join("\n"), { cwd: "/", onData });
    // They count as living when nobody answers.
    const end = await looked.catch(() => undefined);
    if (end?.kind !== "exit") return;
    for (const process of asked) if (!living.includes(process.tag)) this.watched.delete(process);
  }

  /** For the first command over a new connection. */
  private resume(link: Link): void {
    for (const script of this.owed.splice(0)) void this.send(link, script);
    if (link !== this.resumed && this.watched.size > 0) void this.send(link, callOffScript(this.watched));
    this.resumed = link;
  }

  /** A session that ends asks for all its commands at once; the first to go on sends them as one. */
  private async hangUp(process: WatchedProcess): Promise<void> {
    this.watched.delete(process);
    this.hangUps.push(hangUpLine(process));
    await setImmediate();
    const script = this.hangUps.splice(0).join("\n");
    if (!script) return;
    // Nobody connects in order to end something.
    if (this.connection.state.kind !== "connected") this.owed.push(script);
    else await within(STOP_WAIT_MS, this.send(await this.connection.link(), script));
  }

  /** Runs a script about our commands. What a lost connection keeps from the server goes over the next one. */
  private async send(link: Link, script: string, later = script): Promise<void> {
    const { line, input } = lineAndInput(script);
    const run = () => link.execUrgently(line, input);
    try {
      // The server may have closed the channel without running anything.
      await run().catch(run);
    } catch (error) {
      if (error instanceof Disconnected) this.owed.push(later);
      else console.error("Failed to end remote commands", error);
    }
  }
}
