// The files of a session's folder, and those of them that have a tab in its panel.
import type { FolderChange, FolderWatchState, LineRange } from "../../../shared/files";
import type { ComparisonMode, ComparisonTarget, OpenFile } from "../../../shared/session";
import { Stream } from "../../base/streams";
import { FileService } from "../../files/file-service";
import type { FolderFiles, SessionHub } from "./options";
import type { SessionPanel } from "./panel";

/** Counted for all sessions: one that was closed at rest opens again with the tabs that it had. */
let openings = 0;

export class SessionFiles {
  readonly service: FolderFiles;
  private changes: Stream<FolderWatchState, FolderChange> | undefined;

  constructor(
    private readonly session: SessionHub,
    private readonly panel: SessionPanel,
  ) {
    this.service =
      session.remote?.files ??
      new FileService({
        ...session.options.files,
        cwd: () => session.folder,
        onChange: (change) => this.changes?.publish(change),
      });
  }

  /** The folder is watched while a window follows this. */
  get stream(): Stream<FolderWatchState, FolderChange> {
    const { service } = this;
    const read = () => ({ folder: service.folder, watching: service.watching });
    const followed = (follows: boolean) => (follows ? service.follow() : service.unfollow());
    this.changes ??= new Stream("files", this.session.id, read, followed);
    return this.changes;
  }

  /** With unsaved edits, a file opens also when it is gone. */
  async open(path: string, lines: LineRange | null, edited = false): Promise<void> {
    const current = edited ? await this.currentPath(path) : (await this.service.file(path)).path;
    this.panel.open(this.keep({ path: current ?? path, lines }));
  }

  /** For the agent. Gives the file's path in the folder. */
  async show(path: string, lines: LineRange | null): Promise<string> {
    const file = await this.service.file(path);
    this.panel.show(this.keep({ path: file.path, lines }));
    return file.path;
  }

  async openComparison(path: string, target: ComparisonTarget, mode: ComparisonMode): Promise<void> {
    const current = target.canOpenCurrent ? await this.currentPath(path) : undefined;
    const comparison = { ...target, canOpenCurrent: current !== undefined };
    this.panel.open(this.keep({ path: current ?? path, lines: null, comparison, mode: current ? mode : "comparison" }));
  }

  async comparisonMode(path: string, mode: ComparisonMode): Promise<void> {
    const file = this.find(path);
    if (!file?.comparison || (mode === "file" && !file.comparison.canOpenCurrent)) {
      throw new Error("This tab cannot switch to that mode.");
    }
    if (mode === "file") await this.service.file(path);
    this.keep({ ...file, mode });
  }

  comparison(path: string): ComparisonTarget {
    const comparison = this.find(path)?.comparison;
    if (!comparison) throw new Error("This tab has no comparison.");
    return comparison;
  }

  forget(path: string): void {
    this.session.publish({ kind: "files", files: { open: this.others(path) } });
  }

  /**
   * Tolvan may have changed the folder's files. Nothing watches a folder on a server, where an open file would go on
   * showing its old text. While the link is down the panes keep what they show, and must not bring it up by reading.
   */
  worked(): void {
    if (!this.session.remote?.isConnected()) return;
    this.service.moved();
    this.changes?.publish({ kind: "reset" });
  }

  /** The session has another id, and maybe another folder. */
  moved(): void {
    this.changes = undefined;
    this.service.moved();
  }

  /** Undefined for a file that is gone. */
  private async currentPath(path: string): Promise<string | undefined> {
    try {
      return (await this.service.file(path)).path;
    } catch {
      return undefined;
    }
  }

  private keep(file: Omit<OpenFile, "seq">) {
    openings += 1;
    this.session.publish({ kind: "files", files: { open: [...this.others(file.path), { ...file, seq: openings }] } });
    return { kind: "file", path: file.path } as const;
  }

  private find(path: string): OpenFile | undefined {
    return this.session.snapshot.files.open.find((file) => file.path === path);
  }

  private others(path: string): OpenFile[] {
    return this.session.snapshot.files.open.filter((file) => file.path !== path);
  }
}
