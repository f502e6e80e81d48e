// What every view may ask of the window it stands in.
import { createContext, use } from "react";
import type { RequestParams } from "../shared/ipc";
import type { ModelView } from "../shared/models";
import type { SessionSummary, WorkspaceView } from "../shared/workspaces";
import type { ShellView } from "./history";
import type { PopoverAnchor, Report } from "./ui";

/** What the model menu picks for. */
export type ModelMenuTarget =
  | { readonly kind: "session"; readonly sessionId: string }
  | { readonly kind: "new"; readonly current: ModelView | null; readonly pick: (model: ModelView) => void }
  | { readonly kind: "default" };

export interface SignInStart {
  readonly providerId: string;
  /** Null while no method is chosen. */
  readonly method: "oauth" | "api_key" | null;
}

type NewSession = RequestParams<"session.create">;

/** The record keeps its identity for the window's life. Failures go to `report`, except those of `startSession`. */
export interface WindowActions {
  readonly navigate: (view: ShellView) => void;
  /** Shows a failure in the window's error notice. */
  readonly report: Report;
  readonly openSession: (sessionId: string) => void;
  readonly openTree: (sessionId: string) => void;
  readonly openFile: (workspaceId: string, path: string) => void;
  readonly openFiles: (workspaceId: string) => void;
  /** Asks for trust where that is due, creates the session and sends its first message; gives the session's id. */
  readonly startSession: (
    workspace: WorkspaceView,
    location: NewSession["location"],
    model: NewSession["model"],
    approval: NewSession["approval"],
    message: Omit<RequestParams<"session.prompt">, "sessionId">,
    /** Is awaited before the message goes; where it fails, the session is deleted again. */
    check?: (sessionId: string) => Promise<void>,
  ) => Promise<string>;
  readonly sessionMenu: (session: SessionSummary, anchor: PopoverAnchor, lastReply: string | null) => void;
  readonly rename: (session: SessionSummary) => void;
  readonly forkFrom: (session: SessionSummary) => void;
  readonly exportSession: (session: SessionSummary) => void;
  readonly deleteSession: (session: SessionSummary) => void;
  readonly sessionInfo: (sessionId: string) => void;
  readonly importSession: () => void;
  readonly workspaceMenu: (workspace: WorkspaceView, anchor: PopoverAnchor) => void;
  readonly newWorkspace: () => void;
  /** Picks a folder on this server, or with null on any. */
  readonly openRemoteFolder: (machineId: string | null) => void;
  readonly search: () => void;
  readonly modelMenu: (anchor: PopoverAnchor, target: ModelMenuTarget) => void;
  readonly signIn: (start?: SignInStart) => void;
  readonly modelThinking: () => void;
}

export const ActionsContext = createContext<WindowActions | null>(null);

/** The actions of the window around the caller. Panes never call this: a panel window has none. */
export function useActions(): WindowActions {
  const actions = use(ActionsContext);
  if (!actions) throw new Error("useActions needs the window frame around it.");
  return actions;
}
