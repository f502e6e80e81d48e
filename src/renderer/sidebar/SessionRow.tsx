/*
 * Draws sessions as sidebar rows, either one by one or as a group cut to a first few with a button
 * for the rest. A row turns the session's state into a mark and a trailing text, and passes
 * clicks, the context menu and keys on to the shared actions. It keeps no copy of the session, so
 * what it shows follows the props and the clock.
 */
import { type KeyboardEvent, type MouseEvent, memo, useState } from "react";
import type { Translate } from "../../shared/strings";
import type { SessionSummary, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { WorkspaceIcon } from "../projects/WorkspaceIcon";
import { ago, MINUTE, useNow } from "../time";
import { anchorAtPointer, anchorBelow, Dot, Row, Spinner } from "../ui";
import { leaveFocus } from "./focus-heir";

/** How many sessions a group shows before its button for the rest. */
const SHOWN = 8;

/**
 * With 11 sessions, 8 rows show and the button offers 3 more; with exactly 8 there is no button.
 * The caller's order decides which ones stay visible. Whether the group is expanded is local
 * state, lost when the component unmounts.
 */
export function GroupSessions({ sessions, current }: { sessions: readonly SessionSummary[]; current: string | null }) {
  const t = useT();
  const [all, setAll] = useState(false);
  return (
    <>
      {(all ? sessions : sessions.slice(0, SHOWN)).map((session) => (
        <SessionRow key={session.id} session={session} current={session.id === current} />
      ))}
      {sessions.length > SHOWN && (
        <Row className="sidebar-more small faint" onClick={() => setAll(!all)}>
          {all ? t("sidebar.showLess") : t("sidebar.showMore", { count: sessions.length - SHOWN })}
        </Row>
      )}
    </>
  );
}

interface SessionRowProps {
  readonly session: SessionSummary;
  readonly current: boolean;
  /** Given where sessions of several workspaces stand together. */
  readonly workspace?: WorkspaceView;
}

/**
 * `memo` skips the render while `session`, `current` and `workspace` are the same references, so
 * one changed session need not redraw the whole list.
 */
export const SessionRow = memo(function SessionRow({ session, current, workspace }: SessionRowProps) {
  const t = useT();
  const actions = useActions();
  // The time comes from a hook because `memo` would otherwise leave the age standing still while
  // the props do not change.
  const now = useNow(true, MINUTE / 4);

  function onContextMenu(event: MouseEvent): void {
    event.preventDefault();
    actions.sessionMenu(session, anchorAtPointer(event), null);
  }

  // Offers the menu without a mouse, through the ContextMenu key or Shift+F10, and places it below
  // the row as there is no pointer position. Other keys return before `preventDefault`, so they
  // keep their usual effect.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key === "F2") actions.rename(session);
    else if (event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey))
      actions.sessionMenu(session, anchorBelow(event.currentTarget), null);
    else return;
    event.preventDefault();
  }

  // Stands in the leading place unless a workspace is given; then the workspace icon takes that
  // place and the state moves in front of the title.
  const state = <StateMark session={session} />;
  return (
    <Row
      ref={leaveFocus}
      className="sidebar-session"
      data-state={session.state}
      data-unread={session.unread || undefined}
      current={current}
      mark={workspace ? <WorkspaceIcon workspace={workspace} /> : state}
      end={<span className="fig">{trailingText(session, now, t)}</span>}
      onClick={() => actions.openSession(session.id)}
      onContextMenu={onContextMenu}
      onKeyDown={onKeyDown}
    >
      {workspace && <span className="sidebar-second-mark">{state}</span>}
      {session.title ?? t("session.untitled")}
    </Row>
  );
});

/**
 * The order of the checks is the priority: unread counts only for an idle session, so one that is
 * both running and unread shows the spinner. A state other than running, failed or idle gets the
 * waiting dot.
 */
function StateMark({ session: { state, unread } }: { session: SessionSummary }) {
  const t = useT();
  if (state === "running") return <Spinner label={t("sidebar.running")} />;
  if (state === "failed") return <Dot tone="err" label={t("sidebar.failed")} />;
  if (state !== "idle") return <Dot tone="yours" label={t("sidebar.waiting")} />;
  return unread ? <Dot tone="info" label={t("sidebar.unread")} /> : <Dot tone="hollow" />;
}

/**
 * A session that waits for the user says so in place of its age. "Draft" needs both a missing
 * title and no messages: an untitled session with 3 messages shows its age.
 */
function trailingText({ state, title, messageCount, modified }: SessionSummary, now: number, t: Translate): string {
  if (state === "waiting" || state === "question") return t(`sidebar.${state}`);
  return title === null && messageCount === 0 ? t("sidebar.draft") : ago(modified, now, t);
}
