// The desktop's own marks on a session. They stand in the state file, never in the session's.
import type { DesktopStore, SessionFlags } from "../../frame/store";
import { withArchived } from "../workspaces";

export interface FlagChanges {
  readonly pinned?: boolean;
  readonly pinnedInWorkspace?: boolean;
  readonly unread?: boolean;
  readonly archived?: boolean;
}

export function flagsOf({ state: { sessions } }: DesktopStore, id: string): SessionFlags {
  // Own keys alone count, so an id such as "constructor" finds no inherited member. A session
  // without marks gives a new empty object.
  return (Object.hasOwn(sessions, id) && sessions[id]) || {};
}

export function changeFlags(store: DesktopStore, id: string, changes: FlagChanges): void {
  // withArchived returns a copy, which lets the loop below write its marks without touching the
  // record in the state.
  const flags = withArchived(flagsOf(store, id), changes.archived);
  for (const name of ["pinned", "pinnedInWorkspace", "unread"] as const) {
    const value = changes[name];
    // An absent mark keeps its earlier value, while false is stored as false.
    if (value !== undefined) flags[name] = value;
  }
  store.update((state) => ({ ...state, sessions: { ...state.sessions, [id]: flags } }));
}

export function dropFlags(store: DesktopStore, id: string): void {
  const { [id]: dropped, ...sessions } = store.state.sessions;
  if (dropped) store.update((state) => ({ ...state, sessions }));
}
