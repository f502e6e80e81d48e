// Turns the system's flood of change notices for a folder into few, small reports.
import type { FolderChange } from "../../../shared/files";
import { type FolderWatch, type WatchHandle, watchFolder } from "./system-watch";

const QUIET_MS = 150;
const MAX_WAIT_MS = 1_000;
const MAX_PATHS = 200;

interface FolderWatcherOptions {
  readonly onChange: (change: FolderChange) => void;
  readonly watch?: FolderWatch | undefined;
}

export class FolderWatcher {
  private handle: WatchHandle | undefined;
  private readonly paths = new Set<string>();
  private overflow = false;
  private quiet: NodeJS.Timeout | undefined;
  private longest: NodeJS.Timeout | undefined;

  constructor(private readonly options: FolderWatcherOptions) {}

  get watching(): boolean {
    return this.handle !== undefined;
  }

  /** False when the system refuses. */
  start(folder: string): boolean {
    this.stop();
    const { watch = watchFolder, onChange } = this.options;
    const failed = (error: unknown) => {
      console.error(`Stopped watching ${folder}`, error);
      this.stop();
      onChange({ kind: "reset" });
    };
    try {
      this.handle = watch(folder, (name) => this.received(name), failed);
    } catch (error) {
      console.error(`Could not watch ${folder}`, error);
    }
    return this.watching;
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
