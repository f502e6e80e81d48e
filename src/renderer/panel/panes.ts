// The panes that a side panel can show, each loaded on first use, and the ways to open them. What has no entry is not offered.
import { Diff, Folder, type LucideIcon, MessageCircleQuestionMark, Terminal } from "lucide-react";
import type { ComponentType } from "react";
import type { OpenFile, SessionSnapshot } from "../../shared/session";
import type { StringKey } from "../../shared/strings";
import type { TerminalTabView } from "../../shared/terminals";
import type { SessionSummary, WorkspaceView } from "../../shared/workspaces";
import type { Report } from "../actions";
import { holdsMod, modChord, usePageKeys } from "../keys";
import { lazyView } from "../lazy-view";
import { request } from "../request";
import { ChangesCount } from "./ChangesCount";
import { UnsavedMark } from "./UnsavedMark";

/** What a pane may ask of the view that hosts it. Panes never use the window's actions. */
export interface PaneHost {
  readonly report: Report;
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

interface Panes {
  readonly terminal?: ComponentType<PaneProps & { readonly tab: TerminalTabView }>;
  readonly files?: ComponentType<PaneProps>;
  readonly file?: ComponentType<PaneProps & { readonly target: OpenFile }>;
  readonly changes?: ComponentType<PaneProps>;
  readonly "side-task"?: ComponentType<PaneProps>;
}

/** What a pane adds behind its tab's title: the number of changes, the mark of unsaved edits. */
interface TabMarks {
  readonly changes?: ComponentType<{ readonly sessionId: string }>;
  readonly file?: ComponentType<{ readonly sessionId: string; readonly path: string }>;
}

export const PANES: Panes = {
  terminal: lazyView(async () => (await import("./Terminal")).TerminalPane),
  files: lazyView(async () => (await import("./Files")).FilesPane),
  file: lazyView(async () => (await import("./FilePane")).FilePane),
  "side-task": lazyView(async () => (await import("./SideTask")).SideTaskPane),
  changes: lazyView(async () => (await import("./Changes")).ChangesPane),
};

export const TAB_MARKS: TabMarks = {
  changes: ChangesCount,
  file: UnsavedMark,
};

const PANE_ORDER = ["terminal", "files", "changes", "side-task"] as const;
export type ShownPane = (typeof PANE_ORDER)[number];

interface PaneInfo {
  readonly label: StringKey;
  readonly icon: LucideIcon;
  /** Pressed together with Command or Ctrl. */
  readonly shortcut: { readonly key: string; readonly shift: boolean } | null;
}

export const PANE_INFO: Readonly<Record<ShownPane, PaneInfo>> = {
  terminal: { label: "pane.terminal", icon: Terminal, shortcut: { key: "`", shift: false } },
  files: { label: "pane.files", icon: Folder, shortcut: { key: "E", shift: true } },
  changes: { label: "pane.changes", icon: Diff, shortcut: { key: "D", shift: true } },
  "side-task": { label: "pane.sideTask", icon: MessageCircleQuestionMark, shortcut: null },
};

export function offersPane(pane: ShownPane): boolean {
  return pane in PANES;
}

/** In the order of the add menu and of a session's title bar. */
export function offeredPanes(): ShownPane[] {
  return PANE_ORDER.filter(offersPane);
}

export function paneChord(pane: ShownPane): string | undefined {
  const { shortcut } = PANE_INFO[pane];
  return shortcut ? modChord(shortcut.shift ? `Shift ${shortcut.key}` : shortcut.key) : undefined;
}

export function usePaneShortcuts(sessionId: string, report: Report): void {
  usePageKeys((event) => {
    if (!holdsMod(event) || event.altKey) return;
    const pane = offeredPanes().find((name) => {
      const { shortcut } = PANE_INFO[name];
      return shortcut?.shift === event.shiftKey && shortcut.key === event.key.toUpperCase();
    });
    if (!pane) return;
    event.preventDefault();
    if (pane === "terminal") focusTerminal();
    request("panel.open", { sessionId, pane }).catch(report);
  });
}

let focusNext = false;
let focusShown: (() => void) | null = null;

/** The terminal screen that shows next takes the keyboard: the user asked for it, unlike one that the agent opens. */
export function focusNextTerminal(): void {
  focusNext = true;
}

/** The screen that shows now takes the keyboard, or else the next one. */
export function focusTerminal(): void {
  if (focusShown) focusShown();
  else focusNextTerminal();
}

/** A screen has opened, and takes the keyboard if that is due. Gives the function to call when it closes. */
export function showTerminal(focus: () => void): () => void {
  if (focusNext) focus();
  focusNext = false;
  focusShown = focus;
  return () => {
    focusShown = null;
  };
}

/** Opens a new terminal with the user's shell and gives it the keyboard. */
export function openUserTerminal(sessionId: string): Promise<unknown> {
  focusNextTerminal();
  return request("terminal.open", { sessionId, shell: window.tolvan.platform === "win32" ? "powershell" : null });
}
