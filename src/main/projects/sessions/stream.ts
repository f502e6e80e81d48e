// The workspaces stream: the whole list when its members change, else only the sessions that changed.
import type { SessionSummary, WorkspacesEvent, WorkspacesSnapshot } from "../../../shared/workspaces";
import { Stream } from "../../base/streams";

interface Listing {
  snapshot(): WorkspacesSnapshot;
  openSummaries(): SessionSummary[];
}

/** In whatever order: the windows sort the sessions themselves. */
const idsOf = (sessions: readonly SessionSummary[]) =>
  sessions
    .map(({ id }) => id)
    .sort()
    .join();

export class WorkspacesStream extends Stream<WorkspacesSnapshot, WorkspacesEvent> {
  /** What the windows heard last: the JSON text of each session by id, and that of the list without them. */
  private told = new Map<string, string>();
  private toldList = "";
  private toldOpen = "";

  constructor(private readonly listing: Listing) {
    super("workspaces", null, () => listing.snapshot());
  }

  publishAll(): void {
    const snapshot = this.read();
    const list = JSON.stringify([snapshot.workspaces, idsOf(snapshot.sessions)]);
    const isSameList = list === this.toldList;
    if (!isSameList) this.told.clear();
    this.toldList = list;
    this.toldOpen = idsOf(this.listing.openSummaries());
    const sessions = this.changed(snapshot.sessions);
    if (!isSameList) this.publish({ kind: "reset", snapshot });
    else if (sessions.length > 0) this.publish({ kind: "sessions_changed", sessions });
  }

  publishOpen(): void {
    const open = this.listing.openSummaries();
    if (idsOf(open) !== this.toldOpen) {
      this.publishAll();
      return;
    }
    const sessions = this.changed(open);
    if (sessions.length > 0) this.publish({ kind: "sessions_changed", sessions });
  }

  private changed(sessions: readonly SessionSummary[]): SessionSummary[] {
    return sessions.filter((session) => {
      const text = JSON.stringify(session);
      const isNews = this.told.get(session.id) !== text;
      this.told.set(session.id, text);
      return isNews;
    });
  }
}
