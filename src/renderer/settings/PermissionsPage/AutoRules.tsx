// What the user's settings file tells the classifier of Auto-approve.
import type { AutoModeView } from "../../../shared/settings";
import { useT } from "../../i18n";
import { classes } from "../../ui";
import { SettingRow, SettingsSection, Toggle } from "../controls";
import "./AutoRules.css";

/**
 * Each name is at once a key of `rules`, the id of a row and part of the translation keys, so a
 * new list needs matching strings, including the one ending in "Help".
 */
const LISTS = ["allow", "softDeny", "hardDeny", "environment"] as const;

/**
 * Only displays: nothing here has a change handler. Hints serve as React keys, so repeats are
 * removed through a `Set` first: "a", "b", "a" shows as "a", "b". An empty list gets a word of its
 * own instead of a blank row.
 */
export function AutoRules({ rules }: { rules: AutoModeView }) {
  const t = useT();
  return (
    <SettingsSection id="auto-rules" title={t("permissions.autoRules")}>
      {LISTS.map((list) => (
        <SettingRow key={list} id={list} label={t(`permissions.${list}`)} help={t(`permissions.${list}Help`)} top>
          {rules[list].length === 0 && <span className="small dim">{t("permissions.none")}</span>}
          {[...new Set(rules[list])].map((hint) => (
            <span key={hint} className={classes("auto-rules-hint small", list === "hardDeny" && "warn")}>
              {hint}
            </span>
          ))}
        </SettingRow>
      ))}
      <SettingRow
        id="classify-all"
        label={t("permissions.classifyAll")}
        help={t("permissions.classifyAllHelp")}
        readOnly
      >
        <span className="small dim">{t("permissions.timeout", { ms: rules.timeoutMs })}</span>
        <Toggle label={t("permissions.classifyAll")} checked={rules.classifyAllShell} />
      </SettingRow>
    </SettingsSection>
  );
}
