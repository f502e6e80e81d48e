/*
 * Lays out the sidebar: fixed rows for navigation on top, then pinned sessions, the projects and
 * the default workspace, with the settings at the foot. `listSidebar` turns the snapshot and the
 * saved sort orders into the lists, and the sections below only draw them. Sorting and folding
 * live in one saved view held by `Sidebar`; sections receive it with `onChange` and pass back
 * functions from the old view to the new one, so a change builds on the latest state.
 */
import {
  ArrowDownWideNarrow,
  Blocks,
  ChevronsDownUp,
  ChevronsUpDown,
  Plus,
  Search,
  Server,
  Settings2,
} from "lucide-react";
import { type ReactNode, useMemo } from "react";
import type { StringKey } from "../../shared/strings";
import type { WorkspacesSnapshot } from "../../shared/workspaces";
import { useActions } from "../actions";
import { HOME, type ShellView, shownSession } from "../history";
import { useT } from "../i18n";
import { modChord } from "../keys";
import { Empty, Fold, FoldArrow, IconButton, LogoLockup, Menu, Row, SectionTitle, useAnchor } from "../ui";
import { type Group, listSidebar } from "./listing";
import { ProjectGroup } from "./ProjectGroup";
import { GroupSessions, SessionRow } from "./SessionRow";
import {
  type ChangeView,
  DEFAULT_SECTION,
  PROJECT_SORTS,
  PROJECTS_SECTION,
  type ProjectSort,
  SESSION_SORTS,
  type SessionSort,
  type SidebarView,
  useSidebarView,
  withFolded,
} from "./view-state";
import "./Sidebar.css";

/**
 * Typed over both sets of sorts, so a sort added to either without a label here fails to compile.
 * "name" belongs to both and shares one label.
 */
const SORT_LABELS: Readonly<Record<ProjectSort | SessionSort, StringKey>> = {
  activity: "sidebar.sortActivity",
  name: "sidebar.sortName",
  added: "sidebar.sortAdded",
  updated: "sidebar.sortUpdated",
};

interface SidebarProps {
  readonly snapshot: WorkspacesSnapshot | null;
  readonly view: ShellView;
  readonly onSettings: () => void;
}

/**
 * `snapshot` is null until the workspaces have arrived. The frame and its navigation rows show
 * even then; only the lists wait.
 */
export function Sidebar({ snapshot, view, onSettings }: SidebarProps) {
  const t = useT();
  const actions = useActions();
  const [saved, onChange] = useSidebarView();
  const { projectSort, defaultSort } = saved;
  // Depends on the two sort fields and not on `saved` as a whole, because folding a section also
  // replaces `saved` and would otherwise sort everything again.
  const listing = useMemo(
    () => snapshot && listSidebar(snapshot, { projectSort, defaultSort }),
    [snapshot, projectSort, defaultSort],
  );
  // The id compared with each row to mark the session on show; when it is null, no row is marked.
  const current = shownSession(view);
  return (
    <nav className="frame-side" aria-label={t("sidebar.label")}>
      <div className="sidebar-head">
        <div className="sidebar-brand">
          <LogoLockup height={22} />
          <IconButton label={t("sidebar.search")} keys={modChord("K")} icon={<Search />} onClick={actions.search} />
        </div>
        <Row mark={<Plus />} current={view.kind === "home"} onClick={() => actions.navigate(HOME)}>
          {t("sidebar.newSession")}
        </Row>
        <Row
          mark={<Blocks />}
          current={view.kind === "extensions"}
          onClick={() => actions.navigate({ kind: "extensions", tab: "packages" })}
        >
          {t("sidebar.extensions")}
        </Row>
        <Row mark={<Server />} current={view.kind === "servers"} onClick={() => actions.navigate({ kind: "servers" })}>
          {t("sidebar.ssh")}
        </Row>
      </div>
      <div className="sidebar-list scrolls">
        {listing && listing.pinned.length > 0 && <SectionTitle>{t("sidebar.pinned")}</SectionTitle>}
        {listing?.pinned.map((row) => (
          <SessionRow key={row.session.id} {...row} current={row.session.id === current} />
        ))}
        <Projects projects={listing?.projects ?? null} current={current} saved={saved} onChange={onChange} />
        {listing?.defaultGroup && (
          <DefaultSection {...listing.defaultGroup} current={current} saved={saved} onChange={onChange} />
        )}
      </div>

      <div className="sidebar-foot">
        <Row mark={<Settings2 />} onClick={onSettings}>
          {t("sidebar.settings")}
        </Row>
      </div>
    </nav>
  );
}

/**
 * What a section needs to read and change the saved view; the props of the sections below extend
 * it.
 */
interface Saved {
  readonly saved: SidebarView;
  readonly onChange: ChangeView;
}

