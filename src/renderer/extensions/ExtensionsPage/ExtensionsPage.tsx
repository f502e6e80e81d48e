// Everything that the agent is made of, and the switches for it. Packages and resources are the user's own; the
// project decides only which MCP servers show.
import { useCallback, useEffect, useRef, useState } from "react";
import type {
  ExtensionsView,
  PackageRef,
  PackageTask,
  ResourceScope,
  ResourceToggle,
} from "../../../shared/extensions";
import type { RequestAnswer } from "../../../shared/ipc";
import type { SettingsProject } from "../../../shared/settings-project";
import type { ExtensionsTab } from "../../history";
import { useT } from "../../i18n";
import { request } from "../../request";
import { FileErrorsNote, Page, useFieldFocus, usePageData } from "../../settings/controls";
import { usePackageTask } from "../../streams";
import { Button, Note, Tabs } from "../../ui";
import { extensionsChanged, useExtensionsChanged } from "../changes";
import { McpServers } from "../McpServers";
import { Builtins } from "./Builtins";
import { InstallBox } from "./InstallBox";
import { IssuesList } from "./IssuesList";
import { PackagesTable } from "./PackagesTable";
import { PromptsTable, SkillsTable } from "./ResourceTables";
import "./ExtensionsPage.css";

const TABS = ["packages", "skills", "prompts", "mcp"] as const;
const IDLE: PackageTask = { kind: "idle" };

const readResources = () => request("extensions.read", { folder: null });

interface ExtensionsPageProps {
  readonly project: SettingsProject | null;
  readonly tab: ExtensionsTab;
  /** The row to bring into view; on the MCP tab, the server to show. */
  readonly field: string | undefined;
}

export function ExtensionsPage({ project, tab: firstTab, field }: ExtensionsPageProps) {
  const t = useT();
  const [tab, setTab] = useState(firstTab);
  const { folder = null, sessionId = null } = project ?? {};
  // Read apart: waiting for a server must neither resolve all packages again and again, nor wipe the error line.
  const { data: view, error, reload, fail } = usePageData(readResources);
  const mcp = usePageData(useCallback(() => request("mcp.read", { folder, sessionId }), [folder, sessionId]));
  const task = usePackageTask() ?? IDLE;
  const updates = useUpdates(task);
  const [reloaded, setReloaded] = useState<RequestAnswer<"extensions.reloadSessions"> | null>(null);

  useExtensionsChanged(() => {
    reload();
    mcp.reload();
  });
  useEffect(() => {
    if (task.kind === "done" || task.kind === "failed") reload();
  }, [task, reload]);
  useFieldFocus(firstTab === "mcp" ? undefined : field, view !== null);

  function reloadAll(): void {
    request("extensions.reloadSessions", { folder: null }).then(setReloaded).then(extensionsChanged, fail);
  }

  const counts = {
    packages: undefined,
    skills: view?.skills.length,
    prompts: view?.prompts.length,
    mcp: mcp.data?.servers.length,
  };
  return (
    <Page
      title={t("extensions.title")}
      actions={
        <Button variant="quiet" onClick={reloadAll}>
          {t("extensions.reloadAll")}
        </Button>
      }
      error={error ?? mcp.error}
    >
      {reloaded && (
        <Note kind="ok" onDismiss={() => setReloaded(null)}>
          {t("extensions.reloaded", { count: reloaded.reloaded, busy: reloaded.busy })}
        </Note>
      )}
      <ExtensionsTabs current={tab} counts={counts} onTab={setTab} />
      {tab === "mcp" && mcp.data && (
        <McpServers view={mcp.data} folder={folder} field={field} onReload={mcp.reload} onFail={fail} />
      )}
      {view && <Resources tab={tab} view={view} task={task} updates={updates} onFail={fail} />}
    </Page>
  );
}

/** Asks once which packages have a newer version, and forgets each that a task has dealt with since. */
function useUpdates(task: PackageTask): readonly PackageRef[] {
  const [updates, setUpdates] = useState<readonly PackageRef[]>([]);
  useEffect(() => {
    // Nobody asked for the check, and Update tells what is wrong with a source.
    request("extensions.checkUpdates", { folder: null }).then(setUpdates, () => setUpdates([]));
  }, []);
  useEffect(() => {
    if (task.kind === "done") setUpdates((known) => known.filter(({ source }) => source !== task.source));
  }, [task]);
  return updates;
}

interface ExtensionsTabsProps {
  readonly current: ExtensionsTab;
  readonly counts: Record<ExtensionsTab, number | undefined>;
  readonly onTab: (tab: ExtensionsTab) => void;
}

/** It takes the keyboard when the view opens: from the sidebar, the way here leads past every session. */
function ExtensionsTabs({ current, counts, onTab }: ExtensionsTabsProps) {
  const t = useT();
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => box.current?.querySelector<HTMLElement>("[aria-selected=true]")?.focus(), []);
  const tabs = TABS.map((value) => ({
    value,
    label: (
      <>
        {t(`extensions.${value}`)} {counts[value] !== undefined && <span className="fig">{counts[value]}</span>}
      </>
    ),
  }));
  return (
    <div ref={box} className="extensions-page-tabs">
      <Tabs label={t("extensions.title")} value={current} tabs={tabs} onValue={onTab} />
    </div>
  );
}

interface ResourcesProps {
  readonly tab: ExtensionsTab;
  readonly view: ExtensionsView;
  readonly task: PackageTask;
  readonly updates: readonly PackageRef[];
  readonly onFail: (failure: unknown) => void;
}

function Resources({ tab, view, task, updates, onFail }: ResourcesProps) {
  const shows = (own: ExtensionsTab) => tab === own || tab === "packages";

  function toggle(change: ResourceToggle, scope: ResourceScope): void {
    request("extensions.toggle", { change, scope, folder: null }).then(extensionsChanged, onFail);
  }

  function open(kind: "skill" | "prompt", path: string): void {
    request("settings.openFile", { folder: null, file: { kind, path } }).catch(onFail);
  }

  return (
    <>
      {tab !== "mcp" && <FileErrorsNote errors={view.errors} />}
      {/* Hidden on the other tabs, where it keeps what was typed. */}
      <div className="extensions-page-packages" hidden={tab !== "packages"}>
        <InstallBox task={task} offline={view.offline} onFail={onFail} />
        <PackagesTable packages={view.packages} task={task} updates={updates} onFail={onFail} />
      </div>
      {tab === "packages" && <Builtins view={view} onToggle={toggle} />}
      {shows("skills") && <SkillsTable skills={view.skills} onToggle={toggle} onOpen={(path) => open("skill", path)} />}
      {shows("prompts") && (
        <PromptsTable prompts={view.prompts} onToggle={toggle} onOpen={(path) => open("prompt", path)} />
      )}
      {tab === "packages" && <IssuesList issues={view.issues} />}
    </>
  );
}
