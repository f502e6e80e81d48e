// System notifications about sessions that the user is not looking at.
import type { AppWindow, Shell } from "desktop-shell";
import type { StringKey, Translate } from "../../shared/strings";
import type { Windows } from "./windows";

/** The window that starts a session shows it a moment later, and a quick model may have answered by then. */
const SHOWING_MS = 700;

export interface NotifierOptions {
  readonly shell: Shell;
  readonly windows: Windows;
  readonly t: Translate;
  /** Whether that window's page shows the session. */
  follows(sessionId: string, pageId: number): boolean;
  title(sessionId: string): string | null | undefined;
}

/** A panel's own window shows neither the conversation nor what the agent asks. */
function showingWindow({ shell, windows, follows }: NotifierOptions, sessionId: string): AppWindow | undefined {
  return shell.windows().find((window) => follows(sessionId, window.page.id) && !windows.isPanelWindow(window));
}

/** Brings up the window that shows the session, else the main window at it, else a window of its own. */
export function showSession(options: NotifierOptions, sessionId: string): void {
  const { windows } = options;
  const window = showingWindow(options, sessionId) ?? windows.main;
  if (window) windows.bringForward(window, { kind: "open-session", sessionId });
  else windows.openSessionWindow(sessionId);
}

function isWatched(options: NotifierOptions, sessionId: string): boolean {
  const focused = options.shell.focusedWindow();
  if (!focused || !options.follows(sessionId, focused.page.id)) return false;
  return showingWindow(options, sessionId) !== undefined;
}

export function notifyOfSession(options: NotifierOptions, sessionId: string, titleKey: StringKey): void {
  if (isWatched(options, sessionId)) return;
  setTimeout(() => isWatched(options, sessionId) || showNotice(options, sessionId, titleKey), SHOWING_MS).unref();
}

function showNotice(options: NotifierOptions, sessionId: string, titleKey: StringKey): void {
  const { shell, t, title } = options;
  const notice = shell.notifications.show({ title: t(titleKey), body: title(sessionId) ?? t("session.untitled") });
  notice.on("clicked", () => showSession(options, sessionId));
}
