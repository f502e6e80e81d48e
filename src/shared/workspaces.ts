// Workspaces and their sessions as the page sees them: the workspaces stream, and the answers about whole sessions.
import type { SessionState, WrittenMessage } from "./session";

export interface WorkspaceView {
  readonly id: string;
  /** For a remote workspace, the local folder that stands in for the remote one. */
  readonly folder: string;
  readonly name: string;
  readonly icon: string;
  readonly color: string;
  /** The folder of a local project is gone. */
  readonly missing: boolean;
  readonly isDefault: boolean;
  readonly pinned: boolean;
  readonly archivedAt: number | null;
  readonly remote: { readonly machineId: string; readonly path: string } | null;
}

export interface SessionSummary {
  readonly id: string;
  readonly workspaceId: string;
  readonly title: string | null;
  readonly state: SessionState;
  readonly cwd: string;
  readonly modified: number;
  readonly messageCount: number;
  readonly pinned: boolean;
  readonly pinnedInWorkspace: boolean;
  readonly unread: boolean;
  readonly archivedAt: number | null;
}

export interface WorkspacesSnapshot {
  /** Archived ones included. */
  readonly workspaces: readonly WorkspaceView[];
  /** The open sessions in opening order, then the stored ones. */
  readonly sessions: readonly SessionSummary[];
}

/** Runs start, wait and end all the time; such a change carries the open sessions and not the thousands of stored ones. */
export type WorkspacesEvent =
  | { readonly kind: "reset"; readonly snapshot: WorkspacesSnapshot }
  | { readonly kind: "sessions_changed"; readonly sessions: readonly SessionSummary[] };

/** The lists after one event. The workspaces, and the sessions that the event does not carry, keep their identity. */
export function applyWorkspacesEvent(snapshot: WorkspacesSnapshot, event: WorkspacesEvent): WorkspacesSnapshot {
  if (event.kind === "reset") return event.snapshot;
  const changed = new Map(event.sessions.map((session) => [session.id, session]));
  return { ...snapshot, sessions: snapshot.sessions.map((session) => changed.get(session.id) ?? session) };
}

export interface WorkspaceSites {
  readonly workspaceId: string;
  readonly name: string;
  readonly sites: readonly string[];
}

/** Where a new session runs. */
export type RunLocation =
  | { readonly kind: "local" }
  | { readonly kind: "new-worktree"; readonly name: string }
  | { readonly kind: "worktree"; readonly path: string }
  | { readonly kind: "pull-request"; readonly ref: string };

export type OpenOutcome = { readonly kind: "opened" } | { readonly kind: "missing-folder"; readonly folder: string };

export interface ForkPoint {
  readonly entryId: string;
  readonly text: string;
}

/** The new session, with the message that it stops before. */
export interface ForkResult extends WrittenMessage {
  readonly sessionId: string;
}

export interface ImportPreview {
  readonly file: string;
  readonly messages: number;
  readonly cwd: string | null;
}

export interface SessionMatch {
  readonly id: string;
  readonly workspaceId: string;
  readonly title: string | null;
  /** Null when the title matched. */
  readonly excerpt: string | null;
  readonly modified: number;
  readonly archived: boolean;
}

export interface FileMatch {
  readonly workspaceId: string;
  /** Relative to the workspace's own folder. */
  readonly path: string;
}

export interface SearchResults {
  readonly sessions: readonly SessionMatch[];
  readonly files: readonly FileMatch[];
}
