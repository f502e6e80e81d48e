// What the panes of a side panel are given, and the ways to open them.
import { Diff, Folder, Globe, type LucideIcon, MessageCircleQuestionMark, Palette, Terminal } from "lucide-react";
import type { SessionSnapshot } from "../../shared/session";
import type { StringKey } from "../../shared/strings";
import type { SessionSummary, WorkspaceView } from "../../shared/workspaces";
import { isChord, modChord, usePageKeys } from "../keys";
import { requestPane } from "../pane-keyboard";
import { request } from "../request";
import type { Report } from "../ui";

/** What a pane may ask of the view that hosts it. Panes never use the window's actions. */
export interface PaneHost {
  /** Null in a panel window, which cannot show a subagent. */
  readonly openAgent: ((agentId: string) => void) | null;
  /** Puts a file mention into the session's message box. */
  readonly mention: (text: string) => void;
}

export interface PaneProps {
  readonly sessionId: string;
  readonly snapshot: SessionSnapshot;
  readonly summary: SessionSummary | undefined;
  readonly workspace: WorkspaceView | undefined;
  readonly host: PaneHost;
}

/** How much of the session view the docked panel takes beyond its width; at most one of the two holds. */
export interface PanelCover {
  /** All of it. */
  readonly on: boolean;
  readonly set: (on: boolean) => void;
  /** All but a narrow column for the conversation. */
  readonly side: boolean;
  readonly setSide: (side: boolean) => void;
}

/** As in a session's title bar. */
export const PANE_ORDER = ["terminal", "browser", "files", "changes", "side-task"] as const;
/** As in the add menu. */
export const MENU_PANES = [...PANE_ORDER, "design"] as const;
export type ShownPane = (typeof MENU_PANES)[number];

interface PaneInfo {
  readonly label: StringKey;
  readonly icon: LucideIcon;
  /** Pressed together with Command or Ctrl. */
  readonly chord: string | null;
}

export const PANE_INFO: Readonly<Record<ShownPane, PaneInfo>> = {
  terminal: { label: "pane.terminal", icon: Terminal, chord: "`" },
  browser: { label: "pane.browser", icon: Globe, chord: "Shift B" },
  files: { label: "pane.files", icon: Folder, chord: "Shift E" },
  changes: { label: "pane.changes", icon: Diff, chord: "Shift D" },
  "side-task": { label: "pane.sideTask", icon: MessageCircleQuestionMark, chord: null },
  design: { label: "pane.design", icon: Palette, chord: null },
};

export function paneChord(pane: ShownPane): string | undefined {
  const { chord } = PANE_INFO[pane];
  return chord === null ? undefined : modChord(chord);
}

export function usePaneShortcuts(sessionId: string, report: Report): void {
  usePageKeys((event) => {
    const pane = MENU_PANES.find((name) => {
      const { chord } = PANE_INFO[name];
      return chord !== null && isChord(event, chord);
    });
    if (!pane) return;
    event.preventDefault();
    requestPane("panel.open", { sessionId, pane }).catch(report);
  });
}

/** Opens a browser tab that takes the keyboard. Ends when the address, if one is given, has loaded. */
export async function openBrowserTab(sessionId: string, address?: string): Promise<void> {
  const { tabId } = await requestPane("browser.newTab", { sessionId });
  if (address !== undefined) await request("browser.navigate", { sessionId, tabId, address });
}

/** What a pane's button does. The terminal's opens a new one, with the user's shell. */
export function openPane(sessionId: string, pane: ShownPane): Promise<unknown> {
  if (pane === "browser") return openBrowserTab(sessionId);
  if (pane !== "terminal") return requestPane("panel.open", { sessionId, pane });
  return requestPane("terminal.open", { sessionId, shell: window.tolvan.platform === "win32" ? "powershell" : null });
}
