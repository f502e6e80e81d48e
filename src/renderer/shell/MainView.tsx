// What the main card shows.
import { useMemo } from "react";
import type { SettingsPage } from "../../shared/settings";
import { type SettingsProject, settingsProject } from "../../shared/settings-project";
import type { WorkspacesSnapshot, WorkspaceView } from "../../shared/workspaces";
import { currentView, originOf, shownSession, type ViewHistory, workView } from "../history";
import { lazyView } from "../lazy-view";
import { Home, homeWorkspace } from "../session/Home";
import type { SettingsPageProps } from "../settings/controls";
import { SETTINGS_VIEWS } from "../settings/views";
import { Boundary } from "../ui";

/**
 * Made at module level, so that their identity holds from one render to the next.
 * `SessionView.prepare` is also handed to `Home` below, which can call it before a session shows.
 */
const ExtensionsPage = lazyView(async () => (await import("../extensions/ExtensionsPage")).ExtensionsPage);
const SessionView = lazyView(async () => (await import("../session/SessionView")).SessionView);
const ServersPage = lazyView(async () => (await import("../servers/ServersPage")).ServersPage);

/** They wait for the snapshot: without it they would first show that there is no project. */
const PROJECT_PAGES: readonly SettingsPage[] = [
  "general",
  "permissions",
  "trust",
  "subagents",
  "worktrees",
  "instructions",
  "hooks",
];

interface MainViewProps {
  readonly history: ViewHistory;
  readonly snapshot: WorkspacesSnapshot | null;
  readonly listed: readonly WorkspaceView[];
  /** A workspace was picked for the new session. */
  readonly onWorkspace: (id: string) => void;
}

/**
 * Settings, extensions and servers are settled by the view's kind alone. What remains is looked up
 * as a session, and home is the last resort. The key on each `Boundary` decides what counts as a
 * new page: when it changes, React discards the state below and mounts again.
 */
export function MainView({ history, snapshot, listed, onWorkspace }: MainViewProps) {
  const view = currentView(history);
  if (view.kind === "settings") {
    // The project comes from the work view in the history, not from the settings view, and is null
    // until the snapshot arrives. The key names only the page, so a search result for another
    // field on the same page keeps it mounted and changes just `field`.
    const project = snapshot && settingsProject(originOf(workView(history)), snapshot);
    return (
      <Boundary key={`settings:${view.page}`}>
        <SettingsPageView page={view.page} field={view.field} project={project} workspaces={snapshot} />
      </Boundary>
    );
  }
  if (view.kind === "extensions") {
    if (!snapshot) return null;
    const work = workView(history);
    // On home the chosen workspace is first resolved against the listed ones by `homeWorkspace`,
    // and becomes null where that finds none. Other work views already lead to their origin and
    // pass unchanged.
    const shown =
      work.kind === "home" ? { ...work, workspaceId: homeWorkspace(listed, work.workspaceId)?.id ?? null } : work;
    // The whole view is the key here, so another tab or field mounts the page afresh, unlike in
    // the settings.
    return (
      <Boundary key={JSON.stringify(view)}>
        <ExtensionsPage project={settingsProject(originOf(shown), snapshot)} tab={view.tab} field={view.field} />
      </Boundary>
    );
  }
  if (view.kind === "servers") {
    return (
      <Boundary key="servers">
        <ServersPage />
      </Boundary>
    );
  }
  const summary = snapshot?.sessions.find(({ id }) => id === shownSession(view));
  if (summary) {
    const workspace = snapshot?.workspaces.find(({ id }) => id === summary.workspaceId);
    // Only the session is in the key: going to one of its subagents or to its tree changes the
    // props and keeps the mounted view.
    return (
      <Boundary key={`session:${summary.id}`}>
        <SessionView
          summary={summary}
          workspace={workspace}
          agentId={view.kind === "subagent" ? view.agentId : null}
          tree={view.kind === "tree"}
        />
      </Boundary>
    );
  }
  // A session view gets here when its session is not found. Before the first snapshot that proves
  // nothing, so nothing shows; afterwards home shows, with no workspace chosen.
  if (view.kind !== "home" && !snapshot) return null;
  const workspaceId = view.kind === "home" ? view.workspaceId : null;
  return (
    // Asked for anew, for another project, it begins afresh; a project that is picked there takes no step.
    <Boundary key={`home:${history.index}`}>
      <Home
        workspaces={listed}
        workspaceId={workspaceId}
        prepareSession={SessionView.prepare}
        onWorkspace={onWorkspace}
      />
    </Boundary>
  );
}

function SettingsPageView({ page, field, project, workspaces }: SettingsPageProps & { readonly page: SettingsPage }) {
  const Page = SETTINGS_VIEWS[page];
  // Stands before the early return because React needs the same hooks in the same order on each
  // render.
  const steady = useSteadyProject(project);
  if (!workspaces && PROJECT_PAGES.includes(page)) return null;
  return <Page project={steady} field={field} workspaces={workspaces} />;
}

/** Every snapshot makes a new record; a page loads again only when the project itself changed. */
function useSteadyProject(project: SettingsProject | null): SettingsProject | null {
  // The defaults let a null project pass through the same hook, and a missing `folder` marks it.
  // The memo compares four plain values, so a new record with equal contents gives back the
  // earlier object. A field added to `SettingsProject` must be added here and to the dependencies
  // to reach the pages.
  const { folder, name = "", source = "workspace", sessionId = null } = project ?? {};
  return useMemo(
    () => (folder === undefined ? null : { folder, name, source, sessionId }),
    [folder, name, source, sessionId],
  );
}
