// All sessions of all workspaces, open or stored, and what is done to one as a whole.
import { existsSync, statSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { samePath, UserError } from "@tolvan-ai/base";
import { exportHtml, SessionManager, snapshotDirOf } from "@tolvan-ai/cli";
import { quitQuestion } from "../../../shared/app-shell";
import type { ApprovalTier } from "../../../shared/decisions";
import type { ModelRef } from "../../../shared/models";
import { isMidRun, NO_MESSAGE, type OpenSessionInfo } from "../../../shared/session";
import type { SessionDetails } from "../../../shared/session-details";
import { inWords, type Translate } from "../../../shared/strings";
import type {
  FileMatch,
  ForkPoint,
  ForkResult,
  OpenOutcome,
  RunLocation,
  SearchResults,
  SessionMatch,
  SessionSummary,
  WorkspacesSnapshot,
} from "../../../shared/workspaces";
import { measureEntries } from "../../conversation/session-details";
import type { FileIndex } from "../../files/file-index";
import type { DesktopStore, Workspace } from "../../frame/store";
import type { VouchedFor } from "../../git/git";
import type { SessionHost } from "../../session/session-host";
import type { CatalogEntry, SessionCatalog, SessionLocation } from "../session-catalog";
import { addWorktree, removeWorkspace, requireWorkspace, workspaceLocations } from "../workspaces";
import { changeFlags, dropFlags, type FlagChanges, flagsOf } from "./flags";
import { type ForkPosition, forkFile, forkPoints } from "./fork";
import { locationFolder } from "./location";
import { openSummary, workspacesSnapshot } from "./snapshot";
import { WorkspacesStream } from "./stream";

const REFRESH_ON_FOCUS_MS = 30_000;
const SEARCH_LIMIT = 20;
/** What the files of the open sessions may have together. In memory each takes up to twice its size. */
const OPEN_BYTES = 120 * 2 ** 20;
/** What those at rest may have beside any others: to close small ones at each click would free next to nothing. */
const REST_BYTES = 20 * 2 ** 20;

/** What the workspaces on servers need of this computer. */
export interface RemoteFolders {
  /** Where the files of a server's sessions are kept. */
  sessionDir(serverId: string): string;
  /** Makes the local folder that stands in for a remote one, and gives its path. */
  standIn(serverId: string, path: string): Promise<string>;
}

export interface DirectoryOptions {
  readonly store: DesktopStore;
  readonly host: SessionHost;
  readonly catalog: SessionCatalog;
  readonly files: FileIndex;
  readonly vouchedFor?: VouchedFor;
  readonly trash: (path: string) => Promise<void>;
  readonly t: Translate;
  /** Without it a remote workspace keeps its record, but no session runs in it. */
  readonly remote?: RemoteFolders;
}

interface SessionPlace {
  readonly workspaceId: string;
  readonly cwd: string;
  /** Absent for an open session that was never saved. */
  readonly file: string | undefined;
}

function isFolder(path: string): boolean {
  return existsSync(path) && statSync(path).isDirectory();
}

/** A server's folder is known by the mirror that it had at first, which is gone once the data was moved away. */
function canRunIn({ remote }: Workspace, folder: string): boolean {
  return remote !== undefined || isFolder(folder);
}

function fileBytes(sessions: readonly { readonly file: string | undefined }[]): number {
  const sizes = sessions.map(({ file }) => file && statSync(file, { throwIfNoEntry: false })?.size);
  return sizes.reduce<number>((sum, size) => sum + (size || 0), 0);
}

export class SessionDirectory {
  readonly stream = new WorkspacesStream(this);
  private readonly store: DesktopStore;
  private readonly host: SessionHost;
  private readonly catalog: SessionCatalog;

  constructor(private readonly options: DirectoryOptions) {
    this.store = options.store;
    this.host = options.host;
    this.catalog = options.catalog;
  }

  snapshot(): WorkspacesSnapshot {
    return workspacesSnapshot(this.store, this.openSummaries(), this.catalog, this.options.t("workspace.default"));
  }

  openSummaries(): SessionSummary[] {
    return this.host.list().map((session) => openSummary(this.store, session, this.catalog));
  }

  /** Gives why some sessions could not be listed. It never rejects: the change that asked for the listing has happened. */
  async refresh(): Promise<unknown> {
    const failure = await this.catalog.refresh(this.locations());
    if (failure) console.error("Failed to list the sessions", failure);
    this.stream.publishAll();
    return failure;
  }

  /** Another program may have written sessions while the user was away. */
  refreshOnFocus(): void {
    if (this.catalog.isOlderThan(REFRESH_ON_FOCUS_MS)) void this.refresh();
  }

  async create(
    workspaceId: string,
    location: RunLocation,
    model: ModelRef | null,
    approval: { readonly tier: ApprovalTier | null; readonly plan: boolean },
  ): Promise<string> {
    const folder = await locationFolder(await this.prepareToRun(workspaceId), location, this.options.vouchedFor);
    addWorktree(this.store, workspaceId, folder);
    return this.host.create(workspaceId, folder, model, approval);
  }

  async open(id: string): Promise<OpenOutcome> {
    const open = this.host.find(id);
    if (open) {
      open.expectPage();
      return { kind: "opened" };
    }
    // The search reads the files anew, and may have found what another program wrote since the last refresh.
    if (!this.catalog.get(id)) await this.refresh();
    const { path, cwd, workspaceId } = this.stored(id);
    if (!canRunIn(await this.prepare(workspaceId), cwd)) return { kind: "missing-folder", folder: cwd };
    await this.host.open(path, workspaceId);
    this.closeUnseen().catch((error: unknown) => console.error("Sessions at rest could not be closed", error));
    return { kind: "opened" };
  }

  /** Opens a session whose folder is gone in a workspace's folder: itself, for this once, or a fork of it. */
  async relocate(id: string, workspaceId: string, how: "continue" | "fork"): Promise<string> {
    const { path } = this.stored(id);
    const { folder } = await this.prepareToRun(workspaceId);
    return how === "continue" ? this.host.open(path, workspaceId, folder) : this.adoptCopy(path, workspaceId, folder);
  }

  async rename(id: string, name: string): Promise<void> {
    await this.host.inTurn(this.locate(id).file ?? id, async () => {
      const open = this.host.find(id);
      if (open) open.rename(name);
      else (await SessionManager.load(this.stored(id).path)).appendSessionInfo(name);
    });
    void this.refresh();
  }

  /** The windows hear of the change even when it could not be saved: it holds for this run. */
  setFlags(id: string, changes: FlagChanges): void {
    try {
      changeFlags(this.store, id, changes);
    } finally {
      if (this.host.isOpen(id)) this.stream.publishOpen();
      else this.stream.publishAll();
    }
  }

  markRead(id: string): void {
    this.mark(id, false);
  }

  markUnread(id: string): void {
    this.mark(id, true);
  }

  /** Where the folder is gone, this and `fork` give the session itself: opening it asks where to run, and offers a copy. */
  async clone(id: string): Promise<string> {
    if (await this.needsFolder(id)) return id;
    const { workspaceId, cwd, file } = this.locate(id);
    return file ? this.adoptCopy(file, workspaceId, cwd) : this.host.create(workspaceId, cwd);
  }

  async forkPoints(id: string): Promise<readonly ForkPoint[]> {
    const manager = this.host.find(id)?.agent.sessionManager ?? (await SessionManager.load(this.stored(id).path));
    return forkPoints(manager.getBranch());
  }

  async fork(id: string, entryId: string, position: ForkPosition): Promise<ForkResult> {
    if (await this.needsFolder(id)) return { sessionId: id, ...NO_MESSAGE };
    const place = this.locate(id);
    const { manager, message } = await forkFile(place, entryId, position);
    return { sessionId: await this.host.adopt(place.workspaceId, manager), ...message };
  }

  /** The titles of a workspace's sessions in which something goes on that would end with them. */
  async atWorkIn(workspaceId: string): Promise<string[]> {
    const open = this.host.list().filter((session) => session.workspaceId === workspaceId);
    const titles = open.map(async ({ id, title }) => {
      const session = this.host.session(id);
      const isAtWork = quitQuestion([session.activity()]) !== null || (await session.programs()).length > 0;
      return isAtWork ? [title ?? this.options.t("session.untitled")] : [];
    });
    return (await Promise.all(titles)).flat();
  }

  /** The open sessions of a workspace that is to go. Fails during a run, so ask it before the user is asked anything. */
  removable(workspaceId: string): OpenSessionInfo[] {
    const open = this.host.list().filter((session) => session.workspaceId === workspaceId);
    if (open.some(({ state }) => isMidRun(state))) throw new UserError({ key: "failure.projectRuns" });
    return open;
  }

  /** Takes a workspace off the list and closes its sessions, which nobody could see or stop afterwards. */
  async removeWorkspace(workspaceId: string): Promise<void> {
    const open = this.removable(workspaceId);
    try {
      removeWorkspace(this.store, workspaceId);
    } finally {
      // A removal that could not be saved holds for this run all the same.
      const removed = !this.store.state.workspaces.some(({ id }) => id === workspaceId);
      // With its project a session may come back, and with it the files whose edits are not saved.
      const closing = removed ? open.map(({ id }) => this.host.layAside(this.host.session(id))) : [];
      this.stream.publishAll();
      await Promise.all(closing);
    }
  }

  async delete(id: string): Promise<void> {
    if (isMidRun(this.host.find(id)?.describe().state ?? "idle")) {
      throw new UserError({ key: "failure.sessionRuns" });
    }
    await this.host.remove(id, this.locate(id).file, (file) => this.trashFile(file));
    this.catalog.forget(id);
    this.stream.publishAll();
    dropFlags(this.store, id);
  }

  /** A stored session is opened for it, and stays open. One whose folder is gone is only read. */
  async export(id: string, format: "html" | "jsonl", file: string): Promise<void> {
    if ((await this.open(id)).kind === "opened") return this.host.session(id).export(format, file);
    const stored = await SessionManager.load(this.stored(id).path);
    return format === "html"
      ? exportHtml(stored, file, (sentences) => inWords(sentences, this.options.t))
      : stored.exportJsonl(file);
  }

  async importFile(file: string, workspaceId: string): Promise<string> {
    const { folder } = await this.prepareToRun(workspaceId);
    return this.host.importFile(file, workspaceId, folder);
  }

  async details(id: string): Promise<SessionDetails> {
    const open = this.host.find(id);
    if (open) return open.details();
    const { title, path, cwd, workspaceId } = this.stored(id);
    const { remote } = requireWorkspace(this.store, workspaceId);
    const measure = measureEntries((await SessionManager.load(path)).getEntries());
    return { id, title, cwd: remote?.path ?? cwd, file: path, ...measure, cacheWarming: null };
  }

  cwd(id: string): string {
    return this.locate(id).cwd;
  }

  workspaceOf(id: string): string {
    return this.locate(id).workspaceId;
  }

  /** A session, open or not, that runs in the folder. */
  sessionIn(folder: string): string | null {
    // Comparing asks the disk, and thousands of sessions share a few folders.
    const { sessions } = this.snapshot();
    const same = [...new Set(sessions.map(({ cwd }) => cwd))].find((cwd) => samePath(cwd, folder));
    return sessions.find(({ cwd }) => cwd === same)?.id ?? null;
  }

  async search(text: string, workspaceId: string | null): Promise<SearchResults> {
    if (text.trim() === "") return { sessions: [], files: [] };
    const workspaces = this.store.state.workspaces.filter(
      ({ id, archivedAt }) => archivedAt === undefined && (workspaceId === null || id === workspaceId),
    );
    const [sessions, files] = await Promise.all([
      this.searchSessions(text, workspaces),
      this.searchFiles(text, workspaces),
    ]);
    return { sessions, files };
  }

  /** Nobody asked for this, so a state file that cannot be written must not keep a session from showing or ending. */
  private mark(id: string, unread: boolean): void {
    if ((flagsOf(this.store, id).unread ?? false) === unread) return;
    try {
      this.setFlags(id, { unread });
    } catch (error) {
      console.error(`The unread mark of session ${id} could not be saved`, error);
    }
  }

  /** Memory is for the conversations that somebody looks at. A click opens the others again. */
  private async closeUnseen(): Promise<void> {
    if (!this.isTooMuchOpen()) return;
    // Those that began after the last listing would leave the list.
    await this.refresh();
    const closing: Promise<void>[] = [];
    for (const session of this.host.atRest()) {
      if (!this.isTooMuchOpen()) break;
      const { id, workspaceId } = session;
      const stored = this.catalog.get(id);
      if (stored?.workspaceId !== workspaceId) continue;
      if (canRunIn(requireWorkspace(this.store, workspaceId), stored.cwd)) closing.push(this.host.layAside(session));
    }
    await Promise.all(closing);
  }

  private isTooMuchOpen(): boolean {
    if (fileBytes(this.host.list()) <= OPEN_BYTES) return false;
    // Asked last, since it has servers tell what still runs there.
    return fileBytes(this.host.atRest().map((session) => session.describe())) > REST_BYTES;
  }

  private async searchSessions(text: string, workspaces: readonly Workspace[]): Promise<SessionMatch[]> {
    const matches = await this.catalog.search(text, this.locations(workspaces), SEARCH_LIMIT);
    return matches.map(({ entry: { id, workspaceId, title, modified }, excerpt }) => {
      const archived = flagsOf(this.store, id).archivedAt !== undefined;
      return { id, workspaceId, title, excerpt, modified, archived };
    });
  }

  private async searchFiles(text: string, workspaces: readonly Workspace[]): Promise<FileMatch[]> {
    const found: FileMatch[] = [];
    for (const { id, folder, remote } of workspaces) {
      // The empty folder that stands in for a server's would be kept as the list of that one's files.
      if (found.length >= SEARCH_LIMIT || remote || !isFolder(folder)) continue;
      const paths = await this.options.files.search(folder, text, SEARCH_LIMIT - found.length);
      found.push(...paths.map((path) => ({ workspaceId: id, path })));
    }
    return found;
  }

  /** Also those that are gone: a folder was renamed or its disk is away, and its conversations are still here. */
  private locations(workspaces: readonly Workspace[] = this.store.state.workspaces): SessionLocation[] {
    return workspaces.flatMap((workspace) =>
      workspaceLocations(workspace).map((cwd) => ({
        workspaceId: workspace.id,
        cwd,
        sessionDir: this.sessionDir(workspace),
      })),
    );
  }

  private sessionDir(workspace: Workspace): string | undefined {
    return workspace.remote && this.options.remote?.sessionDir(workspace.remote.machine.serverId);
  }

  /** Makes the folders that are ours to make: the default workspace's, and a remote one's stand-in. */
  private async prepare(workspaceId: string): Promise<Workspace> {
    const workspace = requireWorkspace(this.store, workspaceId);
    if (workspace.default) await mkdir(workspace.folder, { recursive: true });
    if (!workspace.remote) return workspace;
    if (!this.options.remote) throw new Error(`No server ${workspace.remote.machine.serverId}.`);
    await this.options.remote.standIn(workspace.remote.machine.serverId, workspace.remote.path);
    return workspace;
  }

  /** Refuses a folder that is gone: nothing that the agent does in it would go anywhere. */
  private async prepareToRun(workspaceId: string): Promise<Workspace> {
    const workspace = await this.prepare(workspaceId);
    if (canRunIn(workspace, workspace.folder)) return workspace;
    // The windows still list it as it was.
    this.stream.publishAll();
    throw new UserError({ key: "recovery.folderGone", values: { folder: workspace.folder } });
  }

  /** Whether a stored session's folder is gone. An open session cannot be moved, so for that it is a failure. */
  private async needsFolder(id: string): Promise<boolean> {
    const { workspaceId, cwd } = this.locate(id);
    if (canRunIn(await this.prepare(workspaceId), cwd)) return false;
    if (this.host.isOpen(id)) throw new UserError({ key: "recovery.folderGone", values: { folder: cwd } });
    return true;
  }

  private async adoptCopy(file: string, workspaceId: string, folder: string): Promise<string> {
    const sessionDir = this.sessionDir(requireWorkspace(this.store, workspaceId));
    return this.host.adopt(workspaceId, SessionManager.forkFrom(await SessionManager.load(file), folder, sessionDir));
  }

  private async trashFile(file: string): Promise<void> {
    for (const path of [file, snapshotDirOf(file)]) {
      if (existsSync(path)) await this.options.trash(path);
    }
  }

  private stored(id: string): CatalogEntry {
    const entry = this.catalog.get(id);
    if (!entry) throw new Error(`No session ${id}.`);
    return entry;
  }

  private locate(id: string): SessionPlace {
    const open = this.host.find(id);
    if (open) return open.describe();
    const { workspaceId, cwd, path } = this.stored(id);
    return { workspaceId, cwd, file: path };
  }
}
