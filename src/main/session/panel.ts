// The rules of a session's side panel. What the user opens shows at once; what opens by itself never replaces the
// tab on screen and carries a dot. A function that changes nothing gives the very panel it was given.
import { activeTab, type PanelState, type PanelTab, tabKey } from "../../shared/panes";

/** The tabs of the terminals or of the browser, as their owner reports them. */
export interface OwnedTabs {
  readonly ids: readonly string[];
  readonly active: string | null;
  /** Null for an owner that keeps no dots. */
  readonly unseen: readonly string[] | null;
}

export function newPanel(): PanelState {
  return { shown: false, tabs: [], active: null, unseen: [], poppedOut: false };
}

export function hasTab(panel: PanelState, tab: PanelTab): boolean {
  return panel.tabs.some((known) => tabKey(known) === tabKey(tab));
}

/** The user opens or picks a tab. */
export function openTab(panel: PanelState, tab: PanelTab): PanelState {
  return { ...seeTab(panel, tab), shown: true, tabs: withTab(panel, tab), active: tabKey(tab) };
}

/** The agent opens a tab. */
export function showTab(panel: PanelState, tab: PanelTab): PanelState {
  const key = tabKey(tab);
  const onScreen = panel.shown ? panel.active : null;
  if (onScreen === key) return panel;
  const unseen = panel.unseen.includes(key) ? panel.unseen : [...panel.unseen, key];
  return { ...panel, shown: true, tabs: withTab(panel, tab), active: onScreen ?? key, unseen };
}

export function closeTab(panel: PanelState, tab: PanelTab): PanelState {
  if (!hasTab(panel, tab)) return panel;
  const kept = panel.tabs.filter((known) => tabKey(known) !== tabKey(tab));
  return withStrip(panel, kept, activeAmong(panel, kept), seeTab(panel, tab).unseen);
}

export function syncTabs(panel: PanelState, kind: "terminal" | "browser", owned: OwnedTabs): PanelState {
  const kept = panel.tabs.filter((tab) => tab.kind !== kind || owned.ids.includes(tab.id));
  const added = owned.ids.map((id) => ({ kind, id })).filter((tab) => !hasTab(panel, tab));
  const tabs = [...kept, ...added];

  const followsOwner = (activeTab(panel)?.kind ?? kind) === kind;
  const active = followsOwner && owned.active !== null ? tabKey({ kind, id: owned.active }) : activeAmong(panel, kept);
  const hasDot = (tab: PanelTab) =>
    tab.kind === kind && owned.unseen ? owned.unseen.includes(tab.id) : panel.unseen.includes(tabKey(tab));
  const unseen = tabs.filter(hasDot).map(tabKey);

  const same = active === panel.active && sameList(tabs, panel.tabs) && sameList(unseen, panel.unseen);
  return same ? panel : withStrip(panel, tabs, active, unseen);
}

export function togglePanel(panel: PanelState): PanelState {
  return panel.shown ? { ...panel, shown: false, poppedOut: false } : { ...panel, shown: true };
}

export function seeTab(panel: PanelState, tab: PanelTab): PanelState {
  const unseen = panel.unseen.filter((key) => key !== tabKey(tab));
  return unseen.length === panel.unseen.length ? panel : { ...panel, unseen };
}

/** Moves the panel into a window of its own, or back. A panel without a tab to show stays where it is. */
export function popPanel(panel: PanelState, poppedOut: boolean): PanelState {
  if (!poppedOut) return { ...panel, poppedOut };
  return panel.active === null ? panel : { ...panel, shown: true, poppedOut };
}

/** As it is when the session opens again. The terminals and web pages have ended. */
export function laidAside(panel: PanelState): PanelState {
  const none = { ids: [], active: null, unseen: null };
  return popPanel(syncTabs(syncTabs(panel, "terminal", none), "browser", none), false);
}

function withTab(panel: PanelState, tab: PanelTab): readonly PanelTab[] {
  return hasTab(panel, tab) ? panel.tabs : [...panel.tabs, tab];
}

/** The active tab while it is kept; else the one that took its place, or the one before. */
function activeAmong(panel: PanelState, kept: readonly PanelTab[]): string | null {
  const index = panel.tabs.findIndex((tab) => tabKey(tab) === panel.active);
  const place = panel.tabs.slice(0, Math.max(index, 0)).filter((tab) => kept.includes(tab)).length;
  const tab = kept[place] ?? kept[place - 1];
  return tab ? tabKey(tab) : null;
}

function withStrip(
  panel: PanelState,
  tabs: readonly PanelTab[],
  active: string | null,
  unseen: readonly string[],
): PanelState {
  return tabs.length === 0 ? newPanel() : { ...panel, tabs, active, unseen };
}

function sameList<Value>(a: readonly Value[], b: readonly Value[]): boolean {
  return a.length === b.length && a.every((value, index) => value === b[index]);
}
