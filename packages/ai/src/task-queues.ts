/** Tasks of one key run one after another, whether the one before succeeded or not; other keys go their own way. */
export class TaskQueues {
  private readonly lasts = new Map<string, Promise<unknown>>();

  run<Result>(key: string, task: () => Promise<Result>): Promise<Result> {
    const result = (this.lasts.get(key) ?? Promise.resolve()).then(task, task);
    const forget = () => this.lasts.get(key) === result && this.lasts.delete(key);
    this.lasts.set(key, result);
    result.then(forget, forget);
    return result;
  }

  /** Resolves when all tasks given so far have ended. */
  async ended(): Promise<void> {
    await Promise.allSettled(this.lasts.values());
  }
}
