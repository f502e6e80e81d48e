// The commands that one session left running.
import { randomBytes } from "node:crypto";
import { StringDecoder } from "node:string_decoder";
import type { AgentSessionEvent } from "../api/events";
import type { CustomMessageInput } from "../api/messages";
import type { BackgroundCommandRecord } from "../api/records";
import { type OutputView, Tail } from "./output";
import { execFailureText } from "./process";
import { KEPT_BYTES, type RunningCommand } from "./running-command";
import { throttle } from "./throttle";

export interface BackgroundCommandsOptions {
  emit(event: Extract<AgentSessionEvent, { type: `background_command_${string}` }>): void;
  /** Tells the agent. Without `triggerTurn` it can wait for the next turn. */
  notify(message: CustomMessageInput, options: { triggerTurn: boolean }): void;
}

interface Job {
  /**
   * Replaced by a new object at the end, never changed in place. Read it from the job after each
   * await, since a copy taken earlier still says "running".
   */
  record: BackgroundCommandRecord;
  /** The call to whose request of the user's its end belongs. */
  readonly startedBy: string;
  readonly running: RunningCommand;
  /**
   * Optional only because `follow` needs the job first; `add` sets it before it returns.
   */
  ended?: Promise<void>;
}

export function describeCommand({ id, status, exitCode, error }: BackgroundCommandRecord): string {
  if (status === "running") return `Background command ${id} is still running.`;
  if (status === "stopped") return `Background command ${id} was stopped.`;
  // An error goes before the code: after a signal `exitCode` is null, and the text is "failed: A
  // signal ended it."
  return error ? `Background command ${id} failed: ${error}` : `Background command ${id} ended with code ${exitCode}.`;
}

/**
 * Each command added gets a job, which `follow` accompanies to its end. Jobs are not removed then,
 * so output and state can still be asked for.
 */
export class BackgroundCommands {
  private readonly jobs = new Map<string, Job>();
  private readonly leftBehind: { readonly end: () => Promise<void>; readonly runs: () => boolean }[] = [];

  constructor(private readonly options: BackgroundCommandsOptions) {}

  /** Gives the id by which the command is known from now on. */
  add(running: RunningCommand, startedBy: string): string {
    // Not counted up: a reopened conversation still names the ids of its earlier commands.
    const id = `cmd-${randomBytes(3).toString("hex")}`;
    const { command, shell, startedAt } = running;
    const record: BackgroundCommandRecord = { id, command, shell, status: "running", exitCode: null, startedAt };
    const job: Job = { record, startedBy, running };
    // Stored before the start event, so that a listener who looks the id up at once finds it.
    this.jobs.set(id, job);
    this.options.emit({ type: "background_command_start", command: record });
    // `follow` runs up to its first await within this call, so `onData` is set before `add`
    // returns. Through the catch `ended` never rejects, and `stop` and `dispose` can wait for it
    // without failing.
    job.ended = this.follow(job).catch((error) => console.error(`Failed to report the end of ${id}`, error));
    return id;
  }

  list(): BackgroundCommandRecord[] {
    return [...this.jobs.values()].map((job) => job.record);
  }

  get runsAny(): boolean {
    return this.list().some(({ status }) => status === "running") || this.leftBehind.some(({ runs }) => runs());
  }

  /** The end of all its output, as the command wrote it. */
  readOutput(id: string): string | undefined {
    return this.jobs.get(id)?.running.kept.text();
  }

  /** The output since the last call. */
  takeUnread(id: string): { record: BackgroundCommandRecord; output: OutputView } | undefined {
    const job = this.jobs.get(id);
    return job && { record: job.record, output: job.running.takeUnread() };
  }

  /** False when it is not running. */
  async stop(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    if (job?.record.status !== "running") return false;
    job.running.stop.abort();
    // Waits until `follow` has put the final record in place and emitted the end event.
    await job.ended;
    return true;
  }

  async stopByUser(id: string): Promise<boolean> {
    const job = this.jobs.get(id);
    // With a stop already under way, a second one would wait for the same end and tell the agent
    // twice.
    if (!job || job.running.stop.signal.aborted || !(await this.stop(id))) return false;
    this.notify(job, `The user stopped background command ${id}.`, false);
    return true;
  }

  /** For processes that outlive their command: nothing lists them, but they end with the session. */
  readonly endAtDisposal = (end: () => Promise<void>, runs = () => true): void => {
    this.leftBehind.push({ end, runs });
  };

  /**
   * All stops are requested before the first is awaited, so the commands end side by side.
   * `splice(0)` empties the list, so a second call ends nothing twice.
   */
  async dispose(): Promise<void> {
    const stopped = [...this.jobs.keys()].map((id) => this.stop(id));
    await Promise.all([...stopped, ...this.leftBehind.splice(0).map(({ end }) => end())]);
  }

  private async follow(job: Job): Promise<void> {
    const { running, record } = job;
    const { id } = record;
    // Holds back a character whose bytes are split between two events until its rest arrives.
    const decoder = new StringDecoder();
    let untold = new Tail(KEPT_BYTES);
    const tell = () => {
      const chunk = decoder.write(untold.bytes());
      untold = new Tail(KEPT_BYTES);
      if (chunk !== "") this.options.emit({ type: "background_command_output", id, chunk });
    };
    const telling = throttle(tell);
    running.onData = (chunk) => {
      untold.push(chunk);
      telling.request();
    };
    // Both outcomes become plain values, so a failed command is reported like one that ended.
    // Where there is an error, `exitCode` keeps the null it began with.
    const end = await running.ended.then(
      ({ exitCode }) => (exitCode === null ? { error: "A signal ended it." } : { exitCode }),
      (error) => ({ error: execFailureText(error) }),
    );
    // First drop the waiting event, then tell the rest by hand: no output may follow the end
    // event.
    telling.cancel();
    tell();
    // A stop wins over whatever the process returned. Code 3 without a stop gives "exited" and 3;
    // with one, "stopped" and null.
    const wasStopped = running.stop.signal.aborted;
    job.record = {
      ...record,
      endedAt: Date.now(),
      ...(wasStopped ? { status: "stopped" } : { status: "exited", ...end }),
    };
    this.options.emit({ type: "background_command_end", command: job.record });
    // Whoever called `stop` learns of it from the return value, and `stopByUser` sends a message
    // of its own.
    if (!wasStopped) this.notify(job, describeCommand(job.record), true);
  }

  private notify({ record, startedBy }: Job, what: string, triggerTurn: boolean) {
    const { command, exitCode, error = "Stopped by the user." } = record;
    const content = `${what}\nThe command was: ${command}\nRead its output with bash_output if you need it.`;
    const details = { startedBy, command, ...(exitCode === null ? { error } : { exitCode }) };
    this.options.notify(
      { customType: "background-command-notification", content, display: true, details },
      { triggerTurn },
    );
  }
}
