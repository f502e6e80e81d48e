// The views of a window, and the way back and forward through them.
import type { SettingsPage } from "../shared/settings";
import type { SettingsOrigin } from "../shared/settings-project";

export type WorkView =
  | { readonly kind: "home"; readonly workspaceId: string | null }
  | { readonly kind: "session"; readonly sessionId: string }
  | { readonly kind: "subagent"; readonly sessionId: string; readonly agentId: string }
  | { readonly kind: "tree"; readonly sessionId: string };

export type ExtensionsTab = "packages" | "skills" | "prompts" | "mcp";

export type ShellView =
  | WorkView
  | { readonly kind: "servers" }
  | { readonly kind: "settings"; readonly page: SettingsPage; readonly field?: string | undefined }
  | { readonly kind: "extensions"; readonly tab: ExtensionsTab; readonly field?: string | undefined };

export interface ViewHistory {
  readonly entries: readonly ShellView[];
  readonly index: number;
}

export type HistoryChange =
  { readonly kind: "push" | "replace"; readonly view: ShellView } | { readonly kind: "back" | "forward" };

export const HOME: WorkView = { kind: "home", workspaceId: null };

export function changeHistory(history: ViewHistory, change: HistoryChange): ViewHistory {
  const { entries, index } = history;
  if (change.kind === "push") {
    const current = currentView(history);
    // The page for a new session keeps the project that was picked there.
    const isThere = current.kind === "home" && viewText(change.view) === viewText(HOME);
    if (isThere || viewText(change.view) === viewText(current)) return history;
    return { entries: [...entries.slice(0, index + 1), change.view], index: index + 1 };
  }
  if (change.kind === "replace") return { entries: entries.with(index, change.view), index };
  const next = change.kind === "back" ? index - 1 : index + 1;
  return entries[next] ? { entries, index: next } : history;
}

/** The same for equal views, in whatever order their fields were written. */
function viewText(view: ShellView): string {
  return JSON.stringify(view, Object.keys(view).sort());
}

export function currentView({ entries, index }: ViewHistory): ShellView {
  return entries[index] ?? HOME;
}

/** Where the user works: the view on screen, or the last one before it that is about a session or a new one. */
export function workView({ entries, index }: ViewHistory): WorkView {
  return entries.slice(0, index + 1).findLast((view) => view.kind === "home" || "sessionId" in view) ?? HOME;
}

/** Where leaving the settings leads. */
export function viewBeforeSettings({ entries, index }: ViewHistory): ShellView {
  return entries.slice(0, index + 1).findLast((view) => view.kind !== "settings") ?? HOME;
}

export function shownSession(view: ShellView): string | null {
  return "sessionId" in view ? view.sessionId : null;
}

export function originOf(view: WorkView): SettingsOrigin {
  return view.kind === "home"
    ? { kind: "workspace", workspaceId: view.workspaceId }
    : { kind: "session", sessionId: view.sessionId };
}
