// The bar over a session: its name and menu, and the ways into its panel.
import { Ellipsis, FolderGit2, ListChecks, PanelRight } from "lucide-react";
import { memo, type ReactNode } from "react";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { openPane, PANE_INFO, PANE_ORDER, paneChord } from "../panel/panes";
import { request } from "../request";
import type { Remote } from "../servers/remote-place";
import { RemoteLine } from "../servers/StateDot";
import { anchorBelow, Button, IconButton } from "../ui";
import type { OverviewControl } from "./Overview";
import "./SessionTitle.css";

interface SessionTitleProps {
  readonly summary: SessionSummary;
  /**
   * Null leaves out the remote line under the name.
   */
  readonly remote: Remote | null;
  /** The name of the one that the agent works in, unless the user has had it hidden. */
  readonly worktree: string | undefined;
  /** Undefined until the session's snapshot is there. */
  readonly panelShown: boolean | undefined;
  /**
   * Holds two separate facts: open is what the user chose, room is whether there is space. With
   * open true and room false the button is disabled and not pressed, yet open stays true, so the
   * overview counts as pressed again once there is room.
   */
  readonly overview: OverviewControl;
  /**
   * A function and not the text itself: it is called at the moment the menu button is clicked, so
   * a reply that grows does not change this prop and cannot by itself draw the bar anew.
   */
  readonly readReply: () => string | null;
}

/**
 * memo compares the props by identity, so the caller has to pass readReply as the same function
 * each time; an inline arrow there would make the bar render with every change of the snapshot.
 */
export const SessionTitle = memo(function SessionTitle({
  summary,
  remote,
  worktree,
  panelShown,
  overview,
  readReply,
}: SessionTitleProps) {
  const t = useT();
  const { sessionMenu, report } = useActions();
  const sessionId = summary.id;
  // Tests for undefined and not for falsy, since false is a real answer here: the panel is known
  // to be closed. Only while nothing is known are the pane buttons and the panel's toggle
  // disabled.
  const waiting = panelShown === undefined;

  return (
    <header className="session-title">
      <div className="session-title-name">
        <h1 className="cut">{summary.title ?? t("session.untitled")}</h1>
        {remote && <RemoteLine remote={remote} />}
        {worktree && (
          <small className="session-title-worktree">
            <FolderGit2 size={11} />
            <span className="cut">{t("home.worktreeAt", { name: worktree })}</span>
          </small>
        )}
      </div>
      <IconButton
        label={t("menu.session")}
        icon={<Ellipsis />}
        aria-haspopup="menu"
        onClick={(event) => sessionMenu(summary, anchorBelow(event.currentTarget), readReply())}
      />
      <span className="gap" />
      {PANE_ORDER.map((pane) => {
        // Renamed to Icon because JSX takes a lower-case tag for an HTML element. The label is a
        // key, which still has to go through t.
        const { label, icon: Icon } = PANE_INFO[pane];
        return (
          <IconButton
            key={pane}
            label={t(label)}
            keys={paneChord(pane)}
            icon={<Icon />}
            disabled={waiting}
            onClick={() => openPane(sessionId, pane).catch(report)}
          />
        );
      })}
      <i className="session-title-rule" />
      <IconButton
        ref={overview.button}
        label={t("overview.label")}
        icon={<ListChecks />}
        pressed={overview.open && overview.room}
        disabled={!overview.room}
        data-tip={t(overview.room ? "overview.label" : "overview.noRoom")}
        onClick={() => overview.setOpen(!overview.open)}
      />
      <IconButton
        label={t("session.panel")}
        icon={<PanelRight />}
        pressed={panelShown ?? false}
        disabled={waiting}
        onClick={() => request("panel.toggle", { sessionId }).catch(report)}
      />
    </header>
  );
});

/**
 * The texts arrive already translated, so one bar serves both the subagent and the tree.
 */
interface InnerTitleProps {
  readonly sessionTitle: string;
  readonly heading: string;
  /** The smaller line under the heading. */
  readonly note: ReactNode;
  /** Buttons before the one that goes back. */
  readonly actions?: ReactNode;
  readonly backLabel: string;
  /** For a view that has nothing of its own to take the keyboard. */
  readonly focusBack?: boolean;
  /**
   * Called from two places: the session's title before the heading, and the button at the end of
   * the bar.
   */
  readonly onBack: () => void;
}

/** The bar over a view that lies inside the session. */
export function InnerTitle({ sessionTitle, heading, note, actions, backLabel, focusBack, onBack }: InnerTitleProps) {
  return (
    <header className="session-title">
      <div className="session-title-inner gap">
        <div>
          <button type="button" className="cut" onClick={onBack}>
            {sessionTitle}
          </button>
          <span className="faint" aria-hidden>
            ›
          </span>
          <h1 className="cut">{heading}</h1>
        </div>
        <small>{note}</small>
      </div>
      {actions}
      <Button variant="quiet" autoFocus={focusBack} onClick={onBack}>
        {backLabel}
      </Button>
    </header>
  );
}
