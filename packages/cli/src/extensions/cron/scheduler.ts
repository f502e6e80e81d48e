// Keeps one session's loops and starts each when it is due and the session is idle.
import { randomBytes } from "node:crypto";
import { UserError } from "@tolvan-ai/base";
import type { Schedule } from "./schedule";

const MAX_LOOPS = 50;
// Timers stand still while the computer sleeps, so the clock is read at least this often.
const LONGEST_WAIT_MS = 60_000;
const BUSY_WAIT_MS = 1000;

export interface Task {
  /** Empty for an autonomous loop. */
  readonly prompt: string;
  /**
   * What the user typed of it; null for the agent's own. Only that may run as a command; else the agent could schedule
   * "/plan exit" for itself.
   */
  readonly words: string | null;
  /** The agent's call that made it. */
  readonly callId?: string;
}

export type Pace =
  | { readonly kind: "recurring"; readonly schedule: Schedule; readonly expiresAt: number }
  | { readonly kind: "once" }
  | { readonly kind: "self-paced"; readonly endsAt: number };

export interface Loop extends Task {
  readonly id: string;
  readonly pace: Pace;
  /** Infinity while a self-paced loop waits for the agent to name a time. */
  dueAt: number;
  /** It waits for the user, who has stopped the agent. */
  isPaused: boolean;
}

export interface SchedulerOptions {
  isIdle(): boolean;
  start(loop: Loop): void;
  expired(loop: Loop): void;
}

/** The spread keeps the loops of many sessions from reaching a provider in the same second. */
export function nextStart(schedule: Schedule): number {
  return schedule.next(Date.now()) + Math.floor(Math.random() * schedule.spread);
}

function endOf({ pace }: Loop): number {
  if (pace.kind === "once") return Number.POSITIVE_INFINITY;
  return pace.kind === "recurring" ? pace.expiresAt : pace.endsAt;
}

export class Scheduler {
  private readonly loops = new Map<string, Loop>();
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly options: SchedulerOptions) {}

  list(): Loop[] {
    return [...this.loops.values()];
  }

  /** A session has one at most. */
  selfPaced(): Loop | undefined {
    return this.list().find((loop) => loop.pace.kind === "self-paced");
  }

  add(task: Task, pace: Pace, dueAt: number): Loop {
    const replaced = pace.kind === "self-paced" && this.selfPaced();
    if (replaced) this.loops.delete(replaced.id);
    if (this.loops.size >= MAX_LOOPS)
      throw new UserError({ key: "failure.tooManyLoops", values: { count: MAX_LOOPS } });
    const loop = { ...task, id: `loop-${randomBytes(3).toString("hex")}`, pace, dueAt, isPaused: false };
    this.loops.set(loop.id, loop);
    this.wait();
    return loop;
  }

  setDue(loop: Loop, dueAt: number): void {
    loop.dueAt = dueAt;
    this.wait();
  }

  /** Those that the agent made wait until `resume`. Gives them, but for those that did so already. */
  pauseAgents(): Loop[] {
    const loops = this.list().filter((loop) => loop.words === null && !loop.isPaused);
    for (const loop of loops) loop.isPaused = true;
    return loops;
  }

  resume(): void {
    for (const loop of this.list().filter(({ isPaused }) => isPaused)) {
      loop.isPaused = false;
      // Else all would run at once.
      if (loop.pace.kind === "recurring") loop.dueAt = nextStart(loop.pace.schedule);
    }
    this.wait();
  }

  remove(id: string): boolean {
    return this.loops.delete(id);
  }

  clear(): void {
    this.loops.clear();
    clearTimeout(this.timer);
  }

  private awake(): Loop[] {
    return this.list().filter(({ isPaused }) => !isPaused);
  }

  private wait(): void {
    clearTimeout(this.timer);
    if (this.loops.size === 0) return;
    const untilDue = Math.min(...this.awake().map((loop) => loop.dueAt)) - Date.now();
    const delay = untilDue > 0 ? Math.min(untilDue, LONGEST_WAIT_MS) : BUSY_WAIT_MS;
    this.timer = setTimeout(() => this.look(), delay).unref();
  }

  /** Starts one loop at a time, and once only however many of its times were missed. */
  private look(): void {
    const now = Date.now();
    for (const loop of this.list().filter((each) => endOf(each) < now)) {
      this.loops.delete(loop.id);
      this.options.expired(loop);
    }
    const [first] = this.awake().sort((a, b) => a.dueAt - b.dueAt);
    const due = first && first.dueAt <= now && this.options.isIdle() ? first : undefined;
    if (due?.pace.kind === "once") this.loops.delete(due.id);
    else if (due) due.dueAt = due.pace.kind === "recurring" ? nextStart(due.pace.schedule) : Number.POSITIVE_INFINITY;
    this.wait();
    if (due) this.options.start(due);
  }
}
