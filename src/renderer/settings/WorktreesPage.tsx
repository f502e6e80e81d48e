// The worktrees of the project's repository with the removal of those that nothing needs, and the user's settings for
// worktrees and language servers.
import { useCallback, useState } from "react";
import type { WorktreeListing } from "../../shared/changes";
import type { SharedSettingsView } from "../../shared/settings-schemas";
import type { SessionSummary } from "../../shared/workspaces";
import { useActions } from "../actions";
import { useT } from "../i18n";
import { request } from "../request";
import { Badge, Button, Empty, Note, RemoveQuestion } from "../ui";
import type { SettingsPageProps } from "./controls";
import {
  FileErrorsNote,
  FootNote,
  Page,
  PathList,
  SettingRow,
  SettingsSection,
  SettingsTable,
  SharedToggle,
  useFieldFocus,
  usePageData,
} from "./controls";
import "./WorktreesPage.css";

type Worktree = WorktreeListing["worktrees"][number];

/**
 * Stands for a branch of null, in the table and in the question alike.
 */
const DETACHED = "—";

/**
 * Without a project only the user's settings are shown, under a line that says so. With one, the
 * listing decides between the table and the note that the folder is no repository. A removal is
 * followed by a reload, so the table changes only with the new listing.
 */
export function WorktreesPage({ project, field, workspaces }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // Without a folder null takes the listing's place; `Promise.all` passes it through, so the
  // shared settings stay second in the result. They are asked for with a null folder, so the
  // project's own file is left out.
  const load = useCallback(
    () =>
      Promise.all([
        folder === null ? null : request("settings.worktrees", { folder }),
        request("settings.shared", { folder: null }),
      ]),
    [folder],
  );
  const { data, error, reload, fail } = usePageData(load);
  // `listing` is undefined while loading and null without a project. The test `listing?.root ===
  // null` below is false for both, so "not a repository" is told only of a listing that has
  // arrived.
  const [listing, shared] = data ?? [];
  useFieldFocus(field, data !== null);
  // Typed for a folder that may be null, but handed on only when there is one.
  const openLsp = () => request("settings.openFile", { folder, file: { kind: "lsp" } }).catch(fail);
  return (
    <Page
      title={t("worktrees.heading")}
      lead={listing?.root && <span className="worktrees-page-root mono small">{listing.root}</span>}
      error={error}
    >
      {shared && <FileErrorsNote errors={shared.errors} />}
      {folder === null && <Empty>{t("instructions.noProject")}</Empty>}
      {folder !== null && listing?.root === null && <Empty>{t("worktrees.notRepo", { folder })}</Empty>}
      {folder !== null && listing?.root && (
        <Worktrees
          worktrees={listing.worktrees}
          sessions={workspaces?.sessions ?? []}
          onRemove={(path) => request("settings.removeWorktree", { folder, path }).then(reload, fail)}
        />
      )}
      {shared && <UserSettings view={shared} onOpenLsp={folder === null ? undefined : openLsp} />}
    </Page>
  );
}

/**
 * The rows for links and the indicator are read-only, with a note that names the user's file.
 * `hideWorktree` speaks of hiding while its row speaks of the indicator, so the toggle gets
 * `invert`; without it the switch would show the opposite.
 */
function UserSettings({
  view: { settings, userFile },
  onOpenLsp,
}: {
  view: SharedSettingsView;
  /**
   * Undefined when no project is open; the button is then disabled. It is a required member, so a
   * caller has to say so outright.
   */
  onOpenLsp: (() => void) | undefined;
}) {
  const t = useT();
  // An unset list is shown as an empty one.
  const links = settings.worktreeLinks.value ?? [];
  return (
    <>
      <div className="worktrees-page-settings">
        <SettingRow id="worktree-links" label={t("worktrees.links")} help={t("worktrees.linksHelp")} readOnly top>
          <PathList paths={links} />
        </SettingRow>
        <SettingRow id="worktree-indicator" label={t("worktrees.indicator")} readOnly>
          <SharedToggle label={t("worktrees.indicator")} setting={settings.hideWorktree} scope="user" invert />
        </SettingRow>
        <FootNote>{t("worktrees.readOnly", { file: userFile })}</FootNote>
      </div>
      <SettingsSection
        id="lsp"
        title={
          <>
            {t("worktrees.lsp")}
            <Badge>{t("worktrees.lspBadge")}</Badge>
          </>
        }
        actions={<SharedToggle label={t("worktrees.lsp")} setting={settings.lsp} scope="user" />}
      >
        <Note
          actions={
            <Button disabled={!onOpenLsp} onClick={onOpenLsp}>
              {t("worktrees.openLsp")}
            </Button>
          }
        >
          {t("worktrees.lspNote")}
        </Note>
      </SettingsSection>
    </>
  );
}

/**
 * `sessions` may be empty, as it is when the workspaces are not there; `onRemove` is called only
 * after the question was answered with yes.
 */
interface WorktreesProps {
  readonly worktrees: readonly Worktree[];
  readonly sessions: readonly SessionSummary[];
  readonly onRemove: (path: string) => void;
}

/**
 * A row's button does not remove anything: it puts its worktree into `asked`, which brings up the
 * question below the table, and only the answer there calls `onRemove` with the path.
 */
function Worktrees({ worktrees, sessions, onRemove }: WorktreesProps) {
  const t = useT();
  // Holds the whole worktree, so the question keeps the name and branch of the row that was
  // clicked even if the list is loaded anew. The question has the path as its key: asking for
  // another row while it is open starts a new one with fresh state.
  const [asked, setAsked] = useState<Worktree | null>(null);
  // Stands after the hooks, since React needs them called in the same order on each render, with
  // worktrees or without.
  if (worktrees.length === 0) return <Empty>{t("worktrees.empty")}</Empty>;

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
            onRemove={() => setAsked(worktree)}
          />
        ))}
      </SettingsTable>
      {asked && (
        <RemoveQuestion key={asked.path} onRemove={() => onRemove(asked.path)} onClose={() => setAsked(null)}>
          {t("worktrees.confirm", { name: asked.name, branch: asked.branch ?? DETACHED })}
        </RemoveQuestion>
      )}
    </>
  );
}

/**
 * `session` is undefined if the worktree names none or if the one it names is not in the list.
 */
interface WorktreeRowProps {
  readonly worktree: Worktree;
  readonly session: SessionSummary | undefined;
  readonly onRemove: () => void;
}

/**
 * The reason beside the button names the session first. With a session and 2 changes it says "in
 * use", while the state column still counts the 2 changes.
 */
function WorktreeRow({ worktree: { name, path, branch, changes }, session, onRemove }: WorktreeRowProps) {
  const t = useT();
  const { openSession } = useActions();
  // Either one is enough to disable the button: a clean worktree with a session is kept, and so is
  // one without a session that has 1 uncommitted change. Only with no session and 0 changes can
  // the removal be asked for.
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
          <Button aria-label={t("worktrees.removeLabel", { name })} disabled={kept} onClick={onRemove}>
            {t("worktrees.remove")}
          </Button>
        </div>
      </td>
    </tr>
  );
}
