// One task after another.

/** Runs tasks in the order given, whether the one before succeeded or not, and never in the caller's own tick. */
export class TaskQueue {
  private last: Promise<unknown> = Promise.resolve();
  private unfinished = 0;

  get busy(): boolean {
    return this.unfinished > 0;
  }

  run<Value>(task: () => Value | Promise<Value>): Promise<Value> {
    this.unfinished++;
    const result = this.last.then(task).finally(() => this.unfinished--);
    // A failure is for the task's caller; the queue goes on.
    this.last = result.catch(() => undefined);
    return result;
  }

  /** Resolves when all tasks given so far have ended. */
  async ended(): Promise<void> {
    await this.last;
  }
}

/** A queue for each key, kept only while it has tasks. */
export class TaskQueues {
  private readonly queues = new Map<string, TaskQueue>();

  run<Value>(key: string, task: () => Value | Promise<Value>): Promise<Value> {
    const queue = this.queues.get(key) ?? new TaskQueue();
    this.queues.set(key, queue);
    const result = queue.run(task);
    const forget = () => {
      if (!queue.busy && this.queues.get(key) === queue) this.queues.delete(key);
    };
    result.then(forget, forget);
    return result;
  }

  /** Resolves when all tasks given so far, of any key, have ended. */
  async ended(): Promise<void> {
    await Promise.all([...this.queues.values()].map((queue) => queue.ended()));
  }
}
