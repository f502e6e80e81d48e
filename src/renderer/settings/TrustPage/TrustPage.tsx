// Whether the project's folder is trusted and why, and every decision that was saved.
import { useCallback } from "react";
import { DEFAULT_TRUST, type FolderTrust, type TrustDecision, type TrustOverview } from "../../../shared/settings";
import type { SettingsProject } from "../../../shared/settings-project";
import { inWords, listInWords } from "../../../shared/strings";
import { useT } from "../../i18n";
import { request } from "../../request";
import { Badge, Button, Dot, Empty, Note } from "../../ui";
import type { SettingsPageProps } from "../controls";
import {
  Choice,
  FootNote,
  Page,
  SettingRow,
  SettingsSection,
  SettingsTable,
  useFieldFocus,
  usePageData,
} from "../controls";
import { savedHere, stateText } from "./trust-state";
import "./TrustPage.css";

/** Null removes the folder's decision. */
type Save = (folder: string, trusted: boolean | null) => void;

/**
 * Keeps no copy of the decisions: each change is sent off, and the overview is then loaded anew.
 * The project's part needs both a project and its state in the overview. Under the saved
 * decisions, "none" is told only if there was no error, since a file that could not be read says
 * nothing about what it holds.
 */
export function TrustPage({ project, field }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // The callback changes only with the folder, so a render for another reason hands over the same
  // function.
  const { data, error, reload, fail } = usePageData(useCallback(() => request("trust.overview", { folder }), [folder]));
  useFieldFocus(field, data !== null);
  // The `folder` here hides the outer one on purpose of the signature: rows of the list save for
  // their own paths, not for the project's folder. With `then(reload, fail)` only a failed request
  // gets to `fail`; a failure within `reload` would not.
  const save: Save = (folder, trusted) => request("trust.save", { folder, trusted }).then(reload, fail);
  return (
    <Page title={t("settings.trust")} lead={t("trust.intro")} error={error}>
      {data && (
        <>
          {project && data.current && (
            <ProjectFolder project={project} state={data.current} overview={data} save={save} />
          )}
          <div className="trust-page-default">
            <SettingRow id="default-trust" label={t("trust.defaultLabel")} help={t("trust.defaultHelp")}>
              <Choice
                label={t("trust.defaultLabel")}
                value={data.defaultTrust}
                options={DEFAULT_TRUST.map((value) => ({ value, label: t(`trust.${value}`) }))}
                onChange={(value) => request("trust.setDefault", { value }).then(reload, fail)}
              />
            </SettingRow>
          </div>
          <SettingsSection id="saved-trust" title={t("trust.saved")}>
            {data.decisions.length > 0 && <Decisions decisions={data.decisions} save={save} />}
            {data.decisions.length === 0 && data.error === null && <Empty>{t("trust.none")}</Empty>}
            {data.error !== null && <Note kind="err">{inWords(data.error, t)}</Note>}
            <FootNote>{t("trust.file", { file: data.file })}</FootNote>
          </SettingsSection>
        </>
      )}
    </Page>
  );
}

/**
 * `state` is the overview's `current`, already known not to be null. The whole overview comes
 * along for the default and the git programs, which are not part of the folder's state.
 */
interface ProjectFolderProps {
  readonly project: SettingsProject;
  readonly state: FolderTrust;
  readonly overview: TrustOverview;
  readonly save: Save;
}

/**
 * The badge tells what counts now, and the buttons tell what was saved here; the two can differ.
 * Trust inherited from `/code` shows the badge "trusted", yet `own` is null and both buttons can
 * be used to save a decision for this folder itself.
 */
function ProjectFolder({ project, state, overview, save }: ProjectFolderProps) {
  const t = useT();
  const { folder, trusted } = state;
  // Joined for the one sentence that lists them. It is a new array, so the loaded data is not
  // changed.
  const resources = [...state.resources, ...overview.gitPrograms];
  // Compared strictly with true and false below, because null is a third case: no decision of this
  // folder counts, and neither button is disabled.
  const own = savedHere(state);
  return (
    <SettingsSection
      title={
        <>
          {t(project.source === "session" ? "trust.currentSession" : "trust.currentWorkspace", { name: project.name })}
          <Badge tone={trusted ? "ok" : "err"}>{t(trusted ? "trust.trusted" : "trust.untrusted")}</Badge>
        </>
      }
    >
      <div className="trust-page-folder">
        <div className="gap">
          <p className="mono small">{folder}</p>
          <p className="small dim" role="status">
            {stateText(state, overview.defaultTrust, t)}
          </p>
          {resources.length > 0 && <p className="help">{t("trust.resources", { list: listInWords(resources, t) })}</p>}
        </div>
        <Button disabled={own === true} onClick={() => save(folder, true)}>
          {t("trust.trust")}
        </Button>
        <Button disabled={own === false} onClick={() => save(folder, false)}>
          {t("trust.distrust")}
        </Button>
      </div>
      <FootNote>{t("trust.reloadNote")}</FootNote>
    </SettingsSection>
  );
}

/**
 * The path is the row's key and the folder that is saved for, so it must be there once only.
 * "Change" saves the opposite, true for a row that shows false; "Remove" saves null, after which
 * the reloaded list decides what is shown.
 */
function Decisions({ decisions, save }: { decisions: readonly TrustDecision[]; save: Save }) {
  const t = useT();
  return (
    <SettingsTable label={t("trust.saved")} columns={[t("trust.folder"), t("trust.decision")]}>
      {decisions.map(({ path, trusted }) => (
        <tr key={path}>
          <td className="trust-page-path mono small">{path}</td>
          <td className="trust-page-decision">
            <Dot tone={trusted ? "ok" : "err"} />
            {t(trusted ? "trust.trustedRow" : "trust.untrustedRow")}
          </td>
          <td>
            <Button variant="quiet" aria-label={t("trust.changeLabel", { path })} onClick={() => save(path, !trusted)}>
              {t("trust.change")}
            </Button>
            <Button variant="quiet" aria-label={t("trust.removeLabel", { path })} onClick={() => save(path, null)}>
              {t("trust.remove")}
            </Button>
          </td>
        </tr>
      ))}
    </SettingsTable>
  );
}
