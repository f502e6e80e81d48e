// The app's own preferences and the settings shared with the agent, for the user or as a project's file has them.

import { useCallback, useState } from "react";
import type { SettingsProject } from "../../../shared/settings-project";
import type { SharedSettingsView } from "../../../shared/settings-schemas";
import { useT } from "../../i18n";
import { request } from "../../request";
import { useDesktopSettings } from "../../streams";
import { Button, Note } from "../../ui";
import type { SettingsPageProps } from "../controls";
import {
  FileErrorsNote,
  FootNote,
  Page,
  ProjectLine,
  type Scope,
  ScopeControl,
  useFieldFocus,
  usePageData,
} from "../controls";
import { AppRows } from "./AppRows";
import { InteractionRows } from "./InteractionRows";
import { rowsOf } from "./rows";
import { ImageRows, NetworkRows, SessionRows, ToolRows, WebSearchRows } from "./SharedRows";
import "./GeneralPage.css";

export function GeneralPage({ project, field }: SettingsPageProps) {
  const t = useT();
  // Null asks for the user's settings alone; a project's folder brings in its file as well.
  const folder = project?.folder ?? null;
  // Keyed by the folder, so another project loads anew while a plain render does not.
  const page = usePageData(useCallback(() => request("settings.shared", { folder }), [folder]));
  const desktop = useDesktopSettings();
  const [chosen, setScope] = useState<Scope>("user");
  // Without a project there is only the user's scope, whatever was chosen before. `chosen` is
  // kept, so "project" counts again when a project comes back.
  const scope = project ? chosen : "user";
  // Needs both the loaded file data and the desktop stream; until then no rows are drawn and the
  // focus on `field` waits.
  const rows = page.data && desktop && rowsOf(scope, page.data, desktop, page);
  useFieldFocus(field, rows !== null);

  // Opens the file of the scope on show. The folder goes along in both cases, and `kind` tells
  // which file is meant.
  function openFile(): void {
    const kind = scope === "user" ? "user-settings" : "project-settings";
    request("settings.openFile", { folder, file: { kind } }).catch(page.fail);
  }

  const actions = (
    <>
      <ScopeControl scope={scope} project={project} onChange={setScope} />
      <Button onClick={openFile}>{t("settings.openFile")}</Button>
    </>
  );
  // The app's own rows appear only in the user's scope, as a project's file does not hold them.
  // The other sections stay and get the scope through `rows`.
  return (
    <Page title={t("settings.general")} actions={actions} error={page.error}>
      {page.data && rows && (
        <>
          <FileNotes view={page.data} project={scope === "project" ? project : null} />
          {scope === "user" && <AppRows {...rows} />}
          <InteractionRows {...rows} />
          <ToolRows {...rows} />
          <WebSearchRows {...rows} />
          <SessionRows {...rows} />
          <ImageRows {...rows} />
          <NetworkRows {...rows} />
        </>
      )}
    </Page>
  );
}

/** Which file the rows show, and what stands in its way. `project` is null in the user's scope. */
function FileNotes({ view, project }: { view: SharedSettingsView; project: SettingsProject | null }) {
  const t = useT();
  // Falls back to the user's file line when the view has no project part, even if a project is
  // given. The warning below depends on `trusted`, and `decided` only picks its wording.
  const shown = project && view.project;
  return (
    <>
      {shown ? (
        <>
          <ProjectLine project={project} />
          <FootNote>{t("settings.projectNote", { file: shown.file })}</FootNote>
        </>
      ) : (
        <>
          <p className="help">{t("settings.userFileLine", { file: view.userFile })}</p>
          <FootNote>{t("settings.readOnlyNote")}</FootNote>
        </>
      )}
      {shown && !shown.trusted && (
        <Note kind="warn">{t(shown.decided ? "settings.projectUntrusted" : "settings.projectUndecided")}</Note>
      )}
      <FileErrorsNote errors={view.errors} />
    </>
  );
}
