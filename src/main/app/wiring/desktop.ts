// How the open sessions show on the desktop: tray, notifications, and what quitting does to them.
import { type QuitQuestion, quitQuestion, trayEntries } from "../../../shared/app-shell";
import type { RunEnd } from "../../../shared/session";
import type { StringKey } from "../../../shared/strings";
import { type NotifierOptions, notifyOfSession, showSession } from "../../frame/notifications";
import { guardQuit, quitDetail, stopSessionsBeforeQuit } from "../../frame/quitting";
import { createSystemTray, type TrayActions, trayTemplate } from "../../frame/tray";
import { logoPng } from "../../support/logo-png";
import type { Frame } from "../frame";
import type { Sessions } from "./sessions";

/**
 * Carries the state of the open sessions out to the desktop and the user's choices there back to
 * them. Events of the sessions redraw the tray menu and raise notifications, whose titles for
 * ended runs come from this table. Quitting goes through two steps: a guard that may ask the user,
 * then the stopping of the sessions.
 */
const RUN_END_TITLES: Readonly<Record<RunEnd, StringKey>> = {
  done: "notify.finished",
  failed: "notify.failed",
  "goal-complete": "notify.goalComplete",
  "goal-stopped": "notify.goalStopped",
};

/** `onStopped` ends what the sessions needed in order to stop. */
export function wireDesktop(frame: Frame, { host, events }: Sessions, onStopped: () => void) {
  const { shell, store, windows, t } = frame;

  const notifier: NotifierOptions = {
    shell,
    windows,
    t,
    // A session that closed in the meantime counts as not followed by any page.
    follows: (id, pageId) => host.find(id)?.stream.follows(pageId) ?? false,
    title: (id) => host.find(id)?.activity().title,
  };

  function notify(sessionId: string, titleKey: StringKey): void {
    // Read at each notification, so switching the setting works without a restart.
    if (store.settings.notifications) notifyOfSession(notifier, sessionId, titleKey);
  }

  const actions: TrayActions = {
    openSession: (id) => showSession(notifier, id),
    newSession: () => windows.showMainWindow({ kind: "new-session" }),
    open: () => windows.showMainWindow(),
    pauseGoals: () => host.pauseGoals(),
    quit: () => shell.quit(),
  };
  const tray = createSystemTray(shell, logoPng, actions.open);
  // The language and entries of the menu last set, as JSON. The empty start value equals no JSON
  // array, so the first refresh always sets a menu.
  let shown = "";

  function refreshTray(): void {
    const entries = trayEntries(host.activity());
    // The language is part of the comparison because the menu's texts are translated: the same
    // entries in another language have to be drawn anew. "changed" events that alter neither stop
    // at the next line.
    const wanted = JSON.stringify([frame.language(), entries]);
    if (wanted === shown) return;
    shown = wanted;
    tray.setMenu(trayTemplate(entries, t, actions));
  }

  events.on("changed", refreshTray);
  events.on("decision", (id, { kind }) => notify(id, kind === "questions" ? "notify.question" : "notify.approval"));
  events.on("run-end", (id, end) => notify(id, RUN_END_TITLES[end]));

  const guard = guardQuit(shell, {
    question: () => quitQuestion(host.activity()),
    confirm: (question) => confirmQuit(frame, question),
    onKept() {
      // The app can run on with its last window closed. When quitting is called off in that state,
      // a window opens so that the user has something in front of them.
      if (shell.windows().length === 0) windows.openMainWindow();
    },
  });
  // The tray goes first, so its menu cannot act on sessions that are ending. `onStopped` waits for
  // the disposal and runs even if that fails; running it earlier would take away what the sessions
  // still need to stop.
  stopSessionsBeforeQuit(shell, () => {
    tray.destroy();
    return host.dispose().finally(onStopped);
  });

  return { mayQuit: guard.ask, refreshTray };
}

async function confirmQuit({ shell, windows, t }: Frame, question: QuitQuestion): Promise<boolean> {
  // To whoever pressed Ctrl+C in the terminal in front of it, nothing would seem to happen.
  if (!shell.focusedWindow())
    console.log("Tolvan asks in its window whether to quit. To quit at once, press Ctrl+C again.");
  // The focused window carries the question, or the main one when the app is in the background.
  const chosen = await shell.dialogs.message(shell.focusedWindow() ?? windows.main, {
    title: "Tolvan",
    message: t("quit.title"),
    detail: quitDetail(question, t),
    buttons: [t("quit.confirm"), t("common.cancel")],
    cancel: 1,
  });
  // The index of the button: 0 is quit, while 1, also the index for cancelling, keeps the app
  // running.
  return chosen === 0;
}
