// A session's side panel in a window of its own.
import { useCallback, useEffect, useMemo, useState } from "react";
import type { FileTarget } from "../../shared/files";
import { activeTab } from "../../shared/panes";
import type { AppInfo, WindowState } from "../../shared/window";
import { FileLinks } from "../content/file-links";
import { DecisionNews } from "../decision/DecisionNews";
import { prepareChanges } from "../git/changes-view";
import { useT } from "../i18n";
import { focusPane, requestPane, usePaneKeyboard } from "../pane-keyboard";
import { Panel } from "../panel/Panel";
import { type PaneHost, usePaneShortcuts } from "../panel/panes";
import { tabLook } from "../panel/tab-look";
import { request } from "../request";
import { useCommands, useSession, useWorkspaces } from "../streams";
import { Frame, useNotice } from "./Frame";
import { takeAlong, useDraftsAlong, useReopenedEdits } from "./resume";

interface PanelWindowProps {
  readonly info: AppInfo;
  readonly windowState: WindowState;
  readonly sessionId: string;
}

/**
 * The prop gives only the first session. From then on the state decides, since a session can move
 * to a new id while its panel is open.
 */
export function PanelWindow({ info, windowState, sessionId: openedWith }: PanelWindowProps) {
  const t = useT();
  const [sessionId, setSessionId] = useState(openedWith);
  const snapshot = useSession(sessionId);
  // Set during the render and not in an effect: React drops this output and renders again at once
  // with the new id, before the children are drawn for the old one. The comparison with the
  // current id keeps this from repeating without end.
  if (snapshot?.movedTo && snapshot.movedTo !== sessionId) setSessionId(snapshot.movedTo);
  const list = useWorkspaces();
  const summary = list?.sessions.find(({ id }) => id === sessionId);
  const workspace = list?.workspaces.find(({ id }) => id === summary?.workspaceId);

  const notice = useNotice();
  const { report } = notice;
  // Kept the same until the session or `report` changes, so the panel does not get a new host with
  // each render. `mention` goes out as a request because the composer is not in this window; a
  // failure lands in the notice.
  const host = useMemo<PaneHost>(
    () => ({
      openAgent: null,
      mention: (text) => void request("session.mention", { sessionId, text }).catch(report),
    }),
    [sessionId, report],
  );
  const openLink = useCallback(
    ({ path, lines }: FileTarget) => void requestPane("files.open", { sessionId, path, lines }).catch(report),
    [sessionId, report],
  );
  usePaneShortcuts(sessionId, report);
  // Null until the first snapshot, then "here".
  usePaneKeyboard(sessionId, snapshot && "here", report);
  const active = snapshot?.panel.active;
  // The window has just opened, or the tab was chosen in the session's window.
  useEffect(() => {
    // The body has the focus when no element does. Only then is the pane focused, so a tab change
    // from elsewhere does not pull the user out of a field.
    if (active && document.activeElement === document.body) focusPane();
  }, [active]);
  // Other commands are ignored here. A move only takes things along to the new id; the switch of
  // the session itself comes through `movedTo` in the snapshot.
  useCommands((command) => {
    if (command.kind === "changes") prepareChanges(sessionId, command.options);
    else if (command.kind === "moved") takeAlong(command.from, command.to);
  });
  useDraftsAlong(sessionId, report);
  useReopenedEdits(sessionId, report);

  const tab = snapshot && activeTab(snapshot.panel);
  // Missing parts are filtered out, so no separator is left over: a tab "Changes" in a session
  // "Login" gives "Changes · Login", and before the first snapshot only the session's title or the
  // untitled text shows.
  const title = [tab && tabLook(tab, snapshot, t)?.title, summary?.title ?? t("session.untitled")]
    .filter(Boolean)
    .join(" · ");
  useEffect(() => {
    document.title = title;
  }, [title]);

  // The panel waits for the snapshot and is keyed by session, so a move to a new id mounts it
  // afresh.
  return (
    <Frame info={info} windowState={windowState} side="window" notice={notice}>
      <header className="frame-bar">
        <h1 className="frame-title gap cut small dim">{title}</h1>
      </header>
      <main className="frame-card">
        <DecisionNews decision={snapshot?.decisions[0]} />
        <FileLinks value={openLink}>
          {snapshot && (
            <Panel
              key={sessionId}
              cover={null}
              sessionId={sessionId}
              snapshot={snapshot}
              summary={summary}
              workspace={workspace}
              host={host}
            />
          )}
        </FileLinks>
      </main>
    </Frame>
  );
}
