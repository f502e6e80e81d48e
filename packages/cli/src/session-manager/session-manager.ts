// One session's tree of entries, and the file that it is appended to.
import { randomUUID } from "node:crypto";
import { dirname, join, resolve } from "node:path";
import { uuidv7 } from "@tolvan-ai/ai";
import { errorCode, type Sentence, samePath } from "@tolvan-ai/base";
import { APPROVAL_MODE_ENTRY } from "../api/decisions";
import { getAgentDir, placesAround } from "../environment";
import { untrustedEntry, withOwnSnapshots } from "./copy";
import {
  CURRENT_SESSION_VERSION,
  type EntryContent,
  LEAF_ENTRY,
  type SessionEntry,
  type SessionHeader,
  type SessionListItem,
  type TreeNode,
} from "./entries";
import { listAllSessions, sessionLister } from "./list";
import { defaultSessionDir, sessionFileName } from "./places";
import { loadSessionFile, type OpenEnd, readSessionFile, type StoredSession } from "./read";
import { titleWords } from "./text";
import { appendEntryLine, closeOpenEnd, writeSessionFile } from "./write";

function newHeader(cwd: string, parentSession?: string): SessionHeader {
  const timestamp = new Date().toISOString();
  return {
    type: "session",
    version: CURRENT_SESSION_VERSION,
    id: uuidv7(),
    timestamp,
    cwd,
    ...(parentSession && { parentSession }),
  };
}

/** A session that was only opened, given a model or a mode, leaves no file behind. */
function isWorthAFile(entry: SessionEntry): boolean {
  if (entry.type === "custom") return entry.customType.startsWith("tolvan.design-");
  // A goal is the user's own words too, and the first reply to it may take minutes.
  return entry.type === "message" || entry.type === "session_info" || titleWords(entry) !== "";
}

/** What is noted behind a run's last message, such as the files that it changed. None of it is said to the model. */
const NOTES: readonly string[] = ["custom", "usage", "label", "session_info", "model_change", "thinking_level_change"];

/** Not at a message of the user, a call or its result: what is noted there belongs to what comes next. */
function canEndRun(entry: SessionEntry): boolean {
  return entry.type !== "message" || (entry.message.role === "assistant" && entry.message.stopReason !== "toolUse");
}

function leafMark(parentId: string | null): SessionEntry {
  const timestamp = new Date().toISOString();
  return { type: "custom", id: randomUUID(), parentId, timestamp, customType: LEAF_ENTRY };
}

const OTHERS_WROTE: Sentence = { key: "notice.othersWrote" };

const byId = (entries: readonly SessionEntry[]) => new Map(entries.map((entry) => [entry.id, entry]));

export class SessionManager {
  private readonly listeners = new Set<(entry: SessionEntry) => void>();
  private file: string | undefined;
  private openEnd: OpenEnd | undefined;
  /** The file's length, as this manager left it. */
  private fileBytes: number | undefined;
  private warnings: readonly Sentence[] = [];
  private entries = new Map<string, SessionEntry>();
  private branch: SessionEntry[] = [];
  private name: string | undefined;
  // What callers were given stays as it was; these are made again at the first read after a change.
  private branchView: readonly SessionEntry[] | undefined;
  private entriesView: readonly SessionEntry[] | undefined;

  private constructor(
    private readonly cwd: string,
    /** Absent for a session in memory. */
    private readonly sessionDir: string | undefined,
    private header = newHeader(cwd),
  ) {}

  static create(cwd: string, sessionDir?: string): SessionManager {
    return new SessionManager(cwd, resolve(sessionDir ?? defaultSessionDir(cwd)));
  }

  /** `cwd` holds for this opening only; the file keeps its own. */
  static open(file: string, sessionDir?: string, cwd?: string): SessionManager {
    return SessionManager.holding(readSessionFile(file), file, sessionDir, cwd);
  }

  /** Like `open`, without holding up the event loop for a long file. */
  static async load(file: string, cwd?: string): Promise<SessionManager> {
    return SessionManager.holding(await loadSessionFile(file), file, undefined, cwd);
  }

  private static holding(stored: StoredSession, file: string, sessionDir?: string, cwd?: string): SessionManager {
    const { header, entries, leafId, fileBytes, warnings, openEnd } = stored;
    const manager = new SessionManager(cwd ?? header.cwd, resolve(sessionDir ?? dirname(file)), header);
    manager.hold(header, entries, resolve(file), leafId);
    manager.warnings = warnings;
    manager.openEnd = openEnd;
    manager.fileBytes = openEnd ? undefined : fileBytes;
    return manager;
  }

  static inMemory(cwd: string, _sessionDir?: undefined, entries: readonly SessionEntry[] = []): SessionManager {
    const manager = new SessionManager(cwd, undefined);
    manager.hold(manager.header, byId(entries), undefined);
    return manager;
  }

