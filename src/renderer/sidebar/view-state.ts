// How the user has sorted and folded the sidebar, kept in the page's local storage.
import { useEffect, useState } from "react";

export const PROJECT_SORTS = ["activity", "name", "added"] as const;
export const SESSION_SORTS = ["updated", "name"] as const;
export const PROJECTS_SECTION = "section:projects";
export const DEFAULT_SECTION = "section:default";

export type ProjectSort = (typeof PROJECT_SORTS)[number];
export type SessionSort = (typeof SESSION_SORTS)[number];

export interface SidebarView {
  readonly projectSort: ProjectSort;
  readonly defaultSort: SessionSort;
  /** The ids of the folded projects and sections. */
  readonly collapsed: readonly string[];
}

const KEY = "tolvan.sidebar";
const INITIAL: SidebarView = { projectSort: "added", defaultSort: "updated", collapsed: [] };

/** Takes each field on its own, so that one bad value does not cost the others. */
export function readView(storage: () => Pick<Storage, "getItem">): SidebarView {
  try {
    const stored: Record<string, unknown> = { ...JSON.parse(storage().getItem(KEY) ?? "null") };
    const { projectSort, defaultSort, collapsed } = stored;
    return {
      projectSort: PROJECT_SORTS.find((sort) => sort === projectSort) ?? INITIAL.projectSort,
      defaultSort: SESSION_SORTS.find((sort) => sort === defaultSort) ?? INITIAL.defaultSort,
      collapsed: Array.isArray(collapsed) ? collapsed.filter((id) => typeof id === "string") : [],
    };
  } catch {
    return INITIAL;
  }
}

export function withFolded(view: SidebarView, ids: readonly string[], folded: boolean): SidebarView {
  const others = view.collapsed.filter((id) => !ids.includes(id));
  return { ...view, collapsed: folded ? [...others, ...ids] : others };
}

export type ChangeView = (next: (view: SidebarView) => SidebarView) => void;

export function useSidebarView(): readonly [SidebarView, ChangeView] {
  const [view, setView] = useState(() => readView(() => localStorage));
  useEffect(() => {
    try {
      localStorage.setItem(KEY, JSON.stringify(view));
    } catch {
      // The change still shows; it only does not outlast the window.
    }
  }, [view]);
  return [view, setView];
}
