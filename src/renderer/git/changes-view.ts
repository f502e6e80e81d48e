// What a window remembers of a session's Changes pane, and the way to open the pane.
import type { ChangeScope, ChangesOptions } from "../../shared/changes";
import { requestPane } from "../pane-keyboard";
import { request } from "../request";
import { createSessionStore } from "../session-store";
import type { GitNote } from "./git-text";

export interface ChangesView {
  readonly scope: ChangeScope;
  /** The turn that the pane was opened at; without one, "Last turn" is the latest whose changes stand. */
  readonly turnId: string | null;
  /** The commit dialog opens as soon as the pane has read the repository. */
  readonly commitAsked: boolean;
  /**
   * A hook refused a commit of all changes. What it or the agent has mended since belongs to the next try, unless the
   * user has chosen files meanwhile.
   */
  readonly retriesAll: boolean;
  readonly notes: readonly GitNote[];
  /** The number of files of the last read, for the tab. */
  readonly count: number | null;
}

const FIRST: ChangesView = {
  scope: { kind: "uncommitted" },
  turnId: null,
  commitAsked: false,
  retriesAll: false,
  notes: [],
  count: null,
};

export const { update: updateChangesView, useValue: useChangesView } = createSessionStore(FIRST);

export function setRetriesAll(sessionId: string, retriesAll: boolean): void {
  updateChangesView(sessionId, (view) => ({ ...view, retriesAll }));
}

export function prepareChanges(sessionId: string, { scope, turnId, commit }: ChangesOptions): void {
  updateChangesView(sessionId, (view) => ({
    ...view,
    scope: scope ?? view.scope,
    turnId: turnId ?? null,
    commitAsked: commit ?? false,
  }));
}

/** Each window has a view of its own, so the options go to the one that shows the panel. */
export async function openChanges(sessionId: string, options: ChangesOptions = {}): Promise<unknown> {
  if (!(await request("panel.passChanges", { sessionId, options }))) prepareChanges(sessionId, options);
  return requestPane("panel.open", { sessionId, pane: "changes" });
}