  static forkFrom(from: string | SessionManager, cwd: string, sessionDir?: string): SessionManager {
    const source = typeof from === "string" ? SessionManager.open(from) : from;
    const manager = SessionManager.create(cwd, sessionDir);
    manager.holdCopy(newHeader(cwd, source.file), source.getEntries(), source);
    manager.warnings = source.warnings;
    return manager;
  }

  static async importFrom(file: string, cwd: string, sessionDir?: string): Promise<SessionManager> {
    const source = await SessionManager.load(file);
    const manager = SessionManager.create(cwd, sessionDir);
    const placeOf = placesAround({ cwd, agentDir: getAgentDir() });
    const entries: SessionEntry[] = [];
    for (const entry of source.getEntries()) entries.push(await untrustedEntry(entry, placeOf));
    manager.holdCopy(newHeader(cwd), entries, source);
    manager.warnings = source.warnings;
    return manager;
  }

  static list(cwd: string, sessionDir?: string): Promise<SessionListItem[]> {
    return SessionManager.lister()(cwd, sessionDir);
  }

  /** As `list`, for many projects: a folder that several of them share is read once. */
  static lister(): (cwd: string, sessionDir?: string) => Promise<SessionListItem[]> {
    const list = sessionLister();
    return (cwd, sessionDir) => list(cwd, resolve(sessionDir ?? defaultSessionDir(cwd)));
  }

  static listAll(sessionDir: string): Promise<SessionListItem[]> {
    return listAllSessions(resolve(sessionDir));
  }

  getHeader(): SessionHeader {
    return this.header;
  }

  getSessionId(): string {
    return this.header.id;
  }

  getCwd(): string {
    return this.cwd;
  }

  getSessionDir(): string {
    return this.sessionDir ?? defaultSessionDir(this.cwd);
  }

  /** Absent until there is something worth keeping. */
  getSessionFile(): string | undefined {
    return this.file;
  }

  getSessionName(): string | undefined {
    return this.name;
  }

  /** On what was left out of a damaged file, and on what others have written to it. */
  getWarnings(): readonly Sentence[] {
    return this.warnings;
  }

  getLeafId(): string | null {
    return this.getLeafEntry()?.id ?? null;
  }

  getLeafEntry(): SessionEntry | undefined {
    return this.branch.at(-1);
  }

  /** The entry at which the conversation stands. Behind it, there may be notes down to the leaf. */
  getCurrentId(): string | null {
    return this.branch.findLast(({ type }) => !NOTES.includes(type))?.id ?? null;
  }

  getEntry(id: string): SessionEntry | undefined {
    return this.entries.get(id);
  }

  /** Root first, leaf last. */
  getBranch(): readonly SessionEntry[] {
    this.branchView ??= this.branch.slice();
    return this.branchView;
  }

  /** For a look that keeps nothing of the array: `getBranch` copies a long conversation after each change. */
  readBranch<Value>(look: (branch: readonly SessionEntry[]) => Value): Value {
    return look(this.branch);
  }

  /** All branches, in file order. */
  getEntries(): readonly SessionEntry[] {
    this.entriesView ??= [...this.entries.values()];
    return this.entriesView;
  }

  /** Where the conversation goes on after this entry. Without the notes on its last run, that could not be undone. */
  endOf(entryId: string): string {
    if (!canEndRun(this.require(entryId))) return entryId;
    let end = entryId;
    for (const { id, parentId, type } of this.entries.values()) {
      if (parentId === end && NOTES.includes(type)) end = id;
    }
    return end;
  }

  getTree(): TreeNode[] {
    const roots: TreeNode[] = [];
    const nodes = new Map<string | null, TreeNode>();
    for (const entry of this.entries.values()) {
      const node: TreeNode = { entry, children: [] };
      (nodes.get(entry.parentId)?.children ?? roots).push(node);
      nodes.set(entry.id, node);
      if (entry.type !== "label") continue;
      const target = nodes.get(entry.targetId);
      if (target && entry.label) Object.assign(target, { label: entry.label, labelTimestamp: entry.timestamp });
      else if (target) {
        delete target.label;
        delete target.labelTimestamp;
      }
    }
    return roots;
  }

