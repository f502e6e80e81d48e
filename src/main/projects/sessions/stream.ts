// The workspaces stream: the whole list when its members change, else only the open sessions that changed.
import type { SessionSummary, WorkspacesEvent, WorkspacesSnapshot } from "../../../shared/workspaces";
import { Stream } from "../../base/streams";

interface Listing {
  snapshot(): WorkspacesSnapshot;
  openSummaries(): SessionSummary[];
}

export class WorkspacesStream extends Stream<WorkspacesSnapshot, WorkspacesEvent> {
  /** By id, the JSON text of each open session as the windows heard of it last. */
  private told = new Map<string, string>();

  constructor(private readonly listing: Listing) {
    super("workspaces", null, () => listing.snapshot());
  }

  publishAll(): void {
    this.told = textsOf(this.listing.openSummaries());
    if (this.hasSubscribers()) this.publish({ kind: "reset", snapshot: this.read() });
  }

  publishOpen(): void {
    const open = this.listing.openSummaries();
    const before = this.told;
    if (open.length !== before.size || open.some(({ id }) => !before.has(id))) {
      this.publishAll();
      return;
    }
    this.told = textsOf(open);
    const sessions = open.filter(({ id }) => this.told.get(id) !== before.get(id));
    if (sessions.length > 0) this.publish({ kind: "sessions_changed", sessions });
  }
}

function textsOf(sessions: readonly SessionSummary[]): Map<string, string> {
  return new Map(sessions.map((session) => [session.id, JSON.stringify(session)]));
}
