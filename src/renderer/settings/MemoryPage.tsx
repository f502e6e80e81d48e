// The defaults for what the agent remembers between sessions. They are changed in settings.json.
import { useT } from "../i18n";
import { request } from "../request";
import type { SettingsPageProps } from "./controls";
import {
  Figure,
  Figures,
  FootNote,
  Page,
  SettingRow,
  SharedText,
  SharedToggle,
  useFieldFocus,
  usePageData,
} from "./controls";

/**
 * Standing outside the component, this is the same function on each render and needs no
 * `useCallback`. The null folder asks for the settings without a project.
 */
const load = () => request("settings.shared", { folder: null });

/**
 * One request fills all the rows. Each control takes its setting from that view, for the user
 * scope, and gets no handler for changes, in line with the `readOnly` rows.
 */
export function MemoryPage({ field }: SettingsPageProps) {
  const t = useT();
  const { data, error } = usePageData(load);
  // The rows carry the ids that a search for a field can lead to, and they exist only after the
  // data has come.
  useFieldFocus(field, data !== null);
  // `fallback` without a value passes true to both toggles. The two limits have no such value to
  // pass, so they give the word for the default as their placeholder. The first note names the
  // user's file from the same view.
  return (
    <Page title={t("settings.memory")} error={error}>
      {data && (
        <>
          <SettingRow id="memory-auto" label={t("memory.auto")} help={t("memory.autoHelp")} readOnly>
            <SharedToggle label={t("memory.auto")} setting={data.settings.memoryAuto} scope="user" fallback />
          </SettingRow>
          <SettingRow id="memory-dream" label={t("memory.dream")} help={t("memory.dreamHelp")} readOnly>
            <SharedToggle label={t("memory.dream")} setting={data.settings.memoryDream} scope="user" fallback />
          </SettingRow>
          <SettingRow id="memory-limits" label={t("memory.limits")} help={t("memory.limitsHelp")} readOnly>
            <Figures>
              <Figure caption={t("memory.turns")}>
                <SharedText
                  label={t("memory.turns")}
                  setting={data.settings.memoryTurns}
                  scope="user"
                  placeholder={t("settings.default")}
                />
              </Figure>
              <Figure caption={t("memory.minutes")}>
                <SharedText
                  label={t("memory.minutes")}
                  setting={data.settings.memoryMinutes}
                  scope="user"
                  placeholder={t("settings.default")}
                />
              </Figure>
            </Figures>
          </SettingRow>
          <FootNote>{t("memory.defaultsNote", { file: data.userFile })}</FootNote>
          <FootNote>{t("memory.listNote")}</FootNote>
        </>
      )}
    </Page>
  );
}