/** `projects` is null until the list has arrived. */
function Projects({
  projects,
  current,
  saved,
  onChange,
}: Saved & { projects: readonly Group[] | null; current: string | null }) {
  const t = useT();
  const { newWorkspace } = useActions();
  // Empty both before the list arrives and when there are no projects; either way the fold button
  // is disabled.
  const ids = projects?.map(({ workspace }) => workspace.id) ?? [];
  // The length check matters because `every` is true for an empty array. With projects a and b and
  // only a folded, this is false, so the button folds both; the next click finds both folded and
  // opens them.
  const allFolded = ids.length > 0 && ids.every((id) => saved.collapsed.includes(id));
  const buttons = (
    <>
      <IconButton
        small
        label={t(allFolded ? "sidebar.expandAll" : "sidebar.collapseAll")}
        icon={allFolded ? <ChevronsUpDown /> : <ChevronsDownUp />}
        disabled={ids.length === 0}
        onClick={() => onChange((view) => withFolded(view, ids, !allFolded))}
      />
      <SortButton
        label={t("sidebar.sortProjects")}
        sorts={PROJECT_SORTS}
        value={saved.projectSort}
        onValue={(projectSort) => onChange((view) => ({ ...view, projectSort }))}
      />
      <IconButton small label={t("sidebar.addProject")} icon={<Plus />} onClick={newWorkspace} />
    </>
  );
  // An empty array shows the hint that there are no projects, while null shows nothing, so the
  // hint does not flash up before the list is there. Folding this section leaves the folds of the
  // single projects as they are.
  return (
    <Section id={PROJECTS_SECTION} title={t("sidebar.projects")} buttons={buttons} saved={saved} onChange={onChange}>
      {projects?.length === 0 && <Empty>{t("sidebar.empty")}</Empty>}
      {projects?.map((group) => {
        const { id } = group.workspace;
        // Only folded ids are stored, so a project that has just been added starts open.
        const open = !saved.collapsed.includes(id);
        return <ProjectGroup key={id} {...group} current={current} open={open} onChange={onChange} />;
      })}
    </Section>
  );
}

/**
 * Folds under the fixed `DEFAULT_SECTION` id rather than the workspace's own, and has its own sort
 * order, separate from that of the projects. Its plus button goes to the home view with this
 * workspace's id.
 */
function DefaultSection({ workspace, sessions, current, saved, onChange }: Saved & Group & { current: string | null }) {
  const t = useT();
  const { navigate } = useActions();
  const buttons = (
    <>
      <SortButton
        label={t("sidebar.sortDefault")}
        sorts={SESSION_SORTS}
        value={saved.defaultSort}
        onValue={(defaultSort) => onChange((view) => ({ ...view, defaultSort }))}
      />
      <IconButton
        small
        label={t("sidebar.newSessionIn", { name: workspace.name })}
        icon={<Plus />}
        onClick={() => navigate({ kind: "home", workspaceId: workspace.id })}
      />
    </>
  );
  return (
    <Section id={DEFAULT_SECTION} title={workspace.name} buttons={buttons} saved={saved} onChange={onChange}>
      {sessions.length === 0 && <Empty>{t("sidebar.noSessions")}</Empty>}
      <GroupSessions sessions={sessions} current={current} />
    </Section>
  );
}

/**
 * A titled block that folds. Its id goes into the same `collapsed` list as the project ids, so it
 * must differ from every workspace id, or the two would fold together.
 */
function Section({
  id,
  title,
  buttons,
  saved,
  onChange,
  children,
}: Saved & { id: string; title: string; buttons: ReactNode; children: ReactNode }) {
  // Also serves as the `folded` argument in the click handler: an open section passes true and
  // gets folded, a folded one passes false and gets opened.
  const open = !saved.collapsed.includes(id);
  return (
    <>
      <SectionTitle actions={buttons}>
        <button
          type="button"
          className="sidebar-section"
          aria-expanded={open}
          onClick={() => onChange((view) => withFolded(view, [id], open))}
        >
          {title}
          <FoldArrow size={12} />
        </button>
      </SectionTitle>
      <Fold open={open}>{children}</Fold>
    </>
  );
}

interface SortButtonProps<Sort> {
  readonly label: string;
  readonly sorts: readonly Sort[];
  readonly value: Sort;
  readonly onValue: (sort: Sort) => void;
}

/**
 * The type parameter ties `sorts`, `value` and `onValue` together, so a button for projects cannot
 * hand a session sort to its handler. The menu is mounted only while the anchor is set, and
 * closing it clears the way for the next opening.
 */
function SortButton<Sort extends ProjectSort | SessionSort>({ label, sorts, value, onValue }: SortButtonProps<Sort>) {
  const t = useT();
  const menu = useAnchor("below", "end");
  // `as const` keeps `kind` the literal "item"; as a plain string it would not fit the entries
  // that `Menu` takes.
  const entries = sorts.map((sort) => ({
    kind: "item" as const,
    label: t(SORT_LABELS[sort]),
    selected: sort === value,
    onSelect: () => onValue(sort),
  }));
  return (
    <>
      <IconButton small label={label} icon={<ArrowDownWideNarrow />} aria-haspopup="menu" onClick={menu.open} />
      {menu.anchor && <Menu anchor={menu.anchor} label={label} entries={entries} onClose={menu.close} />}
    </>
  );
}
