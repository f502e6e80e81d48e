// The projects and sessions that left the sidebar, and their way back.
import type { MouseEvent } from "react";
import { listArchived } from "../../shared/session-list";
import type { Translate } from "../../shared/strings";
import type { SessionSummary, WorkspacesSnapshot, WorkspaceView } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { WorkspaceIcon } from "../projects/WorkspaceIcon";
import { request } from "../request";
import { ago, MINUTE } from "../time";
import { anchorAtPointer, Badge, Button, Empty, Mark, useReport } from "../ui";
import type { SettingsPageProps } from "./controls";
import { Page, SettingsSection } from "./controls";
import "./ArchivedPage.css";

/**
 * Before the snapshot arrives there are no projects to list and `sessions` is null, so the page
 * shows just its title and lead. That keeps a list still loading apart from one that is truly
 * empty, which `SessionRows` puts into words.
 */
export function ArchivedPage({ workspaces: snapshot }: SettingsPageProps) {
  const t = useT();
  const projects = listArchived(snapshot?.workspaces ?? []);
  const sessions = snapshot && <SessionRows snapshot={snapshot} />;
  // The headings are there to tell two lists apart. With no archived project only the sessions
  // remain, and they stand without one.
  return (
    <Page title={t("settings.archived")} lead={t("archived.intro")} error={null}>
      {projects.length === 0 ? (
        sessions
      ) : (
        <>
          <SettingsSection title={t("archived.projects")}>
            <ul className="archived-page-list" aria-label={t("archived.projects")}>
              {projects.map((workspace) => (
                <ProjectRow key={workspace.id} workspace={workspace} />
              ))}
            </ul>
          </SettingsSection>
          <SettingsSection title={t("archived.sessions")}>{sessions}</SettingsSection>
        </>
      )}
    </Page>
  );
}

/**
 * Takes a snapshot that is not null, which is why its empty text can be believed.
 */
function SessionRows({ snapshot }: { snapshot: WorkspacesSnapshot }) {
  const t = useT();
  const sessions = listArchived(snapshot.sessions);
  if (sessions.length === 0) return <Empty>{t("list.empty")}</Empty>;
  // The project is looked up among all workspaces, archived or not, since a session may be
  // archived while its project is still in use. A session whose project is not found still gets
  // its row.
  return (
    <ul className="archived-page-list" aria-label={t("archived.sessions")}>
      {sessions.map((session) => (
        <SessionRow
          key={session.id}
          session={session}
          workspace={snapshot.workspaces.find(({ id }) => id === session.workspaceId)}
        />
      ))}
    </ul>
  );
}

/**
 * Shows the path on the remote side where the workspace has one, and the local folder otherwise.
 */
function ProjectRow({ workspace }: { workspace: WorkspaceView }) {
  const t = useT();
  const report = useReport();
  // Only clears the flag. The list comes from the snapshot, so the row stays until a new snapshot
  // comes without it; a failed request leaves it in place and is reported.
  const restore = () => request("workspace.flags", { workspaceId: workspace.id, flags: { archived: false } });
  return (
    <li>
      <Mark>
        <WorkspaceIcon workspace={workspace} />
      </Mark>
      <div className="archived-page-words">
        <Name name={workspace.name} missing={workspace.missing} />
        <span className="help mono cut">{workspace.remote?.path ?? workspace.folder}</span>
      </div>
      <Button onClick={() => restore().catch(report)}>{t("menu.session.restore")}</Button>
    </li>
  );
}

/**
 * `archivedAt` is narrowed to a number here, so the row can work out an age with no null check.
 * `workspace` is undefined when the snapshot has no project of that id.
 */
interface SessionRowProps {
  readonly session: SessionSummary & { readonly archivedAt: number };
  readonly workspace: WorkspaceView | undefined;
}

/**
 * The words are a button that opens the session, still archived; only the restore button clears
 * the flag. An unknown project leaves the icon out, its name blank and the missing-folder badge
 * off.
 */
function SessionRow({ session, workspace }: SessionRowProps) {
  const t = useT();
  const actions = useActions();
  const restore = () => request("session.flags", { sessionId: session.id, flags: { archived: false } });
  // Worked out on render and with no timer, so the age stands still until something renders the
  // row again.
  const when = archivedText(session.archivedAt, Date.now(), t);

  function onContextMenu(event: MouseEvent): void {
    // Keeps the browser's own context menu from opening along with the app's.
    event.preventDefault();
    actions.sessionMenu(session, anchorAtPointer(event), null);
  }

  return (
    <li onContextMenu={onContextMenu}>
      <Mark>{workspace && <WorkspaceIcon workspace={workspace} />}</Mark>
      <button type="button" className="archived-page-words" onClick={() => actions.openSession(session.id)}>
        <Name name={session.title ?? t("session.untitled")} missing={workspace?.missing === true} />
        <span className="help num cut">
          {t(session.messageCount === 1 ? "list.rowOne" : "list.row", {
            workspace: workspace?.name ?? "",
            count: session.messageCount,
            when,
          })}
        </span>
      </button>
      <Button onClick={() => restore().catch(actions.report)}>{t("menu.session.restore")}</Button>
      <Button variant="danger" onClick={() => actions.deleteSession(session)}>
        {t("menu.session.delete")}
      </Button>
    </li>
  );
}

/**
 * Shared by both kinds of row. The badge sits outside the part that carries `cut`.
 */
function Name({ name, missing }: { name: string; missing: boolean }) {
  const t = useT();
  return (
    <span className="archived-page-name">
      <b className="cut">{name}</b>
      {missing && <Badge tone="warn">{t("sidebar.folderMissing")}</Badge>}
    </span>
  );
}

/**
 * Anything younger than `MINUTE` reads as just archived, and exactly `MINUTE` already goes to
 * `ago`. A time ahead of the clock lands in the first case as well: `at` 5000 past `now` gives
 * -5000, so no negative age is worded.
 */
function archivedText(at: number, now: number, t: Translate): string {
  return now - at < MINUTE ? t("list.archivedNow") : t("list.archivedAgo", { when: ago(at, now, t) });
}
