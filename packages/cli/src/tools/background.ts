// The commands that one session left running.
import { randomBytes } from "node:crypto";
import { StringDecoder } from "node:string_decoder";
import type { AgentSessionEvent } from "../api/events";
import type { CustomMessageInput } from "../api/messages";
import type { BackgroundCommandRecord } from "../api/records";
import { CommandOutput, type OutputView, Tail } from "./output";
import { execFailureText } from "./process";
import { throttle } from "./throttle";

// 65,536 characters of any script, which is what the desktop shows.
const KEPT_BYTES = 4 * 65_536;

export interface BackgroundCommandsOptions {
  emit(event: Extract<AgentSessionEvent, { type: `background_command_${string}` }>): void;
  /** Tells the agent. Without `triggerTurn` it can wait for the next turn. */
  notify(message: CustomMessageInput, options: { triggerTurn: boolean }): void;
}

type Run = (onData: (chunk: Buffer) => void, signal: AbortSignal) => Promise<{ exitCode: number | null }>;

interface Job {
  record: BackgroundCommandRecord;
  /** What the agent has not read yet. */
  unread: CommandOutput;
  readonly kept: Tail;
  readonly stop: AbortController;
  ended?: Promise<void>;
}

export function describeCommand({ id, status, exitCode, error }: BackgroundCommandRecord): string {
  if (status === "running") return `Background command ${id} is still running.`;
  if (status === "stopped") return `Background command ${id} was stopped.`;
  return error ? `Background command ${id} failed: ${error}` : `Background command ${id} ended with code ${exitCode}.`;
}

export class BackgroundCommands {
  private readonly jobs = new Map<string, Job>();
  private readonly leftBehind: (() => Promise<void>)[] = [];

  constructor(private readonly options: BackgroundCommandsOptions) {}

  start(command: string, shell: BackgroundCommandRecord["shell"], run: Run): string {
    // Not counted up: a reopened conversation still names the ids of its earlier commands.
    const id = `cmd-${randomBytes(3).toString("hex")}`;
    const record: BackgroundCommandRecord = {
      id,
      command,
      shell,
      status: "running",
      exitCode: null,
      startedAt: Date.now(),
    };
    const job: Job = {
      record,
      unread: new CommandOutput(shell),
      kept: new Tail(KEPT_BYTES),
      stop: new AbortController(),
    };
    this.jobs.set(id, job);
    this.options.emit({ type: "background_command_start", command: record });
    job.ended = this.follow(job, run).catch((error) => console.error(`Failed to report the end of ${id}`, error));
    return id;
  }

  list(): BackgroundCommandRecord[] {
    return [...this.jobs.values()].map((job) => job.record);
  }

  /** The end of all its output, as the command wrote it. */
  readOutput(id: string): string | undefined {
    return this.jobs.get(id)?.kept.text();
  }

  /** The output since the last call. */
  takeUnread(id: string): { record: BackgroundCommandRecord; output: OutputView } | undefined {
    const job = this.jobs.get(id);
    if (!job) return undefined;
    const { record, unread } = job;
    job.unread = new CommandOutput(record.shell);
    unread.close();
    return { record, output: unread.report() };
  }

  /** False when it is not running. */
  async stop(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    if (job?.record.status !== "running") return false;
    job.stop.abort();
    await job.ended;
    return true;
  }

  async stopByUser(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    if (!job || job.stop.signal.aborted || !(await this.stop(id))) return false;
    this.notify(job.record, `The user stopped background command ${id}.`, false);
    return true;
  }

  /** For processes that outlive their command: nothing lists them, but they end with the session. */
  readonly endAtDisposal = (end: () => Promise<void>): void => {
    this.leftBehind.push(end);
  };

  async dispose(): Promise<void> {
    const stopped = [...this.jobs.keys()].map((id) => this.stop(id));
    await Promise.all([...stopped, ...this.leftBehind.splice(0).map((end) => end())]);
  }

  private async follow(job: Job, run: Run): Promise<void> {
    const { id } = job.record;
    const decoder = new StringDecoder();
    let untold = new Tail(KEPT_BYTES);
    const tell = () => {
      const chunk = decoder.write(untold.bytes());
      untold = new Tail(KEPT_BYTES);
      if (chunk !== "") this.options.emit({ type: "background_command_output", id, chunk });
    };
    const telling = throttle(tell);
    const onData = (chunk: Buffer) => {
      for (const taker of [job.unread, job.kept, untold]) taker.push(chunk);
      telling.request();
    };
    const end = await run(onData, job.stop.signal).then(
      ({ exitCode }) => (exitCode === null ? { error: "A signal ended it." } : { exitCode }),
      (error) => ({ error: execFailureText(error) }),
    );
    telling.cancel();
    tell();
    job.unread.close();
    const wasStopped = job.stop.signal.aborted;
    job.record = {
      ...job.record,
      endedAt: Date.now(),
      ...(wasStopped ? { status: "stopped" } : { status: "exited", ...end }),
    };
    this.options.emit({ type: "background_command_end", command: job.record });
    if (!wasStopped) this.notify(job.record, describeCommand(job.record), true);
  }

  private notify(
    { command, exitCode, error = "Stopped by the user." }: BackgroundCommandRecord,
    what: string,
    triggerTurn: boolean,
  ) {
    const content = `${what}\nThe command was: ${command}\nRead its output with bash_output if you need it.`;
    const details = exitCode === null ? { command, error } : { command, exitCode };
    this.options.notify(
      { customType: "background-command-notification", content, display: true, details },
      { triggerTurn },
    );
  }
}
