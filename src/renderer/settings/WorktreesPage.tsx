// The worktrees of the project's repository, and the removal of those that nothing needs any more.
import { useCallback, useState } from "react";
import type { WorktreeListing } from "../../shared/changes";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { Button, Empty, Note } from "../ui";
import type { SettingsPageProps } from "./controls";
import { Page, SettingsTable, usePageData } from "./controls";
import "./WorktreesPage.css";

type Worktree = WorktreeListing["worktrees"][number];

const DETACHED = "—";

export function WorktreesPage({ project, workspaces }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  const { data, error, reload, fail } = usePageData(
    useCallback(async () => (folder === null ? null : request("settings.worktrees", { folder })), [folder]),
  );
  return (
    <Page
      title={t("worktrees.heading")}
      lead={data?.root && <span className="worktrees-page-root mono small">{data.root}</span>}
      error={error}
    >
      {folder === null && <Empty>{t("instructions.noProject")}</Empty>}
      {folder !== null && data?.root === null && <Empty>{t("worktrees.notRepo", { folder })}</Empty>}
      {folder !== null && data?.root && (
        <Worktrees
          worktrees={data.worktrees}
          sessions={workspaces?.sessions ?? []}
          onRemove={(path) => request("settings.removeWorktree", { folder, path }).then(reload, fail)}
        />
      )}
    </Page>
  );
}

interface WorktreesProps {
  readonly worktrees: readonly Worktree[];
  readonly sessions: readonly SessionSummary[];
  readonly onRemove: (path: string) => void;
}

function Worktrees({ worktrees, sessions, onRemove }: WorktreesProps) {
  const t = useT();
  const [asked, setAsked] = useState<{ worktree: Worktree; button: HTMLElement } | null>(null);
  if (worktrees.length === 0) return <Empty>{t("worktrees.empty")}</Empty>;

  function answer(remove: boolean): void {
    if (!asked) return;
    setAsked(null);
    asked.button.focus();
    if (remove) onRemove(asked.worktree.path);
  }

  const answers = (
    <>
      <Button variant="danger" onClick={() => answer(true)}>
        {t("worktrees.remove")}
      </Button>
      <Button autoFocus onClick={() => answer(false)}>
        {t("worktrees.keep")}
      </Button>
    </>
  );
  return (
    <>
      <SettingsTable
        label={t("worktrees.heading")}
        columns={[t("worktrees.worktree"), t("worktrees.branch"), t("worktrees.session"), t("worktrees.state")]}
      >
        {worktrees.map((worktree) => (
          <WorktreeRow
            key={worktree.path}
            worktree={worktree}
            session={sessions.find(({ id }) => id === worktree.sessionId)}
            onRemove={(button) => setAsked({ worktree, button })}
          />
        ))}
      </SettingsTable>
      {asked && (
        <Note key={asked.worktree.path} kind="asks" actions={answers}>
          {t("worktrees.confirm", { name: asked.worktree.name, branch: asked.worktree.branch ?? DETACHED })}
        </Note>
      )}
    </>
  );
}

interface WorktreeRowProps {
  readonly worktree: Worktree;
  readonly session: SessionSummary | undefined;
  readonly onRemove: (button: HTMLElement) => void;
}

function WorktreeRow({ worktree: { name, path, branch, changes }, session, onRemove }: WorktreeRowProps) {
  const t = useT();
  const { openSession } = useActions();
  const kept = session !== undefined || changes > 0;
  return (
    <tr className="worktrees-page-row">
      <td className="mono small" data-tip={path}>
        <b>{name}</b>
      </td>
      <td className="mono small dim">{branch ?? DETACHED}</td>
      <td>
        {session ? (
          <button type="button" className="link cut" onClick={() => openSession(session.id)}>
            {session.title ?? t("session.untitled")}
          </button>
        ) : (
          <span className="faint">{t("worktrees.noSession")}</span>
        )}
      </td>
      <td className={changes > 0 ? "warn" : "dim"}>
        {changes > 0 ? t("worktrees.uncommitted", { count: changes }) : t("worktrees.clean")}
      </td>
      <td>
        <div className="worktrees-page-remove">
          {kept && <span className="help">{t(session ? "worktrees.inUse" : "worktrees.dirty")}</span>}
          <Button
            aria-label={t("worktrees.removeLabel", { name })}
            disabled={kept}
            onClick={(event) => onRemove(event.currentTarget)}
          >
            {t("worktrees.remove")}
          </Button>
        </div>
      </td>
    </tr>
  );
}
