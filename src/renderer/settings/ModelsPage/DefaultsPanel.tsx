/*
 * Shows the defaults from the model catalogue and sends each change out at once; there is no save
 * step. The panel keeps no state: what it displays is whatever `defaults` its parent passes in, so
 * a changed value appears only when new defaults arrive. The simple choices go out as settings
 * requests whose failures end in `report`, while the model and the levels per model are edited in
 * surfaces opened through the shared actions.
 */
import { CACHE_WARMING, type ModelDefaults, modelKey, THINKING_LEVELS } from "../../../shared/models";
import { useActions } from "../../actions";
import { useT } from "../../i18n";
import { levelOptions, THINKING_KEYS, WARMING_KEYS } from "../../models/model-text";
import { request } from "../../request";
import { anchorBelow, Button } from "../../ui";
import { Choice, FileErrors, SettingRow } from "../controls";

export function DefaultsPanel({ defaults }: { defaults: ModelDefaults }) {
  const t = useT();
  const { modelMenu, modelThinking, report } = useActions();
  // Cuts each key after its first slash only, so a model id with slashes of its own stays whole:
  // "a/b/c" becomes "b/c". A key without a slash gives index -1, the slice starts at 0, and the
  // full key shows.
  const ownLevels = Object.entries(defaults.modelThinking).map(
    ([key, level]) => `${key.slice(key.indexOf("/") + 1)} → ${t(THINKING_KEYS[level]).toLowerCase()}`,
  );
  return (
    <>
      <FileErrors folder={null} />
      <SettingRow id="default-model" label={t("defaults.model")} help={t("defaults.modelHelp")}>
        <Button
          menu
          aria-haspopup="dialog"
          onClick={(event) => modelMenu(anchorBelow(event.currentTarget, "end"), { kind: "default" })}
        >
          {defaults.model ? modelKey(defaults.model) : t("defaults.notSet")}
        </Button>
      </SettingRow>
      <SettingRow id="default-thinking" label={t("defaults.thinking")} help={t("defaults.thinkingHelp")}>
        <Choice
          label={t("defaults.thinking")}
          value={defaults.thinking}
          options={levelOptions(THINKING_LEVELS, t)}
          onChange={(level) => request("settings.setDefaultThinking", { level }).catch(report)}
        />
      </SettingRow>
      <SettingRow id="model-thinking" label={t("defaults.perModel")} help={t("defaults.perModelHelp")}>
        <span className="gap mono small dim">{ownLevels.join(" · ") || t("defaults.perModelNone")}</span>
        <Button onClick={modelThinking}>{t("defaults.edit")}</Button>
      </SettingRow>
      <SettingRow id="cache-warming" label={t("defaults.warming")} help={t("defaults.warmingHelp")}>
        <Choice
          label={t("defaults.warming")}
          value={defaults.cacheWarming}
          options={CACHE_WARMING.map((value) => ({ value, label: t(WARMING_KEYS[value]) }))}
          onChange={(mode) => request("settings.setCacheWarming", { mode }).catch(report)}
        />
      </SettingRow>
    </>
  );
}
