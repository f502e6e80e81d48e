// The hooks of the settings files. They are added and changed in those files.
import { useCallback } from "react";
import type { HookRow, HooksView } from "../../shared/extensions";
import { inWords, type Translate } from "../../shared/strings";
import { useT } from "../i18n";
import { request } from "../request";
import { Badge, Beside, Button, Empty, Note } from "../ui";
import type { SettingsPageProps } from "./controls";
import { Page, SettingsSection, SettingsTable, Toggle, useFieldFocus, usePageData } from "./controls";
import "./HooksPage.css";

/**
 * The page reads one `HooksView` for the folder and only shows it. Its buttons send the user to
 * the settings files to make changes.
 */
export function HooksPage({ project, field }: SettingsPageProps) {
  const t = useT();
  const folder = project?.folder ?? null;
  // The loader stays the same function until the folder changes, so a render alone does not hand
  // `usePageData` a new one. Without a project the folder is null and the request still goes out.
  const { data, error, fail } = usePageData(useCallback(() => request("hooks.read", { folder }), [folder]));
  // The list and its id are rendered only once there is data, so the focus has to wait for them.
  useFieldFocus(field, data !== null);

  function open(kind: "user-settings" | "project-settings"): void {
    request("settings.openFile", { folder, file: { kind } }).catch(fail);
  }

  // These are built outside the check for data, so they show while the page loads. With `data`
  // still null, `!data?.disabled` is true and the toggle stands on. It gets no handler here and
  // only shows the state. The tip hangs on the span because a disabled button may get no pointer
  // events.
  const actions = (
    <div id="setting-run-hooks" className="hooks-page-actions">
      <span className="small dim">{t("hooks.run")}</span>
      <Toggle label={t("hooks.runLabel")} checked={!data?.disabled} />
      <span data-tip={t("hooks.addLater")}>
        <Button disabled>{t("hooks.add")}</Button>
      </span>
    </div>
  );
  return (
    <Page title={t("settings.hooks")} lead={t("hooks.intro")} actions={actions} error={error}>
      {data && (
        <>
          <div id="setting-hooks-list">
            <Hooks view={data} />
          </div>
          {data.warnings.map((warning, index) => (
            <Note key={index} kind="warn">
              {inWords([warning], t)}
            </Note>
          ))}
          <Beside className="hooks-page-files">
            <p className="help gap">{t("hooks.readOnly")}</p>
            <Button onClick={() => open("user-settings")}>{t("hooks.openUser")}</Button>
            {data.project && <Button onClick={() => open("project-settings")}>{t("hooks.openProject")}</Button>}
          </Beside>
          <SettingsSection title={t("hooks.recent")} actions={<span className="fig">{t("hooks.thisSession")}</span>}>
            <p className="help">{t("hooks.noRuns")}</p>
          </SettingsSection>
        </>
      )}
    </Page>
  );
}

/**
 * Hooks keep the order of the view. Their place serves as the key, since two rows may be alike in
 * each field. A project hook gets the warning unless the project is there and trusted, so a null
 * `project` counts as untrusted.
 */
function Hooks({ view: { hooks, project } }: { view: HooksView }) {
  const t = useT();
  if (hooks.length === 0) return <Empty className="hooks-page-none">{t("hooks.none")}</Empty>;
  const columns = [t("hooks.event"), t("hooks.matcher"), t("hooks.runs"), t("hooks.options"), t("hooks.from")];
  return (
    <SettingsTable label={t("settings.hooks")} columns={columns} actions={null}>
      {[...hooks.entries()].map(([place, hook]) => (
        <tr key={place} className="hooks-page-row">
          <td>
            <b>{hook.event}</b>
          </td>
          <td className="mono small" data-wraps>
            {hook.matcher}
          </td>
          <td data-wraps>
            <Badge>{hook.type}</Badge>{" "}
            {hook.type === "prompt" ? `“${hook.target}”` : <span className="mono small">{hook.target}</span>}
            {hook.name && <p className="help">{hook.name}</p>}
          </td>
          <td className="small dim">{options(hook, t)}</td>
          <td>
            <Badge>{t(`extensions.${hook.scope}`)}</Badge>
            {hook.scope === "project" && !project?.trusted && <p className="small warn">{t("hooks.untrusted")}</p>}
          </td>
        </tr>
      ))}
    </SettingsTable>
  );
}

function options(hook: HookRow, t: Translate): string {
  // Options that are not set give false, null or an empty string and are filtered out below. The
  // timeout is compared with null, so a timeout of 0 would still be shown. With a timeout of 30
  // and `once` set, the cell holds those two texts with a dot between them.
  const parts = [
    hook.timeoutSeconds !== null && t("hooks.timeout", { seconds: String(hook.timeoutSeconds) }),
    hook.async && t("hooks.async"),
    hook.sequential && t("hooks.sequential"),
    hook.once && t("hooks.once"),
    hook.model,
    hook.statusMessage && `“${hook.statusMessage}”`,
  ];
  return parts.filter(Boolean).join(" · ");
}
