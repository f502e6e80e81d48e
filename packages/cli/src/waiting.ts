// Waits that other people's code cannot make endless.

/** The work's value, or undefined once the signal has fired and the grace has passed. The work itself goes on. */
export function unlessAborted<Value>(
  work: Promise<Value>,
  signal: AbortSignal,
  graceMs = 0,
): Promise<Value | undefined> {
  return new Promise((resolve, reject) => {
    let timer: NodeJS.Timeout | undefined;
    const giveUp = () => {
      timer = setTimeout(() => resolve(undefined), graceMs);
    };
    if (signal.aborted) giveUp();
    else signal.addEventListener("abort", giveUp, { once: true });
    work.then(resolve, reject).finally(() => {
      clearTimeout(timer);
      signal.removeEventListener("abort", giveUp);
    });
  });
}

/** The work's value, or undefined when it takes longer. */
export function within<Value>(ms: number, work: Promise<Value>): Promise<Value | undefined> {
  return unlessAborted(work, AbortSignal.abort(), ms);
}

/** Runs tasks one after another, in the order given, and never in the caller's own tick. */
export class TaskLine {
  #last: Promise<unknown> = Promise.resolve();
  #waiting = 0;

  get busy(): boolean {
    return this.#waiting > 0;
  }

  add<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    this.#waiting++;
    const result = this.#last.then(task).finally(() => this.#waiting--);
    // A failure is for the task's caller; the line goes on.
    this.#last = result.catch(() => undefined);
    return result;
  }

  /** Settles after the tasks that are in the line now. */
  async passed(): Promise<void> {
    await this.#last;
  }
}