  /** The listener hears of each entry once it is on disk. */
  onAppend(listener: (entry: SessionEntry) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Hangs the entry below the leaf and makes it the leaf. When it cannot be written, this throws and nothing changes. */
  append(content: EntryContent): SessionEntry {
    const place = {
      type: content.type,
      id: this.newId(),
      parentId: this.getLeafId(),
      timestamp: new Date().toISOString(),
    };
    const entry: SessionEntry = { ...place, ...content };
    this.write(entry);
    this.entries.set(entry.id, entry);
    this.branch.push(entry);
    this.branchView = undefined;
    this.entriesView = undefined;
    if (entry.type === "session_info") this.name = entry.name || undefined;
    for (const listener of [...this.listeners]) listener(entry);
    return entry;
  }

  appendCustomEntry(customType: string, data?: unknown): string {
    return this.append({ type: "custom", customType, data }).id;
  }

  appendLabelChange(entryId: string, label: string | null): string {
    return this.append({ type: "label", targetId: this.require(entryId).id, label }).id;
  }

  appendSessionInfo(name: string): string {
    return this.append({ type: "session_info", name: name.trim() }).id;
  }

  /** The next entry hangs below this one; with null it starts a new root. Also after a reopening. */
  moveLeaf(entryId: string | null): void {
    if (entryId !== null) this.require(entryId);
    this.write(leafMark(entryId));
    this.standAt(entryId);
  }

  /**
   * From now on this manager holds a new session with the path from the root through the entry, in the latest approval
   * mode. That of the entry's time may let run unasked what the user wants to be asked about by now.
   */
  createBranchedSession(entryId: string): void {
    const mode = this.getEntries().findLast((one) => one.type === "custom" && one.customType === APPROVAL_MODE_ENTRY);
    this.standAt(entryId);
    this.holdCopy(newHeader(this.cwd, this.file), this.getBranch(), this);
    if (mode?.type === "custom" && !this.entries.has(mode.id)) this.appendCustomEntry(mode.customType, mode.data);
  }

  newSession(options: { readonly parentSession?: string } = {}): void {
    this.hold(newHeader(this.cwd, options.parentSession), new Map(), undefined);
  }

  /** Writes the current branch as a session file of its own. */
  exportJsonl(file: string): void {
    if (this.file && samePath(file, this.file)) {
      throw new Error("A session cannot be exported onto its own file.");
    }
    const entries = withOwnSnapshots(this.branch, this.file, resolve(file));
    writeSessionFile(file, newHeader(this.cwd), entries, { shared: true });
  }

  private standAt(entryId: string | null): void {
    this.branch = entryId === null ? [] : this.pathTo(this.require(entryId));
    this.branchView = undefined;
  }

  /** Without a leaf the session stands at its last entry. */
  private hold(
    header: SessionHeader,
    entries: Map<string, SessionEntry>,
    file: string | undefined,
    leafId?: string | null,
  ): void {
    this.header = header;
    this.entries = entries;
    this.file = file;
    this.openEnd = undefined;
    this.fileBytes = undefined;
    this.warnings = [];
    this.entriesView = undefined;
    const all = this.getEntries();
    this.name = all.findLast((entry) => entry.type === "session_info")?.name || undefined;
    this.standAt(leafId === undefined ? (all.at(-1)?.id ?? null) : leafId);
  }

  /** The copy stands where its source does. */
  private holdCopy(header: SessionHeader, entries: readonly SessionEntry[], source: SessionManager): void {
    const leafId = source.getLeafId();
    if (this.sessionDir === undefined || !entries.some(isWorthAFile)) {
      this.hold(header, byId(entries), undefined, leafId);
      return;
    }
    const file = join(this.sessionDir, sessionFileName(header));
    const copies = withOwnSnapshots(entries, source.file, file);
    const isAtEnd = copies.at(-1)?.id === leafId;
    writeSessionFile(file, header, isAtEnd ? copies : [...copies, leafMark(leafId)]);
    this.hold(header, byId(copies), file, leafId);
  }

  private write(entry: SessionEntry): void {
    if (this.sessionDir === undefined) return;
    if (this.file ? this.appendLine(this.file, entry) : !isWorthAFile(entry)) return;
    const file = this.file ?? join(this.sessionDir, sessionFileName(this.header));
    writeSessionFile(file, this.header, [...this.entries.values(), entry]);
    this.file = file;
    this.openEnd = undefined;
    this.fileBytes = undefined;
  }

  /** False when the file was removed under the open session. */
  private appendLine(file: string, entry: SessionEntry): boolean {
    try {
      if (this.openEnd) closeOpenEnd(file, this.openEnd);
      this.openEnd = undefined;
      const { before, after } = appendEntryLine(file, entry);
      const isOthers = this.fileBytes !== undefined && before !== this.fileBytes;
      if (isOthers) this.warnings = [...new Set([...this.warnings, OTHERS_WROTE])];
      this.fileBytes = after;
      return true;
    } catch (error) {
      if (errorCode(error) === "ENOENT") return false;
      throw error;
    }
  }

  private pathTo(leaf: SessionEntry): SessionEntry[] {
    const path = [leaf];
    // Parents stand before their children, so one pass backwards finds them all.
    let wanted = leaf.parentId;
    for (const entry of this.getEntries().toReversed()) {
      if (entry.id !== wanted) continue;
      path.push(entry);
      wanted = entry.parentId;
    }
    return path.reverse();
  }

  private require(entryId: string): SessionEntry {
    const entry = this.entries.get(entryId);
    if (!entry) throw new Error(`The session has no entry ${entryId}.`);
    return entry;
  }

  private newId(): string {
    for (;;) {
      const id = randomUUID().slice(0, 8);
      if (!this.entries.has(id)) return id;
    }
  }
}
