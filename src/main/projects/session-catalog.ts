// The stored sessions of every workspace location, and the search through their titles and messages.
import { setImmediate } from "node:timers/promises";
import { type SessionListItem, SessionManager } from "@tolvan-ai/cli";
import { collapseSpace, messageTitle } from "../conversation/message-text";

const SEARCH_CACHE_MS = 30_000;
const EXCERPT_REACH = 40;
/** So many characters are searched before the running sessions get their turn. */
const SEARCH_STRETCH = 2_000_000;

export interface SessionLocation {
  readonly workspaceId: string;
  readonly cwd: string;
  /** Without it, the runtime's own folder for `cwd`. */
  readonly sessionDir: string | undefined;
}

export interface CatalogEntry {
  readonly id: string;
  readonly path: string;
  /** As the file records it. */
  readonly cwd: string;
  readonly workspaceId: string;
  readonly title: string | null;
  readonly modified: number;
  readonly messageCount: number;
}

export interface CatalogMatch {
  readonly entry: CatalogEntry;
  /** Null when the title matched. */
  readonly excerpt: string | null;
}

interface Listed {
  readonly entry: CatalogEntry;
  readonly readText: () => Promise<string>;
}

function toEntry(session: SessionListItem, workspaceId: string): CatalogEntry {
  const { id, path, cwd, name, firstMessage, modified, messageCount } = session;
  const title = name ?? messageTitle(firstMessage);
  return { id, path, cwd, workspaceId, title, modified: modified.getTime(), messageCount };
}

/**
 * A session that two locations list counts once, for the later one. `failures` has, by workspace, why a location could
 * not be listed: it must not hide the others.
 */
async function listAll(locations: readonly SessionLocation[]) {
  const listed = new Map<string, Listed>();
  const failures = new Map<string, unknown>();
  const list = SessionManager.lister();
  for (const { workspaceId, cwd, sessionDir } of locations) {
    try {
      for (const session of await list(cwd, sessionDir)) {
        listed.set(session.id, { entry: toEntry(session, workspaceId), readText: session.allMessagesText });
      }
    } catch (error) {
      failures.set(workspaceId, error);
    }
  }
  return { listed: [...listed.values()], failures };
}

function excerptAround(text: string, index: number, length: number): string {
  const start = Math.max(0, index - EXCERPT_REACH);
  const end = Math.min(text.length, index + length + EXCERPT_REACH);
  return `${start > 0 ? "…" : ""}${collapseSpace(text.slice(start, end))}${end < text.length ? "…" : ""}`;
}

export class SessionCatalog {
  private entries = new Map<string, CatalogEntry>();
  private refreshing: { readonly locations: string; readonly done: Promise<unknown> } | undefined;
  private refreshedAt = 0;
  /** Deleted since the running read began, which may have met them before. */
  private readonly forgotten = new Set<string>();
  private searchedFor = "";
  private searchCache:
    | { readonly at: number; readonly locations: string; readonly sessions: Promise<Listed[]> }
    | undefined;

  list(): CatalogEntry[] {
    return [...this.entries.values()];
  }

  get(id: string): CatalogEntry | undefined {
    return this.entries.get(id);
  }

  forget(id: string): void {
    this.entries.delete(id);
    this.forgotten.add(id);
    this.searchCache = undefined;
  }

  /**
   * Gives why a location could not be listed. Shares a running read of the same locations; one of others, which would
   * miss a new project, is waited for.
   */
  refresh(locations: readonly SessionLocation[]): Promise<unknown> {
    const key = JSON.stringify(locations);
    const running = this.refreshing;
    if (running?.locations === key) return running.done;
    const read = () => this.read(locations);
    const done: Promise<unknown> = (running ? running.done.then(read) : read()).finally(() => {
      if (this.refreshing?.done === done) this.refreshing = undefined;
    });
    this.refreshing = { locations: key, done };
    return done;
  }

  isOlderThan(maxAgeMs: number): boolean {
    return Date.now() - this.refreshedAt >= maxAgeMs;
  }

  /** The newest sessions first. */
  async search(text: string, locations: readonly SessionLocation[], limit: number): Promise<CatalogMatch[]> {
    if (text.trim() === "") return [];
    // Lower-casing every message instead would copy them all at each key, and shift the places behind an "İ".
    const query = new RegExp(text.trim().replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "i");
    this.searchedFor = text;
    const matches: CatalogMatch[] = [];
    let searched = 0;
    for (const { entry, readText } of await this.searchable(locations)) {
      if (matches.length >= limit || this.isOutdated(text)) break;
      if (query.test(entry.title ?? "")) {
        matches.push({ entry, excerpt: null });
        continue;
      }
      const words = await readText();
      const found = query.exec(words);
      if (found) matches.push({ entry, excerpt: excerptAround(words, found.index, found[0].length) });
      searched += words.length;
      if (searched < SEARCH_STRETCH) continue;
      searched = 0;
      await setImmediate();
    }
    return matches;
  }

  /** Whether the user has typed on since: nobody waits for the older sessions' files to be read for this text. */
  private isOutdated(text: string): boolean {
    const latest = this.searchedFor;
    return text !== latest && (text.startsWith(latest) || latest.startsWith(text));
  }

  /** Of a workspace that cannot be listed, the sessions that were known stay. */
  private async read(locations: readonly SessionLocation[]): Promise<unknown> {
    this.forgotten.clear();
    const { listed, failures } = await listAll(locations);
    const known = this.list().filter(({ workspaceId }) => failures.has(workspaceId));
    const entries = [...known, ...listed.map(({ entry }) => entry)];
    this.entries = new Map(entries.filter(({ id }) => !this.forgotten.has(id)).map((entry) => [entry.id, entry]));
    this.refreshedAt = Date.now();
    return [...failures.values()][0];
  }

  /** One listing serves the searches that follow each other while a word is typed. */
  private searchable(locations: readonly SessionLocation[]): Promise<Listed[]> {
    const key = JSON.stringify(locations);
    const cached = this.searchCache;
    if (cached?.locations === key && Date.now() - cached.at < SEARCH_CACHE_MS) return cached.sessions;
    const sessions = listAll(locations).then(({ listed }) =>
      listed.sort((a, b) => b.entry.modified - a.entry.modified),
    );
    this.searchCache = { at: Date.now(), locations: key, sessions };
    return sessions;
  }
}
