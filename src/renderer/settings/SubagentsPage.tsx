// The subagents that files define, and the defaults with which subagents run.
import { useCallback } from "react";
import type { SubagentFile } from "../../shared/extensions";
import type { SharedSettingsView } from "../../shared/settings-schemas";
import { useT } from "../i18n";
import { request } from "../request";
import { Badge, Button, Empty, Note } from "../ui";
import type { SettingsPageProps } from "./controls";
import {
  Figures,
  FileErrorsNote,
  FootNote,
  Page,
  SettingRow,
  SettingsSection,
  SettingsTable,
  SharedText,
  SharedToggle,
  useFieldFocus,
  usePageData,
} from "./controls";

/**
 * Shows nothing but the title, the lead and an error until both answers are there. The note about
 * an untrusted project needs an open project as well: without one a missing project folder is no
 * news.
 */
export function SubagentsPage({ project, field }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // Both requests are waited for together, and if one fails the page gets neither. The definitions
  // depend on the project's folder, while the shared settings are asked for with null, which
  // leaves the project's file out. `useCallback` keeps the function the same between renders until
  // the folder changes.
  const load = useCallback(
    () => Promise.all([request("settings.subagents", { folder }), request("settings.shared", { folder: null })]),
    [folder],
  );
  const { data, error, fail } = usePageData(load);
  // Before the data comes both are undefined, which is why the page checks each of them before it
  // draws.
  const [view, shared] = data ?? [];
  // The rows of the defaults are drawn only with the data, so a field can't be found before then.
  useFieldFocus(field, data !== null);
  // A failure goes to `fail`, so the caller can ignore the promise.
  const open = (path: string) => request("settings.openFile", { folder, file: { kind: "subagent", path } }).catch(fail);
  return (
    <Page title={t("settings.subagents")} lead={t("subagents.intro")} error={error}>
      {view && shared && (
        <>
          <FileErrorsNote errors={shared.errors} />
          {view.files.length === 0 ? (
            <Empty>{t("subagents.none", { folder: view.userFolder })}</Empty>
          ) : (
            <SettingsTable
              label={t("settings.subagents")}
              columns={[t("subagents.name"), t("subagents.from"), t("subagents.tools"), t("subagents.model")]}
            >
              {view.files.map((file) => (
                <DefinitionRow key={file.path} file={file} onOpen={() => void open(file.path)} />
              ))}
            </SettingsTable>
          )}
          {project && view.projectFolder === null && <Note kind="warn">{t("subagents.projectUntrusted")}</Note>}
          <FootNote>{t("subagents.builtinNote")}</FootNote>
          <Defaults view={shared} />
        </>
      )}
    </Page>
  );
}

/**
 * `tools` and `model` each have a way to say "not given". Without a list of tools the cell says
 * that all are allowed, but an empty list is joined to an empty text and leaves the cell blank. A
 * `model` of null means that it is inherited. An unreadable file still gets its row and its
 * button, so it can be opened from here.
 */
function DefinitionRow({ file, onOpen }: { file: SubagentFile; onOpen: () => void }) {
  const t = useT();
  const { name, description, tools, model, level, unreadable } = file;
  return (
    <tr>
      <td data-wraps>
        <b>{name}</b> {unreadable && <Badge tone="warn">{t("subagents.unreadable")}</Badge>}
        {description && <p className="help">{description}</p>}
      </td>
      <td>
        <Badge>{t(`subagents.${level}`)}</Badge>
      </td>
      <td className="dim">{tools?.join(t("common.comma")) ?? t("subagents.allTools")}</td>
      <td className="dim">{model === null ? t("subagents.inherit") : <span className="mono small">{model}</span>}</td>
      <td>
        <Button variant="quiet" aria-label={t("subagents.openLabel", { name })} onClick={onOpen}>
          {t("settings.openInEditor")}
        </Button>
      </td>
    </tr>
  );
}

/**
 * Each value is shown from the user's scope, and the note at the end names the file it belongs to.
 * The placeholders 5 and 10 are written out here and not read from the settings, so they do not
 * follow a default that changes elsewhere.
 */
function Defaults({ view: { settings, userFile } }: { view: SharedSettingsView }) {
  const t = useT();
  return (
    <SettingsSection title={t("subagents.defaults")}>
      <SettingRow id="agents-background" label={t("subagents.background")} readOnly>
        <SharedToggle label={t("subagents.background")} setting={settings.agentsBackground} scope="user" fallback />
      </SettingRow>
      <SettingRow id="agents-depth" label={t("subagents.depth")} readOnly>
        <Figures>
          <SharedText label={t("subagents.depth")} setting={settings.agentsDepth} scope="user" placeholder="5" />
        </Figures>
      </SettingRow>
      <SettingRow id="agents-parallel" label={t("subagents.parallel")} readOnly>
        <Figures>
          <SharedText label={t("subagents.parallel")} setting={settings.agentsParallel} scope="user" placeholder="10" />
        </Figures>
      </SettingRow>
      <FootNote>{t("subagents.defaultsNote", { file: userFile })}</FootNote>
    </SettingsSection>
  );
}
