// Turns the system's flood of change notices for a folder into few, small reports.
import type { FolderChange } from "../../../shared/files";
import { type FolderWatch, type WatchHandle, watchFolder } from "./system-watch";

/**
 * A report leaves 150 ms after the last notice, but no later than 1,000 ms after the first, so a
 * steady stream cannot hold it back.
 */
const QUIET_MS = 150;
const MAX_WAIT_MS = 1_000;
const MAX_PATHS = 200;
const MAX_WANTED = 500;

interface FolderWatcherOptions {
  readonly onChange: (change: FolderChange) => void;
  readonly watch?: FolderWatch | undefined;
}

export class FolderWatcher {
  private handle: WatchHandle | undefined;
  private readonly paths = new Set<string>();
  /** The folders that were looked into and those above them, the latest last. */
  private readonly wanted = new Set<string>();
  private overflow = false;
  private quiet: NodeJS.Timeout | undefined;
  private longest: NodeJS.Timeout | undefined;

  constructor(private readonly options: FolderWatcherOptions) {}

  get watching(): boolean {
    return this.handle !== undefined;
  }

  /** False when the system refuses. */
  start(folder: string): boolean {
    // Closes the earlier watch and drops its waiting paths, which would otherwise be reported for
    // the new folder.
    this.stop();
    const { watch = watchFolder, onChange } = this.options;
    const failed = (error: unknown) => {
      console.error(`Stopped watching ${folder}`, error);
      // Stopped before the reset goes out, so that `watching` is already false for whoever handles
      // it.
      this.stop();
      onChange({ kind: "reset" });
    };
    try {
      this.handle = watch(
        folder,
        (name) => this.received(name),
        failed,
        (path) => this.wanted.has(path),
      );
    } catch (error) {
      console.error(`Could not watch ${folder}`, error);
    }
    return this.watching;
  }

  /** Has a folder watched although git may ignore it. This outlasts `stop`: a pane may read before it follows. */
  include(path: string): void {
    if (path === "") return;
    const known = this.wanted.has(path);
    const names = path.split("/");
    // Goes from the deepest folder up, so `a/b` leaves the order `a/b`, `a`. Parents stay the
    // newer ones and outlast their children when the oldest are dropped.
    for (let depth = names.length; depth > 0; depth--) {
      const folder = names.slice(0, depth).join("/");
      this.wanted.delete(folder);
      this.wanted.add(folder);
    }
    // With 502 entries this yields the first 2, with 500 or fewer none.
    for (const oldest of [...this.wanted].slice(0, -MAX_WANTED)) this.wanted.delete(oldest);
    if (!known) this.handle?.reach?.(path);
  }

  /** Drops what was not reported yet. */
  stop(): void {
    this.handle?.close();
    this.handle = undefined;
    this.endPeriod();
  }

  private received(name: string | null): void {
    const path = name?.replaceAll("\\", "/");
    if (!path) {
      this.overflow = true;
    } else if (path === ".git" || path.startsWith(".git/")) {
      // Other bookkeeping of git returns before a timer starts. The index and HEAD add no path,
      // but do start one, which ends in a "status" report if nothing else came.
      if (path !== ".git/index" && path !== ".git/HEAD") return;
    } else if (!this.overflow) {
      this.paths.add(path);
      this.overflow = this.paths.size > MAX_PATHS;
    }
    this.quiet = this.quiet?.refresh() ?? setTimeout(() => this.flush(), QUIET_MS);
    this.longest ??= setTimeout(() => this.flush(), MAX_WAIT_MS);
  }

  private flush(): void {
    const { overflow } = this;
    const paths = [...this.paths];
    // Cleared before the callback runs, so that a `start` or `stop` from there meets no leftovers.
    this.endPeriod();
    if (overflow) this.options.onChange({ kind: "reset" });
    else this.options.onChange(paths.length > 0 ? { kind: "changed", paths } : { kind: "status" });
  }

  private endPeriod(): void {
    clearTimeout(this.quiet);
    clearTimeout(this.longest);
    this.quiet = undefined;
    this.longest = undefined;
    this.paths.clear();
    this.overflow = false;
  }
}
