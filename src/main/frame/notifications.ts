// System notifications about sessions that the user is not looking at.
import type { Shell } from "desktop-shell";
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

/** Brings up the window that shows the session, else the main window at it, else a window of its own. */
export function showSession({ shell, windows, follows }: NotifierOptions, sessionId: string): void {
  const showing = shell
    .windows()
    .find((window) => follows(sessionId, window.page.id) && !windows.isPanelWindow(window));
  const window = showing ?? windows.main;
  if (window) windows.bringForward(window, { kind: "open-session", sessionId });
  else windows.openSessionWindow(sessionId);
}

function isWatched({ shell, follows }: NotifierOptions, sessionId: string): boolean {
  const focused = shell.focusedWindow();
  return focused !== null && follows(sessionId, focused.page.id);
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
