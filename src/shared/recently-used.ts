/** A map that forgets what was used longest ago once it holds more than `limit` entries. */
export class RecentlyUsed<Value> {
  private readonly entries = new Map<string, Value>();

  constructor(private readonly limit: number) {}

  get(key: string): Value | undefined {
    const value = this.entries.get(key);
    if (value !== undefined) this.set(key, value);
    return value;
  }

  set(key: string, value: Value): void {
    this.entries.delete(key);
    this.entries.set(key, value);
    for (const oldest of this.entries.keys()) {
      if (this.entries.size <= this.limit) break;
      this.entries.delete(oldest);
    }
  }

  delete(key: string): void {
    this.entries.delete(key);
  }
}

/** Work that is done once for a key. What has arrived can be read without waiting; a failure is not kept. */
export class Results<Value> {
  private readonly entries: RecentlyUsed<{ readonly promise: Promise<Value>; value?: Value }>;

  constructor(limit: number) {
    this.entries = new RecentlyUsed(limit);
  }

  arrived(key: string): Value | undefined {
    return this.entries.get(key)?.value;
  }

  get(key: string, work: () => Promise<Value>): Promise<Value> {
    const held = this.entries.get(key);
    if (held) return held.promise;
    const entry = { promise: work() };
    this.entries.set(key, entry);
    entry.promise.then(
      (value) => Object.assign(entry, { value }),
      () => this.entries.delete(key),
    );
    return entry.promise;
  }
}
