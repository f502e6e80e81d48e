// A session's side panel: its panes, its tabs and their keys.

/** Those that the agent may show. */
export const AGENT_PANES = ["changes", "terminal", "browser", "files", "design"] as const;
export const BUILT_PANES = [...AGENT_PANES, "side-task"] as const;
export const MAX_PANE_WIDTH = 2000;

export type AgentPane = (typeof AGENT_PANES)[number];
export type Pane = (typeof BUILT_PANES)[number];

export type PanelTab =
  | { readonly kind: "terminal"; readonly id: string }
  | { readonly kind: "browser"; readonly id: string }
  | { readonly kind: "file"; readonly path: string }
  /** A panel has one at most. */
  | { readonly kind: Exclude<Pane, "terminal" | "browser"> };

export interface PanelState {
  readonly shown: boolean;
  readonly tabs: readonly PanelTab[];
  /** The key of one of `tabs`. */
  readonly active: string | null;
  /** The keys of the tabs that opened without the user looking at them. */
  readonly unseen: readonly string[];
  readonly poppedOut: boolean;
}

export function tabKey(tab: PanelTab): string {
  if (tab.kind === "terminal" || tab.kind === "browser") return `${tab.kind}:${tab.id}`;
  return tab.kind === "file" ? `file:${tab.path}` : tab.kind;
}

export function activeTab(panel: PanelState): PanelTab | null {
  return panel.tabs.find((tab) => tabKey(tab) === panel.active) ?? null;
}
