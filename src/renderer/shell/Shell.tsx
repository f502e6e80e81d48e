// The frame of a main window and of a window for one session: its history, side column, overlay, keys and commands.
import { errorMessage } from "@tolvan-ai/base/portable";
import { Activity, useEffect, useEffectEvent, useLayoutEffect, useMemo, useReducer, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { SettingsPage } from "../../shared/settings";
import { unreachable } from "../../shared/unreachable";
import type { AppInfo, WindowCommand, WindowState } from "../../shared/window";
import type { SessionSummary, WorkspacesSnapshot } from "../../shared/workspaces";
import { ActionsContext, type WindowActions } from "../actions";
import { mention, moveDraft, takeRefused } from "../composer/drafts";
import {
  changeHistory,
  currentView,
  type HistoryChange,
  HOME,
  type ShellView,
  shownSession,
  viewBeforeSettings,
} from "../history";
import { useT } from "../i18n";
import { isChord, isMac, usePageKeys } from "../keys";
import { lazyView } from "../lazy-view";
import { PanelBeside, useSideColumn } from "../panel/side-column";
import { request } from "../request";
import { ServerPrompts } from "../servers/ServerPrompts";
import { Sidebar } from "../sidebar/Sidebar";
import { useCommands, useWorkspaces } from "../streams";
import { Boundary, Note } from "../ui";
import { Frame, useNotice } from "./Frame";
import { MainView } from "./MainView";
import { ModelMenu, OverlayView } from "./OverlayView";
import { useShellOverlay } from "./overlay";
import { letGo, resume, takeAlong, useReopenedEdits, useResume } from "./resume";
import { dropSelection } from "./select-all";
import { WindowBar } from "./WindowBar";
import { createWindowActions, type ShellControls } from "./window-actions";

const Onboarding = lazyView(async () => (await import("../onboarding/Onboarding")).Onboarding);
const SettingsNav = lazyView(async () => (await import("../settings/SettingsNav")).SettingsNav);

interface ShellProps {
  readonly info: AppInfo;
  readonly windowState: WindowState;
  /** The one session of a window without a sidebar. */
  readonly sessionOnly: string | null;
  readonly start: ShellView | null;
}

export function Shell({ info, windowState, sessionOnly, start }: ShellProps) {
  const t = useT();
  const snapshot = useWorkspaces();
  const listed = useMemo(() => snapshot?.workspaces.filter(({ archivedAt }) => archivedAt === null) ?? [], [snapshot]);
  const side = useSideColumn(sessionOnly === null);
  const [history, change] = useReducer(changeHistory, { entries: [firstView(sessionOnly, start)], index: 0 });
  const view = currentView(history);
  const [setupDue, setSetupDue] = useState(info.onboarding && sessionOnly === null);
  // What the user asks for opens over the setup: the settings for a proxy or a report, a session that is there already.
  const inSetup = setupDue && view.kind === "home";
  const notice = useNotice();
  const { overlay, setOverlay, close } = useShellOverlay();
  // A session's stream is refused until the session is open, and nothing asks twice.
  const [opening, setOpening] = useState(sessionOnly !== null);
  // Why the session that the history has led to does not show.
  const [obstacle, setObstacle] = useState<string | null>(null);
  const actions = useWindowActions(snapshot, view, {
    navigate(next) {
      change({ kind: "push", view: next });
      setOpening(false);
      setObstacle(null);
    },
    setOverlay,
    report: notice.report,
  });

  useResume(actions);
  // A key opens them, and the letters that follow it are meant for their fields.
  useEffect(() => {
    requestIdleCallback(() => void Promise.all([ModelMenu.prepare(), SettingsNav.prepare()]));
  }, []);
  useLayoutEffect(dropSelection, [view]);
  useLeaving(shownSession(view), snapshot, () => change({ kind: "replace", view: HOME }));
  useReopenedEdits(opening || obstacle !== null ? null : shownSession(view), notice.report);

  const listArrived = snapshot !== null;
  useEffect(() => {
    // Only a listed session can be asked about when its folder is gone.
    if (sessionOnly !== null && listArrived) actions.openSession(sessionOnly);
  }, [sessionOnly, listArrived, actions]);

  async function travel(step: HistoryChange): Promise<void> {
    const sessionId = shownSession(currentView(changeHistory(history, step)));
    const session = snapshot?.sessions.find(({ id }) => id === sessionId);
    // It may have been closed since it last showed.
    setObstacle(session ? await reopen(session).catch(errorMessage) : null);
    change(step);
  }

  /** Gives what keeps the session from opening, if anything does. */
  async function reopen(session: SessionSummary): Promise<string | null> {
    const outcome = await request("session.open", { sessionId: session.id });
    if (outcome.kind === "opened") return null;
    setOverlay({ kind: "missing", session, folder: outcome.folder });
    return t("recovery.folderGone", { folder: outcome.folder });
  }

  function openSettings(page: SettingsPage): void {
    if (sessionOnly === null) actions.navigate({ kind: "settings", page });
  }

  /** No step of its own on the way back, and still the chosen one after a visit to the settings. */
  function keepWorkspace(workspaceId: string): void {
    change({ kind: "replace", view: { kind: "home", workspaceId } });
  }

  function finishSetup(workspaceId: string | null): void {
    setSetupDue(false);
    actions.navigate({ kind: "home", workspaceId });
  }

  function followMove(from: string, to: string): void {
    takeAlong(from, to);
    if (shownSession(view) !== from) return;
    moveDraft(from, to);
    // At once: what is typed in between would stay with the old id.
    flushSync(() => actions.navigate({ kind: "session", sessionId: to }));
  }

  useCommands((command) => {
    if (command.kind === "settings") openSettings(command.page);
    else if (command.kind === "moved") followMove(command.from, command.to);
    else if (command.kind === "set-up") setSetupDue(false);
    else if (command.kind === "taken") letGo(command.sessionId, command.path);
    else runCommand(command, actions, workspaceOf(view, snapshot));
  });

  usePageKeys((event) => {
    const step = historyStep(event);
    if (step) travel({ kind: step }).catch(notice.report);
    // With Shift it is the editor's: it deletes a line.
    if (isChord(event, "K")) actions.search();
    // A window for one session has no settings, and leaves the key to the menu.
    else if (isChord(event, ",") && sessionOnly === null) openSettings("general");
    else return;
    event.preventDefault();
  });

  return (
    <ActionsContext value={actions}>
      <Frame info={info} windowState={windowState} side={side.open || inSetup ? "open" : "closed"} notice={notice}>
        <WindowBar
          platform={info.platform}
          onToggleSidebar={sessionOnly === null && !inSetup ? side.toggle : undefined}
          onBack={history.index > 0 ? () => travel({ kind: "back" }).catch(notice.report) : undefined}
          onForward={
            history.index < history.entries.length - 1
              ? () => travel({ kind: "forward" }).catch(notice.report)
              : undefined
          }
        />
        {setupDue && (
          <Activity mode={inSetup ? "visible" : "hidden"}>
            <Boundary onFailure={notice.report}>
              <Onboarding onFinish={finishSetup} />
            </Boundary>
          </Activity>
        )}
        {!inSetup && (
          <>
            {side.open &&
              (view.kind === "settings" ? (
                <SettingsNav
                  page={view.page}
                  inSetup={setupDue && viewBeforeSettings(history).kind === "home"}
                  onBack={() => travel({ kind: "push", view: viewBeforeSettings(history) }).catch(notice.report)}
                />
              ) : (
                <Sidebar snapshot={snapshot} view={view} onSettings={() => openSettings("general")} />
              ))}
            <main className="frame-card">
              <PanelBeside value={side.setPanelBeside}>
                {obstacle === null ? (
                  !opening && (
                    <MainView history={history} snapshot={snapshot} listed={listed} onWorkspace={keepWorkspace} />
                  )
                ) : (
                  <Note kind="err" className="frame-obstacle">
                    {obstacle}
                  </Note>
                )}
              </PanelBeside>
            </main>
          </>
        )}
        <Boundary key={overlay.kind} onFailure={notice.report}>
          <OverlayView overlay={overlay} workspaces={listed} close={close} setOverlay={setOverlay} />
        </Boundary>
        <Boundary onFailure={notice.report}>
          <ServerPrompts />
        </Boundary>
      </Frame>
    </ActionsContext>
  );
}

function firstView(sessionOnly: string | null, start: ShellView | null): ShellView {
  if (sessionOnly !== null) return { kind: "session", sessionId: sessionOnly };
  return start ?? HOME;
}

/** For a shown session that leaves the list. With its project it may come back, and is not open then. */
function useLeaving(shown: string | null, snapshot: WorkspacesSnapshot | null, onLeave: () => void): void {
  const isListed = snapshot?.sessions.some(({ id }) => id === shown) ?? false;
  const lastListed = useRef<string | null>(null);
  const leave = useEffectEvent(onLeave);
  useEffect(() => {
    if (isListed) lastListed.current = shown;
    // A new one shows before the list has it.
    else if (shown !== null && lastListed.current === shown) leave();
  }, [shown, isListed]);
}

/** Made once, from the first `controls`, so that no view is drawn again on their account. */
function useWindowActions(
  snapshot: WorkspacesSnapshot | null,
  view: ShellView,
  controls: Omit<ShellControls, "now">,
): WindowActions {
  const moment = { snapshot, shown: shownSession(view), t: useT() };
  const latest = useRef(moment);
  useLayoutEffect(() => {
    latest.current = moment;
  });
  const [actions] = useState(() => createWindowActions({ ...controls, now: () => latest.current }));
  return actions;
}

function workspaceOf(view: ShellView, snapshot: WorkspacesSnapshot | null): string | null {
  if (view.kind === "home") return view.workspaceId;
  return snapshot?.sessions.find(({ id }) => id === shownSession(view))?.workspaceId ?? null;
}

function runCommand(
  command: Exclude<WindowCommand, { kind: "settings" | "moved" | "set-up" | "taken" }>,
  actions: WindowActions,
  workspaceId: string | null,
): void {
  switch (command.kind) {
    case "new-session":
      actions.navigate({ kind: "home", workspaceId });
      break;
    case "resume":
      resume(actions).catch(actions.report);
      break;
    case "search":
      actions.search();
      break;
    case "import":
      actions.importSession();
      break;
    case "open-session":
      actions.openSession(command.sessionId);
      break;
    case "changes":
      // Only a panel's own window is sent this.
      break;
    case "mention":
      mention(command.sessionId, command.text);
      break;
    case "unsent":
      takeRefused(command.sessionId, command.text);
      break;
    default:
      unreachable(command);
  }
}

function historyStep(event: KeyboardEvent): "back" | "forward" | null {
  // An editor or a terminal that has used the chord (to indent, to jump a word) keeps it.
  if (event.defaultPrevented || !(isMac() ? event.metaKey : event.altKey)) return null;
  if (event.key === (isMac() ? "[" : "ArrowLeft")) return "back";
  return event.key === (isMac() ? "]" : "ArrowRight") ? "forward" : null;
}
